import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { ConfirmModal } from '../ui/index.ts'

interface MissingCommitDialogProps extends DialogProps {
  reason: string
  onStart(): void
}

/** Says what a folder needs before an agent can work on a plan in a copy of it. */
export function MissingCommitDialog({ reason, onStart, onClose }: MissingCommitDialogProps) {
  const { t } = useTranslation()
  return (
    <ConfirmModal
      open
      onOpenChange={onClose}
      title={t('projectPlans.launchFailed')}
      description={reason}
      confirmLabel={t('common.retry')}
      cancelLabel={t('common.close')}
      onConfirm={onStart}
    >
      <p className="text-pretty">{t('projectPlans.makeCommit')}</p>
    </ConfirmModal>
  )
}
