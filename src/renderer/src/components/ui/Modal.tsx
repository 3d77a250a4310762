import { X } from 'lucide-react'
import { Dialog } from 'radix-ui'
import { useState, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { IconButton } from './Button.tsx'
import { cn } from './cn.ts'
import { findMenuTrigger } from './menu.tsx'

interface LayerProps {
  open: boolean
  /** Called with `false` when the person wants to leave. The caller decides. */
  onOpenChange(open: boolean): void
  title: string
  children?: ReactNode
  className?: string
  /** May send the focus on, and prevent that it returns to what opened the dialog. */
  onCloseAutoFocus?(event: Event): void
}

/** Whatever has the attribute `data-autofocus` inside has the focus first. */
export interface ModalProps extends LayerProps {
  description?: ReactNode
  /** The row of actions, the main one last. */
  footer?: ReactNode
  /** Without it only the caller's own buttons close the dialog, for instance while it saves. */
  dismissible?: boolean
}

export function Modal({
  open,
  onOpenChange,
  title,
  description,
  footer,
  dismissible = true,
  children,
  className,
  onCloseAutoFocus,
}: ModalProps) {
  return (
    <Layer
      open={open}
      onOpenChange={dismissible ? onOpenChange : undefined}
      onCloseAutoFocus={onCloseAutoFocus}
      className={cn(
        'top-1/2 left-1/2 max-h-[calc(100dvh-32px)] w-[calc(100vw-32px)] max-w-110 -translate-x-1/2 -translate-y-1/2 animate-fade',
        'rounded-dialog border border-border',
        className,
      )}
    >
      <header className="p-4 pb-0">
        <div className="flex items-start gap-4">
          <Dialog.Title className="min-w-0 flex-1 text-conversation font-semibold">{title}</Dialog.Title>
          {dismissible && <CloseButton />}
        </div>
        {description && <Dialog.Description className="mt-1 text-pretty text-muted">{description}</Dialog.Description>}
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto p-4 empty:p-2">{children}</div>
      {footer && <footer className="flex flex-wrap justify-end gap-2 p-4 pt-0">{footer}</footer>}
    </Layer>
  )
}

export interface SheetProps extends Omit<LayerProps, 'title' | 'onCloseAutoFocus'> {
  title: ReactNode
  side?: 'left' | 'right' | 'bottom'
}

const sides = {
  left: 'inset-y-0 left-0 w-[min(320px,calc(100vw-48px))] animate-sheet-left border-r',
  right: 'inset-y-0 right-0 w-[min(420px,100vw)] animate-sheet-right border-l',
  bottom: 'inset-x-0 bottom-0 max-h-[85dvh] animate-sheet-bottom rounded-t-dialog border-t',
}

/** A panel that slides over the page from one side, such as a phone's sidebar. */
export function Sheet({ open, onOpenChange, title, side = 'right', children, className }: SheetProps) {
  return (
    <Layer
      open={open}
      onOpenChange={onOpenChange}
      className={cn(
        'border-border pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]',
        sides[side],
        className,
      )}
    >
      <header className="flex h-11 shrink-0 items-center gap-2 pr-2 pl-4">
        <Dialog.Title className="min-w-0 flex-1 truncate font-semibold">{title}</Dialog.Title>
        <CloseButton />
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto">{children}</div>
    </Layer>
  )
}

type OpenLayerProps = Pick<LayerProps, 'children' | 'className' | 'onCloseAutoFocus'> &
  Partial<Pick<LayerProps, 'onOpenChange'>>

function Layer({ open, ...rest }: OpenLayerProps & { open: boolean }) {
  return open && <OpenLayer {...rest} />
}

function OpenLayer({ onOpenChange, onCloseAutoFocus, children, className }: OpenLayerProps) {
  // Asked before the first render reaches the page, since a field inside may take the focus with it.
  const [opener] = useState(findOpener)
  return (
    <Dialog.Root open onOpenChange={onOpenChange}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-40 animate-fade bg-scrim" />
        <Dialog.Content
          aria-describedby={undefined}
          onOpenAutoFocus={(event) => {
            // Otherwise the first button would have it, which is the one that closes the dialog.
            event.preventDefault()
            const dialog = event.target as HTMLElement
            const first = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog
            first.focus()
            // A name is mostly replaced as a whole.
            if (first instanceof HTMLInputElement) first.select()
          }}
          onEscapeKeyDown={(event) => {
            // In a terminal, Escape is an ordinary key.
            if ((event.target as Element).closest('[data-global-shortcuts-disabled]')) event.preventDefault()
          }}
          onCloseAutoFocus={(event) => {
            onCloseAutoFocus?.(event)
            if (!event.defaultPrevented) opener?.focus()
            event.preventDefault()
            // The second half of a double click falls on the page, and would take the focus away again.
            addEventListener('mousedown', (press) => press.detail > 1 && press.preventDefault(), { once: true })
          }}
          className={cn('fixed z-40 flex flex-col bg-raised text-interface shadow-float outline-none', className)}
        >
          {children}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  )
}

/** What had the focus. A menu's entry is gone by the time that it could have it back, its menu's button is not. */
function findOpener(): HTMLElement | null {
  const focused = document.activeElement as HTMLElement | null
  return findMenuTrigger(focused) ?? focused
}

function CloseButton() {
  const { t } = useTranslation()
  return (
    <Dialog.Close asChild>
      <IconButton
        icon={X}
        label={t('common.close')}
        className="-my-1 -mr-1 pointer-coarse:-my-2.5 pointer-coarse:-mr-2.5"
      />
    </Dialog.Close>
  )
}
