/*
 * Shows a modal with one text field whose content is held as a draft under `draftKey`, and hands
 * the trimmed text to `onConfirm`. The button and the keyboard both go through `confirm`, where
 * `attempt` supplies the busy state and the error shown below the field. Cancelling calls
 * `onClose` without ending the draft.
 */
import { useTranslation } from '../../i18n/index.ts'
import { useDraft } from '../../store/index.ts'
import { Button, InlineError, Modal, Textarea, useAttempt } from '../ui/index.ts'

export interface SideQuestionDialogProps {
  /** Under which what is written is kept. */
  draftKey: string
  title: string
  description?: string
  initialText?: string
  confirmLabel: string
  /** While it fails, the dialog stays with what was written. */
  onConfirm(text: string): Promise<void>
  onClose(): void
}

/** Asks for a question or for its answer, which may be long. */
export function SideQuestionDialog(props: SideQuestionDialogProps) {
  const { draftKey, title, description, initialText = '', confirmLabel, onConfirm, onClose } = props
  const { t } = useTranslation()
  const { value: text, write, end } = useDraft(draftKey, initialText)
  const { isBusy, error, attempt } = useAttempt()
  const confirm = () =>
    attempt(async () => {
      // Has to come first: a rejection skips the two lines below, so the draft is ended only after
      // success.
      await onConfirm(text.trim())
      end()
      onClose()
    })
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={title}
      description={description}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={isBusy || text.trim() === ''} onClick={() => void confirm()}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      <Textarea
        data-autofocus
        aria-label={title}
        maxRows={14}
        value={text}
        onChange={(event) => write(event.target.value)}
        onKeyDown={(event) => {
          // Enter alone still makes a new line, as the text may have several. Blank text is
          // refused here too, because the key does not pass through the button.
          const isMeant = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
          if (isMeant && text.trim() !== '') void confirm()
        }}
      />
      {error !== undefined && <InlineError className="mt-2">{error}</InlineError>}
    </Modal>
  )
}
