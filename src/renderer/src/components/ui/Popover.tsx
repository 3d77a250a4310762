import { Popover as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { menuLook } from './menu.tsx'

export const Popover = Primitive.Root
export const PopoverTrigger = Primitive.Trigger

/** For controls that need more than a menu. Takes an `aria-label`, since it is a dialog. */
export function PopoverContent({
  className,
  ...rest
}: ComponentProps<typeof Primitive.Content> & { 'aria-label': string }) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        align="start"
        sideOffset={4}
        collisionPadding={8}
        className={cn(menuLook, 'w-72 p-3', className)}
        {...rest}
      />
    </Primitive.Portal>
  )
}
