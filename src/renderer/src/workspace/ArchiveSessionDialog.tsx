/*
 * Asks for confirmation before a session is archived and names what will stop with it. Confirming
 * starts the archiving, and a failure is told as a toast.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { isActive } from '../components/sessions/runRecord.ts'
import { sessionActions } from '../components/sessions/sessionActions.ts'
import { ConfirmModal } from '../components/ui/index.ts'
import type { DialogProps } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { tellFailure } from '../store/index.ts'

interface ArchiveSessionDialogProps extends DialogProps {
  session: SessionSummary
  /** What ends with it, a sentence each. */
  endings: readonly string[]
}

/** For a session in which something is at work, which ends with it. */
export function ArchiveSessionDialog({ session, endings, onClose }: ArchiveSessionDialogProps) {
  const { t } = useTranslation()
  // The description is one line of sentences joined by spaces; the one about the agent appears
  // only while the session's state is active. The archiving is not awaited: `tellFailure` catches
  // its rejection, and the page-wide toast list can show it even after this dialog has closed.
  return (
    <ConfirmModal
      open
      onOpenChange={onClose}
      title={t('session.archiveTitle', { title: session.title })}
      description={[
        t('session.archiveDescription'),
        ...(isActive(session.state) ? [t('session.agentStops')] : []),
        ...endings,
      ].join(' ')}
      confirmLabel={t('command.archiveSession')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(sessionActions.setArchived(session.id, true), t('session.archiveFailed'))}
    />
  )
}
