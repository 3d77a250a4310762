/*
 * Asks whether an artifact shall be deleted and leaves the deleting itself to `onDelete`.
 */
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { ConfirmModal } from '../ui/index.ts'

interface DeleteArtifactDialogProps extends DialogProps {
  title: string
  onDelete(): void
}

export function DeleteArtifactDialog({ title, onDelete, onClose }: DeleteArtifactDialogProps) {
  const { t } = useTranslation()
  // `open` is fixed, so the dialog goes away when the caller removes it through `onClose`. Hidden
  // characters in the title are made visible, so the person sees which name is meant.
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('documents.deleteTitle', { name: showHiddenCharacters(title) })}
      description={t('artifacts.deleteConfirm')}
      confirmLabel={t('documents.delete')}
      cancelLabel={t('common.cancel')}
      onConfirm={onDelete}
    />
  )
}
