/*
 * Builds three ready-made dialogs on Modal: a confirmation, a piece of information and a prompt
 * for text. Each takes its own props out and passes the rest on to Modal, adding a footer of
 * buttons. None holds its open state: they ask for a change through `onOpenChange`, and the parent
 * has to set `open`. Only the prompt has state, the draft being typed.
 */
import { useId, useState, type ReactNode } from 'react'
import { Button } from './Button.tsx'
import { Input } from './Input.tsx'
import { Modal } from './Modal.tsx'

interface DialogProps {
  open: boolean
  onOpenChange(open: boolean): void
  title: string
  description?: ReactNode
}

export interface ConfirmModalProps extends DialogProps {
  confirmLabel: string
  cancelLabel: string
  onConfirm(): void
  /** For what cannot be taken back. */
  destructive?: boolean
  /**
   * Reaches Modal with the other remaining props and becomes its body.
   */
  children?: ReactNode
}

/**
 * The first focus goes to the confirming button, or to the cancelling one when the action is
 * destructive, so that a hasty Enter does no harm.
 */
export function ConfirmModal({
  confirmLabel,
  cancelLabel,
  onConfirm,
  destructive = false,
  ...modal
}: ConfirmModalProps) {
  const close = () => modal.onOpenChange(false)
  return (
    <Modal
      {...modal}
      footer={
        <>
          <Button variant="secondary" data-autofocus={destructive ? '' : undefined} onClick={close}>
            {cancelLabel}
          </Button>
          <Button
            variant={destructive ? 'danger' : 'primary'}
            data-autofocus={destructive ? undefined : ''}
            onClick={() => {
              // Runs before the dialog closes: if it throws, `close` is not reached and the dialog
              // stays. A promise that it returns is not waited for.
              onConfirm()
              close()
            }}
          >
            {confirmLabel}
          </Button>
        </>
      }
    />
  )
}

export function InfoModal({ closeLabel, ...modal }: DialogProps & { closeLabel: string }) {
  return (
    <Modal
      {...modal}
      footer={
        <Button variant="secondary" data-autofocus onClick={() => modal.onOpenChange(false)}>
          {closeLabel}
        </Button>
      }
    />
  )
}

export interface PromptModalProps extends DialogProps {
  label?: string
  placeholder?: string
  initialValue?: string
  maxLength?: number
  confirmLabel: string
  cancelLabel: string
  /** Gets the trimmed text, which is never empty. */
  onConfirm(text: string): void
}

/**
 * Rendering nothing while closed unmounts the inner component, and its draft goes with it.
 */
export function PromptModal(props: PromptModalProps) {
  // A fresh draft for each opening and each initial value.
  return props.open && <OpenPrompt key={props.initialValue} {...props} />
}

function OpenPrompt({
  label,
  placeholder,
  initialValue = '',
  maxLength,
  confirmLabel,
  cancelLabel,
  onConfirm,
  ...modal
}: PromptModalProps) {
  const id = useId()
  const [draft, setDraft] = useState(initialValue)
  // Only the trimmed text is judged and sent, while the field keeps the raw draft; otherwise a
  // space typed at the end of a word would vanish at once. A draft of two spaces gives an empty
  // text and disables the button.
  const text = draft.trim()
  const submit = () => {
    // Enter in the field gets here without the button, so its disabled state alone would not stop
    // an empty text.
    if (!text) return
    onConfirm(text)
    modal.onOpenChange(false)
  }
  return (
    <Modal
      {...modal}
      footer={
        <>
          <Button variant="secondary" onClick={() => modal.onOpenChange(false)}>
            {cancelLabel}
          </Button>
          <Button disabled={!text} onClick={submit}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      {label && (
        <label htmlFor={id} className="mb-1.5 block font-medium">
          {label}
        </label>
      )}
      <Input
        id={id}
        aria-label={label ? undefined : modal.title}
        data-autofocus
        placeholder={placeholder}
        maxLength={maxLength}
        value={draft}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={(event) => {
          // The Enter that ends a composed character is not meant for the dialog.
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
          // Keeps Enter from also submitting a form around the field, even when the draft is blank
          // and `submit` does nothing.
          event.preventDefault()
          submit()
        }}
      />
    </Modal>
  )
}
