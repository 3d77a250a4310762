/*
 * Asks before a checklist is deleted for good. Confirming runs `checklist.remove()` and then
 * reports back through `onDeleted`, while a failure is handed to `tellFailure` with a translated
 * text.
 */
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { ConfirmModal } from '../ui/index.ts'
import type { Checklist } from './checklist.ts'

interface DeleteChecklistDialogProps extends DialogProps {
  checklist: Checklist
  title: string
  onDeleted(): void
}

export function DeleteChecklistDialog({ checklist, title, onDeleted, onClose }: DeleteChecklistDialogProps) {
  const { t } = useTranslation()
  const remove = async () => {
    // This rejects when the service refuses, so `onDeleted` is not called for a deletion that
    // failed.
    await checklist.remove()
    onDeleted()
  }
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('checklists.deleteTitle', { checklist: title })}
      description={t('checklists.deleteText')}
      confirmLabel={t('checklists.deleteForGood')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(remove(), t('checklists.failed'))}
    />
  )
}
