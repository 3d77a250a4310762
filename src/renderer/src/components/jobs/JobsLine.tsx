/*
 * Shows a notice at the composer with the names of the session's running jobs and a button that
 * opens the panel where they are listed. It draws nothing without a session or without a running
 * job.
 */
import { type ComposerPlace, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, NoticeLine } from '../ui/index.ts'
import { isRunning, useSessionJobs } from './sessionJobs.ts'

/** Names what runs on after the agent's turn, and leads to it. */
export function JobsLine({ sessionId }: ComposerPlace) {
  // The split into two components lets LineOfSession call its hooks with a session id that is
  // certainly there, as hooks must not be called conditionally.
  return sessionId === undefined ? null : <LineOfSession sessionId={sessionId} />
}

function LineOfSession({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  // "monitors" is the id under which the jobs panel is registered, although the tab holds jobs as
  // well.
  const { openPanel } = useWorkbench()
  const names = useSessionJobs(sessionId)
    .filter(isRunning)
    .map(({ name }) => name)
  if (names.length === 0) return null
  return (
    <NoticeLine
      action={
        <Button size="sm" variant="secondary" onClick={() => openPanel('monitors')}>
          {t('jobs.show')}
        </Button>
      }
    >
      {t('jobs.inBackground', { names: names.join(', ') })}
    </NoticeLine>
  )
}
