import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useState } from 'react'
import { ConfirmModal } from '../components/ui/index.ts'
import { tellFailure } from '../store/index.ts'
import type { DialogProps } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { isAtWork, useSessionTasks } from '../components/agents/sessionTasks.ts'
import { useUnsavedFiles } from '../components/files/index.ts'
import { isRunning, useSessionJobs } from '../components/jobs/index.ts'
import { CopyOfDeleted } from '../components/worktrees/index.ts'
import { isActive, useAppActions } from '../components/sessions/index.ts'

/** The last question before a conversation is gone. Its entry stands close to the one that only archives. */
export function DeleteSessionDialog({ session, onClose }: { session: SessionSummary } & DialogProps) {
  const { t } = useTranslation()
  const { remove } = useAppActions()
  const [removesCopy, setRemovesCopy] = useState(false)
  // What is only watched elsewhere goes on.
  const running = useSessionJobs(session.id).filter((job) => isRunning(job) && job.kind !== 'ssh-watch')
  const agents = useSessionTasks(session.id).filter(isAtWork)
  const unsaved = useUnsavedFiles(session.id)
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('session.deleteTitle', { title: session.title })}
      description={
        <>
          {t('session.deleteDescription')}
          {session.planId && ` ${t('projectPlans.staysWithoutSession')}`}
          {isActive(session.state) && ` ${t('session.agentStops')}`}
          {agents.length > 0 &&
            ` ${t('agents.endWithSession', { names: agents.map(({ title }) => title).join(', ') })}`}
          {running.length > 0 && ` ${t('jobs.endToo', { names: running.map(({ name }) => name).join(', ') })}`}
          {unsaved.length > 0 && ` ${t('files.lostWithSession', { paths: unsaved.join(', ') })}`}
        </>
      }
      confirmLabel={t('command.deleteSession')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(remove(session.id, removesCopy), t('session.deleteFailed'))}
    >
      <CopyOfDeleted session={session} isRemoved={removesCopy} onChange={setRemovesCopy} />
    </ConfirmModal>
  )
}
