/*
 * Asks before a document or a folder is deleted, with a warning of its own for folders. The
 * deletion itself is left to the caller's callback. Hidden characters in the name are made
 * visible, so the person can tell which entry is meant.
 */
import type { DocumentEntry } from '@loomdesk/ipc/areas/documents'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { ConfirmModal } from '../ui/index.ts'

interface DeleteDocumentDialogProps extends DialogProps {
  entry: DocumentEntry
  onDelete(): void
}

export function DeleteDocumentDialog({ entry: { name, kind }, onDelete, onClose }: DeleteDocumentDialogProps) {
  const { t } = useTranslation()
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('documents.deleteTitle', { name: showHiddenCharacters(name) })}
      description={kind === 'folder' ? t('documents.deleteFolderConfirm') : t('documents.deleteConfirm')}
      confirmLabel={t('documents.delete')}
      cancelLabel={t('common.cancel')}
      onConfirm={onDelete}
    />
  )
}
