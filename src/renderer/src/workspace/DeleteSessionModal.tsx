import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { ConfirmModal, tellFailure } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { useAppActions } from '../components/sessions/index.ts'

/** The last question before a conversation is gone. Its entry stands close to the one that only archives. */
export function DeleteSessionModal({ session, onClose }: { session: SessionSummary; onClose(): void }) {
  const { t } = useTranslation()
  const { remove } = useAppActions()
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('session.deleteTitle', { title: session.title })}
      description={t('session.deleteDescription')}
      confirmLabel={t('command.deleteSession')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(remove(session.id), t('session.deleteFailed'))}
    />
  )
}
