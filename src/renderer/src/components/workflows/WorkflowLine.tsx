/*
 * Shows the first run of a session as a notice while it is running or paused, along with buttons
 * that pause, resume or stop it. The run comes from a hook that needs a session id, so an outer
 * component deals with the case without one.
 */
import type { WorkflowRunRow } from '@loomdesk/ipc/areas/workflow'
import type { ComposerPlace } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { Button, NoticeLine, useAttempt } from '../ui/index.ts'
import { runActions, useSessionRuns } from './sessionRuns.ts'

/** Says at which step the session's workflow is, and lets the person hold it. */
export function WorkflowLine({ sessionId }: ComposerPlace) {
  // Hooks may not be called conditionally, so the check for an id sits outside the component that
  // uses them.
  return sessionId === undefined ? null : <LineOfSession sessionId={sessionId} />
}

function LineOfSession({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const [run] = useSessionRuns(sessionId)
  // Also covers a session without runs, where the status is undefined.
  if (run?.status !== 'running' && run?.status !== 'paused') return null
  // A run that has no step yet is shown at position 1 under its own name. The default reads name,
  // so name has to stand before step in this pattern.
  const { name, stepCount: count, step = { position: 1, name } } = run
  return (
    <NoticeLine tone={run.pausedBy === 'failure' ? 'warning' : 'neutral'} action={<RunButtons run={run} />}>
      {t(run.status === 'running' ? 'workflows.step' : 'workflows.pausedAt', { ...step, count })}
      {run.error !== undefined && (
        <span className="line-clamp-3 wrap-anywhere whitespace-normal text-muted">
          {translateEngineText(run.error)}
        </span>
      )}
    </NoticeLine>
  )
}

export function RunButtons({ run }: { run: WorkflowRunRow }) {
  const { t } = useTranslation()
  const { isBusy, attempt } = useAttempt()
  // Any status but running leads to resume, so callers draw these buttons for running and paused
  // runs only.
  const isRunning = run.status === 'running'
  return (
    <>
      <Button
        size="sm"
        variant="secondary"
        disabled={isBusy}
        onClick={() => void attempt(() => (isRunning ? runActions.pause(run) : runActions.resume(run)))}
      >
        {t(isRunning ? 'workflows.pause' : 'workflows.resume')}
      </Button>
      <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => void attempt(() => runActions.stop(run))}>
        {t('workflows.stop')}
      </Button>
    </>
  )
}
