import { DropdownMenu as Primitive } from 'radix-ui'
import { type ComponentProps, createContext, type PointerEvent, useContext, useState } from 'react'
import { cn } from './cn.ts'
import { MenuFamilyContext, menuLook } from './menu.tsx'

export {
  MenuItem as DropdownMenuItem,
  MenuLabel as DropdownMenuLabel,
  MenuRadioItem as DropdownMenuRadioItem,
  MenuSeparator as DropdownMenuSeparator,
  MenuSlider as DropdownMenuSlider,
  MenuSub as DropdownMenuSub,
  MenuSubContent as DropdownMenuSubContent,
  MenuSubTrigger as DropdownMenuSubTrigger,
} from './menu.tsx'

const OpenContext = createContext(() => {})

/** Keeps by itself whether it is open, unless both properties for that are given. */
export function DropdownMenu({ open, onOpenChange, ...rest }: ComponentProps<typeof Primitive.Root>) {
  const [isOpen, setOpen] = useState(false)
  const changeOpen = onOpenChange ?? setOpen
  return (
    <MenuFamilyContext value={Primitive}>
      <OpenContext value={() => changeOpen(true)}>
        <Primitive.Root open={open ?? isOpen} onOpenChange={changeOpen} {...rest} />
      </OpenContext>
    </MenuFamilyContext>
  )
}

/**
 * Usually `asChild` around a button of the kit. It opens the menu when it is let go: in a narrow window the menu covers it,
 * and opened by the press itself it would take the end of that press for the choice of an entry.
 */
export function DropdownMenuTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger onPointerDown={preventDefault} onClick={useContext(OpenContext)} {...props} />
}

const preventDefault = (event: PointerEvent) => event.preventDefault()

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
