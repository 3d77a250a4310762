import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** Content that scrolls inside the page and can be reached by keyboard, for instance a command's output. */
export function ScrollArea({ className, ...rest }: ComponentProps<'section'> & { 'aria-label': string }) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- who has no mouse scrolls with the arrow keys
    <section tabIndex={0} className={cn('focus-ring overflow-auto overscroll-contain', className)} {...rest} />
  )
}
