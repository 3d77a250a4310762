import type { ReactNode } from 'react'
import { cn } from './cn.ts'

/** A keyboard shortcut as text, such as "Ctrl K". Absent where fingers do the work. */
export function Kbd({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <kbd className={cn('font-sans text-meta pointer-coarse:hidden text-muted tabular-nums', className)}>{children}</kbd>
  )
}
