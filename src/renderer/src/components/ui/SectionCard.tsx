import { ChevronDown } from 'lucide-react'
import { useId, useState, type ReactNode } from 'react'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'
import { saveFolded, readFolded } from './foldedCards.ts'

interface SectionCardProps {
  title: string
  /** A word about what is inside, such as how much. */
  note?: string
  /** A search has found what is inside, so it shows even when it is folded. */
  isFound?: boolean
  children: ReactNode
}

/** A titled block of settings, whose children are its rows. It stays folded until the person opens it again. */
export function SectionCard({ title, note, isFound = false, children }: SectionCardProps) {
  const id = useId()
  const [isFolded, setFolded] = useState(() => readFolded(title))
  const isHidden = isFolded && !isFound
  const toggle = () => {
    saveFolded(title, !isFolded)
    setFolded(!isFolded)
  }
  return (
    <section aria-labelledby={`${id}-title`} className="@container rounded-block border border-border bg-surface">
      <h2>
        <button
          type="button"
          aria-expanded={!isHidden}
          aria-controls={`${id}-content`}
          onClick={toggle}
          className="focus-ring flex min-h-11 w-full items-center justify-between gap-2 rounded-block px-4 text-left font-semibold -outline-offset-2 transition-colors hover:bg-fg/4"
        >
          <span id={`${id}-title`}>{title}</span>
          {note !== undefined && <span className="mr-auto font-normal text-muted tabular-nums">{note}</span>}
          <Icon icon={ChevronDown} className={cn('text-subtle transition-transform', isHidden && '-rotate-90')} />
        </button>
      </h2>
      <div id={`${id}-content`} hidden={isHidden} className="divide-y divide-border border-t border-border px-4 *:py-3">
        {children}
      </div>
    </section>
  )
}
