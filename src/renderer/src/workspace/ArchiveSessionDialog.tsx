import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { DialogProps } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { isAtWork, useSessionTasks } from '../components/agents/sessionTasks.ts'
import { ConfirmModal } from '../components/ui/index.ts'
import { tellFailure } from '../store/index.ts'
import { isActive } from '../components/sessions/runRecord.ts'
import { sessionActions } from '../components/sessions/sessionActions.ts'

/** For a session at work, which ends with it. */
export function ArchiveSessionDialog({ session, onClose }: { session: SessionSummary } & DialogProps) {
  const { t } = useTranslation()
  const agents = useSessionTasks(session.id).filter(isAtWork)
  const description = [
    t('session.archiveDescription'),
    ...(isActive(session.state) ? [t('session.agentStops')] : []),
    ...(agents.length > 0 ? [t('agents.endWithSession', { names: agents.map(({ title }) => title).join(', ') })] : []),
  ]
  return (
    <ConfirmModal
      open
      onOpenChange={onClose}
      title={t('session.archiveTitle', { title: session.title })}
      description={description.join(' ')}
      confirmLabel={t('command.archiveSession')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(sessionActions.setArchived(session.id, true), t('session.archiveFailed'))}
    />
  )
}
