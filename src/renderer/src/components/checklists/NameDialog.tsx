/*
 * Shows a modal with one text field and hands the trimmed name to `onSave`. The button and the
 * Enter key share `save`, and `useAttempt` supplies the busy state and the error shown at the
 * field.
 */
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Field, Input, Modal, useAttempt } from '../ui/index.ts'

interface NameDialogProps {
  title: string
  label: string
  initial?: string
  /** What the confirming button says. */
  action: string
  onSave(name: string): Promise<unknown>
  onClose(): void
}

/** Asks for a name, and stays until it is saved. */
export function NameDialog({ title, label, initial = '', action, onSave, onClose }: NameDialogProps) {
  const { t } = useTranslation()
  const [name, setName] = useState(initial)
  const { isBusy: isSaving, error, attempt } = useAttempt()
  const canSave = name.trim() !== '' && !isSaving
  const save = async () => {
    // Enter gets here without passing the disabled button, so blank names and a second save have
    // to be stopped here too.
    if (!canSave) return
    await attempt(async () => {
      await onSave(name.trim())
      // Reached only when `onSave` has resolved; a rejection leaves the dialog open with the name
      // still in it.
      onClose()
    })
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={title}
      dismissible={!isSaving}
      footer={
        <>
          <Button variant="secondary" disabled={isSaving} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={!canSave} onClick={() => void save()}>
            {action}
          </Button>
        </>
      }
    >
      <Field label={label} error={error}>
        <Input
          data-autofocus
          required
          readOnly={isSaving}
          value={name}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={(event) => {
            // The Enter that confirms a composition, as in Japanese input, must not save.
            if (event.key === 'Enter' && !event.nativeEvent.isComposing) void save()
          }}
        />
      </Field>
    </Modal>
  )
}
