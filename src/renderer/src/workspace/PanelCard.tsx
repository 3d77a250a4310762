import type { ReactNode } from 'react'
import { cn } from '../components/ui/index.ts'

interface PanelCardProps {
  /** What stands in the strip at the top, from left to right. */
  header: ReactNode
  children: ReactNode
  footer?: ReactNode
  className?: string
}

/** One panel of the window. Its body takes the height that is left and scrolls. */
export function PanelCard({ header, children, footer, className }: PanelCardProps) {
  return (
    <div className={cn('flex h-full min-w-0 flex-col', className)}>
      <header className="flex h-11 shrink-0 items-center gap-1 px-2">{header}</header>
      <div className="min-h-0 flex-1 overflow-y-auto">{children}</div>
      {footer && <footer className="border-t border-border">{footer}</footer>}
    </div>
  )
}
