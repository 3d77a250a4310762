import { ChevronRight } from 'lucide-react'
import { createContext, useContext, useState, type ReactNode } from 'react'
import { Store, useStore } from '../../store/index.ts'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'

/** The rows that are open, by the ids of their tool calls. */
export class OpenRows extends Store<ReadonlySet<string>> {
  constructor() {
    super(new Set())
  }

  setOpen(id: string, isOpen: boolean): void {
    const others = [...this.getState()].filter((other) => other !== id)
    this.set(new Set(isOpen ? [...others, id] : others))
  }
}

/**
 * What a person has opened in a conversation. A row that scrolls away, or that the stored transcript
 * replaces, comes back as it was left.
 */
export const OpenRowsContext = createContext(new OpenRows())

export function useDisclosure(id: string): [isOpen: boolean, toggle: () => void] {
  const openRows = useContext(OpenRowsContext)
  // The stored transcript gives some rows another id while they are on screen.
  const [firstId] = useState(id)
  const isOpen = useStore(openRows, (ids) => ids.has(id) || ids.has(firstId))
  const toggle = () => {
    openRows.setOpen(firstId, false)
    openRows.setOpen(id, !isOpen)
  }
  return [isOpen, toggle]
}

export interface CollapsibleProps {
  /** The key under which it is remembered whether this is open. */
  id: string
  header: ReactNode
  /** Classes for the header's button. */
  className?: string
  children: ReactNode
}

/** A row that opens what belongs to it. */
export function Collapsible({ id, header, className, children }: CollapsibleProps) {
  const [isOpen, toggle] = useDisclosure(id)
  return (
    <div>
      <DisclosureButton isOpen={isOpen} onClick={toggle} className={className}>
        {header}
      </DisclosureButton>
      {isOpen && (
        <div className="mt-1 mb-2 ml-6 overflow-hidden rounded-block border border-border bg-sunken">{children}</div>
      )}
    </div>
  )
}

export function DisclosureButton({
  isOpen,
  onClick,
  className,
  children,
}: {
  isOpen: boolean
  onClick(): void
  className?: string
  children: ReactNode
}) {
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onClick}
      className={cn(
        'focus-ring flex min-h-control w-full min-w-0 cursor-default items-center gap-2 rounded-control text-left text-interface text-muted transition-colors hover:text-fg',
        className,
      )}
    >
      <Icon
        icon={ChevronRight}
        size="sm"
        className={cn('text-subtle transition-transform duration-180', isOpen && 'rotate-90')}
      />
      {children}
    </button>
  )
}
