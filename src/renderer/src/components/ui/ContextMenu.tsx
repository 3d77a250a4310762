/*
 * Builds a right-click menu from the Radix primitive and the entries of menu.tsx, re-exported
 * under this menu's names. The root hands its primitive down through context.
 */
import { ContextMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { MenuFamilyContext, menuLook, type MenuFamily } from './menu.tsx'

export {
  MenuItem as ContextMenuItem,
  MenuLabel as ContextMenuLabel,
  MenuSeparator as ContextMenuSeparator,
  MenuSub as ContextMenuSub,
  MenuSubContent as ContextMenuSubContent,
  MenuSubTrigger as ContextMenuSubTrigger,
} from './menu.tsx'

export function ContextMenu(props: ComponentProps<typeof Primitive.Root>) {
  // The cast silences the compiler, so it will not notice if the shared entries need a part that
  // this primitive lacks.
  return (
    <MenuFamilyContext value={Primitive as unknown as MenuFamily}>
      <Primitive.Root {...props} />
    </MenuFamilyContext>
  )
}

/** What is clicked with the right button, or pressed long. */
export const ContextMenuTrigger = Primitive.Trigger

export function ContextMenuContent({ className, ...rest }: ComponentProps<typeof Primitive.Content>) {
  // The portal renders outside the trigger's ancestors, so their overflow cannot clip the menu.
  return (
    <Primitive.Portal>
      <Primitive.Content collisionPadding={8} className={cn(menuLook, className)} {...rest} />
    </Primitive.Portal>
  )
}
