import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from './Button.tsx'
import { cn } from './cn.ts'
import { ListRow } from './ListRow.tsx'

interface ClosableTab {
  id: string
  name: string
  /** Its tooltip, where that says more than the name. */
  title?: string
  /** What it stands for is gone. */
  hasEnded?: boolean
  /** Stands behind the name. */
  mark?: ReactNode
}

export interface ClosableTabsProps {
  label: string
  tabs: readonly ClosableTab[]
  active: string | undefined
  nameClosing(name: string): string
  onChoose(id: string): void
  onClose(id: string): void
  /** Stands at the end of the row. */
  children?: ReactNode
}

/** Things that a person has opened, in a row, such as terminals. */
export function ClosableTabs({ label, tabs, active, nameClosing, onChoose, onClose, children }: ClosableTabsProps) {
  return (
    <div className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-3 pointer-coarse:h-12">
      <ul aria-label={label} className="flex min-w-0 flex-1 gap-1 overflow-x-auto [scrollbar-width:none]">
        {tabs.map(({ id, name, title = name, hasEnded, mark }) => {
          const isActive = id === active
          return (
            <li
              key={id}
              ref={isActive ? keepInView : undefined}
              className="group flex max-w-48 min-w-20 shrink-0 items-center"
            >
              <ListRow
                aria-current={isActive || undefined}
                title={title}
                onClick={() => onChoose(id)}
                className={cn(
                  'w-auto text-secondary text-muted -outline-offset-2 aria-[current]:text-fg',
                  hasEnded && 'line-through',
                )}
              >
                <span className="truncate">{name}</span>
                {mark}
              </ListRow>
              <IconButton
                icon={X}
                size="sm"
                label={nameClosing(name)}
                className={cn(
                  '-outline-offset-2 transition-opacity',
                  'group-hover:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100',
                  !isActive && 'opacity-0',
                )}
                onClick={() => onClose(id)}
              />
            </li>
          )
        })}
      </ul>
      {children}
    </div>
  )
}

/** A page gives its tab a longer name once it has loaded. */
function keepInView(tab: HTMLElement | null): (() => void) | undefined {
  if (!tab) return undefined
  const resizing = new ResizeObserver(() => tab.scrollIntoView({ block: 'nearest', inline: 'nearest' }))
  resizing.observe(tab)
  return () => resizing.disconnect()
}
