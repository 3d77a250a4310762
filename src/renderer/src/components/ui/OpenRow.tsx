import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { Icon } from './Icon.tsx'

interface OpenRowProps {
  name: string
  onOpen(): void
  isFocusedFirst?: boolean
  /** What stands below the name. */
  children: ReactNode
  /** Further buttons, each with the class "relative": otherwise the row lies over them. */
  actions?: ReactNode
}

/** A line of a card that leads to a page of its own. */
export function OpenRow({ name, onOpen, isFocusedFirst = false, children, actions }: OpenRowProps) {
  return (
    <div className="relative -m-2 flex items-center gap-1 rounded-control pr-2 transition-colors hover:bg-fg/4">
      {/* Takes clicks on the whole row. The other buttons lie above it. */}
      <button
        type="button"
        data-autofocus={isFocusedFirst ? '' : undefined}
        onClick={onOpen}
        className="focus-ring min-w-0 flex-1 rounded-control p-2 text-left after:absolute after:inset-0"
      >
        <span className="block truncate font-medium">{name}</span>
        {children}
      </button>
      {actions}
      <Icon icon={ChevronRight} className="text-subtle" />
    </div>
  )
}
