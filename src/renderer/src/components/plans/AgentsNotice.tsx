/*
 * Tells how the agents of a plan stand and offers the buttons that fit. It keeps no state of its
 * own: a click starts a call, and text and buttons change when new props arrive. Pausing and
 * continuing go through the plan's `edits`, while stopping ends the session's turn.
 */
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { stopTurn } from '../sessions/stopTurn.ts'
import { Button, Tooltip } from '../ui/index.ts'
import { Notice } from './Notice.tsx'
import type { KnownPlan } from './useSessionPlan.ts'

/** Lets a person pause or stop the agents that share a plan, and says what becomes of the work that they have begun. */
export function AgentsNotice({
  sessionId,
  assignments,
  auto,
  edits,
}: Pick<KnownPlan, 'assignments' | 'auto' | 'edits'> & { sessionId: string }) {
  const { t } = useTranslation()
  const working = assignments.filter(({ status }) => status === 'working').length
  const isPaused = auto.mode !== 'auto'
  const hasBegun = working > 0 || assignments.some(({ status }) => status === 'waiting')
  // Nothing shows before work has begun, nor when nobody works although the mode is `auto`. An
  // assignment that waits counts as begun.
  if (!hasBegun || (working === 0 && !isPaused)) return null
  // The click handlers do not wait for the work, so a failure is passed to `tellFailure` here.
  const run = (work: Promise<unknown>) => void tellFailure(work, t('planPanel.autoFailed'))
  // Once paused, two agents still at work give `agentsPausing` with a count of 2, and none give
  // `agentsStopped`, where only the button to continue remains.
  const text = working === 0 ? 'agentsStopped' : isPaused ? 'agentsPausing' : 'agentsWorking'
  return (
    <Notice
      tone="calm"
      action={
        <>
          {isPaused ? (
            <Button size="sm" variant="secondary" onClick={() => run(edits.continueNow())}>
              {t('planPanel.continueNow')}
            </Button>
          ) : (
            <Tooltip content={t('planPanel.pauseHint')}>
              <Button size="sm" variant="secondary" onClick={() => run(edits.softStop())}>
                {t('planPanel.pause')}
              </Button>
            </Tooltip>
          )}
          {working > 0 && (
            <Tooltip content={t('planPanel.stopHint')}>
              <Button size="sm" variant="secondary" onClick={() => run(stopTurn(sessionId))}>
                {t('planPanel.stop')}
              </Button>
            </Tooltip>
          )}
        </>
      }
    >
      {t(`planPanel.${text}`, { count: working })}
      {text === 'agentsWorking' && (
        // A finger gets no hints from the buttons.
        <span className="hidden pointer-coarse:inline"> {t('planPanel.agentsKept')}</span>
      )}
    </Notice>
  )
}
