/*
 * Draws a list row that opens on a click and can carry one action button beside it. The row keeps
 * two states of its own, whether it is open and whether its action is under way, while the caller
 * supplies the words, the mark and the content. The toggle and the action are sibling buttons, so
 * pressing the action does not open or close the row.
 */
import { ChevronRight, type LucideIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { cn, Icon, IconButton } from '../ui/index.ts'

interface Props {
  mark: ReactNode
  name: string
  /** How it stands, below its name. */
  facts: ReactNode
  /** `busy` says what is going on until it is done. */
  action?: { icon: LucideIcon; label: string; busy?: string; run(): Promise<unknown> }
  /** Shown once the row is opened. */
  children: ReactNode
}

/** One line of what goes on outside of turns. */
export function BackgroundRow({ mark, name, facts, action, children }: Props) {
  // The children are mounted on opening and unmounted on closing. Work in them, such as reading a
  // job's log, waits for the first opening, and state they hold is lost on closing.
  const [isOpen, setOpen] = useState(false)
  const [isBusy, setBusy] = useState(false)
  // The button stays disabled until the promise of the action settles, so callers have to return
  // the promise of the real work. Meanwhile the busy text takes the place of the facts; an action
  // without one leaves the facts standing.
  const run = async () => {
    setBusy(true)
    await action?.run()
    setBusy(false)
  }
  return (
    <li>
      <div className="flex items-center gap-1 pr-2">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="focus-ring flex min-h-11 min-w-0 flex-1 cursor-default items-center gap-2 py-1 pl-3 text-left -outline-offset-2 transition-colors hover:bg-fg/4"
        >
          <Icon
            icon={ChevronRight}
            size="sm"
            className={cn('text-subtle transition-transform duration-180', isOpen && 'rotate-90')}
          />
          {mark}
          <span className="min-w-0 flex-1">
            <span className="block truncate">{name}</span>
            <span className="block truncate text-secondary text-muted tabular-nums">
              {(isBusy && action?.busy) || facts}
            </span>
          </span>
        </button>
        {action && <IconButton icon={action.icon} label={action.label} disabled={isBusy} onClick={() => void run()} />}
      </div>
      {isOpen && <div className="flex flex-col gap-2 px-3 pb-3">{children}</div>}
    </li>
  )
}
