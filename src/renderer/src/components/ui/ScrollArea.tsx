import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** Content that scrolls inside the page and can be reached by keyboard, for instance a command's output. */
export function ScrollArea({ className, ...rest }: ComponentProps<'div'> & { 'aria-label': string }) {
  return (
    // A conversation has hundreds of them, too many for the landmarks of the page.
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex, jsx-a11y/prefer-tag-over-role -- who has no mouse scrolls with the arrow keys
    <div role="group" tabIndex={0} className={cn('focus-ring overflow-auto overscroll-contain', className)} {...rest} />
  )
}
