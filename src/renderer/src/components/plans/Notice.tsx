/*
 * Lays out one row above the plan's tasks: text that wraps and takes the free width, and an
 * optional control that stays beside it at the end.
 */
import type { ReactNode } from 'react'
import { cn } from '../ui/index.ts'

export interface NoticeProps {
  tone?: 'calm' | 'waiting'
  action?: ReactNode
  children: ReactNode
}

/** A line above the tasks of a plan. */
export function Notice({ tone = 'waiting', action, children }: NoticeProps) {
  return (
    <div className="flex items-center gap-2 border-b border-border py-1.5 pr-2 pl-3 text-secondary">
      <p className={cn('min-w-0 flex-1 text-pretty wrap-anywhere', tone === 'waiting' && 'text-warning')}>{children}</p>
      {action}
    </div>
  )
}
