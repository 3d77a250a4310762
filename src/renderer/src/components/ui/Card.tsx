/*
 * Draws a bordered block with its title and description. Each part puts the caller's classes last
 * in `cn` and passes other attributes on to its element.
 */
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** A block with a border. Cards never stand in cards. */
export function Card({ interactive = false, className, ...rest }: ComponentProps<'div'> & { interactive?: boolean }) {
  // `interactive` adds only the look; role, tabIndex and key handling must come from the caller
  // through `rest`.
  return (
    <div
      className={cn(
        'rounded-block border border-border bg-surface p-4',
        interactive && 'focus-ring cursor-pointer transition-colors hover:bg-fg/6',
        className,
      )}
      {...rest}
    />
  )
}

export function CardTitle({ className, children, ...rest }: ComponentProps<'h3'>) {
  return (
    <h3 className={cn('font-semibold', className)} {...rest}>
      {children}
    </h3>
  )
}

export function CardDescription({ className, ...rest }: ComponentProps<'p'>) {
  return <p className={cn('mt-1 text-pretty text-muted', className)} {...rest} />
}
