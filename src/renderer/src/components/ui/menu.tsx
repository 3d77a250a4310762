import { Check, ChevronLeft, ChevronRight, type LucideIcon } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import {
  createContext,
  useContext,
  useRef,
  useState,
  type ComponentProps,
  type PointerEvent,
  type ReactNode,
} from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'
import { Kbd } from './Kbd.tsx'

// What drop-down and context menus have in common. Their primitives have the same properties but know only their own
// kind, so the menu around a part says which ones it uses.

export type MenuFamily = typeof DropdownMenu

export const MenuFamilyContext = createContext<MenuFamily>(DropdownMenu)
const CloseSubContext = createContext<(() => void) | undefined>(undefined)

export const menuLook =
  'menu-layer z-50 max-h-[min(42rem,var(--radix-popper-available-height))] min-w-44 animate-menu overflow-y-auto rounded-block ' +
  'border border-border bg-raised p-1 text-interface text-fg shadow-float outline-none'

/** One of the things to choose from, in menus and in lists that are searched. */
export const optionLook =
  'flex min-h-control cursor-default items-center gap-2 rounded-control px-2 py-1 outline-none select-none aria-selected:bg-fg/8'

const rowLook = cn(
  optionLook,
  'data-[disabled]:pointer-events-none data-[disabled]:opacity-50 data-[highlighted]:bg-fg/8 data-[state=open]:bg-fg/8',
)

// A context menu may open under the pointer. Letting go of the mouse must choose nothing; only a click does.
const ignoreRelease = (event: PointerEvent) => event.preventDefault()

interface RowProps {
  icon?: LucideIcon
  /** A second, quieter line. */
  description?: ReactNode
  shortcut?: string
  /** It asks for more before it does anything. A question whether the person is sure does not count. */
  asks?: boolean
  children: ReactNode
}

type PropsWithRow<Part extends 'Item' | 'RadioItem' | 'SubTrigger'> = Omit<
  ComponentProps<MenuFamily[Part]>,
  'children'
> &
  RowProps

export function MenuItem({
  danger = false,
  icon,
  description,
  shortcut,
  asks,
  children,
  className,
  ...rest
}: PropsWithRow<'Item'> & { danger?: boolean }) {
  const Menu = useContext(MenuFamilyContext)
  return (
    <Menu.Item
      className={cn(rowLook, danger && 'text-error data-[highlighted]:bg-error/12', className)}
      onPointerUp={ignoreRelease}
      {...rest}
    >
      <Row {...{ icon, description, shortcut, asks, children }} />
    </Menu.Item>
  )
}

/** One of several choices, inside a radio group. */
export function MenuRadioItem({
  icon,
  description,
  shortcut,
  children,
  className,
  ...rest
}: PropsWithRow<'RadioItem'>) {
  const Menu = useContext(MenuFamilyContext)
  return (
    <Menu.RadioItem className={cn(rowLook, className)} onPointerUp={ignoreRelease} {...rest}>
      <Row {...{ icon, description, shortcut, children }} />
      <span className="w-4 shrink-0">
        <Menu.ItemIndicator>
          <Icon icon={Check} className="text-accent" />
        </Menu.ItemIndicator>
      </span>
    </Menu.RadioItem>
  )
}

interface MenuSliderProps {
  icon?: LucideIcon
  label: string
  value: number
  min: number
  max: number
  step: number
  format(value: number): string
  /** Called once the slider is let go. */
  onConfirm(value: number): void
}

