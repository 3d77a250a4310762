import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { ConfirmModal } from '../ui/index.ts'

interface DescribeManyDialogProps extends DialogProps {
  count: number
  onConfirm(): void
}

/** Asks before a model reads so many documents that it costs the person something. */
export function DescribeManyDialog({ count, onConfirm, onClose }: DescribeManyDialogProps) {
  const { t } = useTranslation()
  return (
    <ConfirmModal
      open
      onOpenChange={onClose}
      title={t('documents.indexManyTitle', { count })}
      description={t('documents.indexManyText')}
      confirmLabel={t('documents.indexMany')}
      cancelLabel={t('common.cancel')}
      onConfirm={onConfirm}
    />
  )
}
