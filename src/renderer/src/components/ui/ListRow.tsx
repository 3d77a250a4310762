import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** Where everything stands in a row. */
export const rowLayout = 'flex h-control w-full min-w-0 items-center gap-2 rounded-control px-2'

/** A quiet line that opens or chooses something. The one with `aria-current` is marked. */
export function ListRow({ className, ...rest }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={cn(
        rowLayout,
        'focus-ring cursor-default text-left transition-colors',
        'hover:bg-fg/6 aria-[current]:bg-fg/10 data-[state=open]:bg-fg/6',
        className,
      )}
      {...rest}
    />
  )
}