/** While it has the focus, the keys that move through the menu move the slider. */
export function MenuSlider({ icon, label, value, format, onConfirm, ...range }: MenuSliderProps) {
  const Menu = useContext(MenuFamilyContext)
  const slider = useRef<HTMLInputElement>(null)
  const [moved, setMoved] = useState<number>()
  const shown = moved ?? value
  const confirm = () => {
    if (moved !== undefined && moved !== value) onConfirm(moved)
    setMoved(undefined)
  }
  return (
    <Menu.Item
      asChild
      onSelect={(event) => event.preventDefault()}
      // The entry would take the focus from the slider in it.
      onPointerMove={(event) => slider.current?.matches(':focus') && event.preventDefault()}
    >
      <div className={rowLook} onFocus={() => slider.current?.focus()}>
        {icon && <Icon icon={icon} className="opacity-75" />}
        <input
          ref={slider}
          type="range"
          aria-label={label}
          aria-valuetext={format(shown)}
          value={shown}
          {...range}
          onChange={({ target }) => setMoved(target.valueAsNumber)}
          onKeyDown={(event) => sliderKeys.test(event.key) && event.stopPropagation()}
          onKeyUp={confirm}
          // Entries of the menu take the focus when the pointer comes by.
          onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
          onPointerUp={confirm}
          onBlur={confirm}
          className="min-w-0 flex-1 accent-accent outline-none"
        />
        <span aria-hidden className="w-11 text-right text-muted tabular-nums">
          {format(shown)}
        </span>
      </div>
    </Menu.Item>
  )
}

const sliderKeys = /^(Arrow(Left|Right|Up|Down)|Home|End)$/

export function MenuLabel({ className, ...rest }: ComponentProps<MenuFamily['Label']>) {
  const Menu = useContext(MenuFamilyContext)
  return <Menu.Label className={cn('px-2 pt-1.5 pb-1 text-meta text-subtle', className)} {...rest} />
}

export function MenuSeparator({ className, ...rest }: ComponentProps<MenuFamily['Separator']>) {
  const Menu = useContext(MenuFamilyContext)
  return <Menu.Separator className={cn('-mx-1 my-1 h-px bg-border', className)} {...rest} />
}

export function MenuSub({ children }: { children: ReactNode }) {
  const Menu = useContext(MenuFamilyContext)
  const [open, setOpen] = useState(false)
  return (
    <Menu.Sub open={open} onOpenChange={setOpen}>
      <CloseSubContext value={() => setOpen(false)}>{children}</CloseSubContext>
    </Menu.Sub>
  )
}

export function MenuSubTrigger({
  icon,
  description,
  shortcut,
  children,
  className,
  ...rest
}: PropsWithRow<'SubTrigger'>) {
  const Menu = useContext(MenuFamilyContext)
  return (
    <Menu.SubTrigger className={cn(rowLook, className)} {...rest}>
      <Row {...{ icon, description, shortcut, children }} />
      <Icon icon={ChevronRight} size="sm" className="text-subtle" />
    </Menu.SubTrigger>
  )
}

export function MenuSubContent({ className, children, ...rest }: ComponentProps<MenuFamily['SubContent']>) {
  const Menu = useContext(MenuFamilyContext)
  const close = useContext(CloseSubContext)
  const { t } = useTranslation()
  /** Goes back to the menu around it. */
  const goBack = (event: Event) => {
    event.preventDefault()
    const trigger = findMenuTrigger(event.target)
    close?.()
    trigger?.focus()
  }
  return (
    <Menu.Portal>
      <Menu.SubContent
        sideOffset={2}
        alignOffset={-5}
        collisionPadding={8}
        className={cn(menuLook, className)}
        onEscapeKeyDown={goBack}
        {...rest}
      >
        {/* On a phone the sub-menu covers the menu that it belongs to. */}
        <MenuItem icon={ChevronLeft} className="text-muted sm:hidden" onSelect={goBack}>
          {t('common.back')}
        </MenuItem>
        {children}
      </Menu.SubContent>
    </Menu.Portal>
  )
}

/** What opened the menu around an element, if there is one. */
export function findMenuTrigger(element: unknown): HTMLElement | null {
  const menu = element instanceof Element && element.closest('[role=menu]')
  return menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : null
}

function Row({ icon, description, shortcut, asks, children }: RowProps) {
  return (
    <>
      {icon && <Icon icon={icon} className="opacity-75" />}
      <span className="min-w-0 flex-1 wrap-anywhere">
        {children}
        {asks && '…'}
        {description && <span className="block text-secondary text-muted">{description}</span>}
      </span>
      {shortcut && <Kbd className="ml-4">{shortcut}</Kbd>}
    </>
  )
}
