import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { MenuFamilyContext, menuLook } from './menu.tsx'

export {
  MenuItem as DropdownMenuItem,
  MenuLabel as DropdownMenuLabel,
  MenuRadioItem as DropdownMenuRadioItem,
  MenuSeparator as DropdownMenuSeparator,
  MenuSub as DropdownMenuSub,
  MenuSubContent as DropdownMenuSubContent,
  MenuSubTrigger as DropdownMenuSubTrigger,
} from './menu.tsx'

export function DropdownMenu(props: ComponentProps<typeof Primitive.Root>) {
  return (
    <MenuFamilyContext value={Primitive}>
      <Primitive.Root {...props} />
    </MenuFamilyContext>
  )
}

/** Usually `asChild` around a button of the kit. */
export const DropdownMenuTrigger = Primitive.Trigger
export const DropdownMenuRadioGroup = Primitive.RadioGroup

export function DropdownMenuContent({ className, ...rest }: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        align="start"
        sideOffset={4}
        collisionPadding={8}
        className={cn(menuLook, className)}
        {...rest}
      />
    </Primitive.Portal>
  )
}
