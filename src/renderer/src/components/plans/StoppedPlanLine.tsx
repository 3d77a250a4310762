import type { ComposerPlace } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSession } from '../sessions/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { NoticeLine } from '../ui/index.ts'
import { ContinueButton } from './ContinueButton.tsx'
import { countTasksForAgents, describeStop, findStopReason, waitsForBranch } from './stopReason.ts'
import { useSessionPlan } from './useSessionPlan.ts'

/**
 * Says in the conversation why a plan does not go on: its agent has stopped, its agents wait for the person's word, or the
 * person's branch takes no commit now.
 */
export function StoppedPlanLine({ sessionId }: ComposerPlace) {
  return sessionId === undefined ? null : <LineOfSession sessionId={sessionId} />
}

function LineOfSession({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { plan, ...view } = useSessionPlan(sessionId)
  const worker = useSession(sessionId)
  if (!plan || worker?.state === 'running' || worker?.state === 'waiting_approval') return null
  const goOn = <ContinueButton {...{ ...view, plan, worker }} size="sm" />
  const forAgents = countTasksForAgents({ ...view, plan }, worker)
  if (forAgents > 0) return <NoticeLine action={goOn}>{t('planPanel.agentsReady', { count: forAgents })}</NoticeLine>
  const hindrance =
    view.auto.mode === 'auto' && !worker?.agentsAtWork ? view.assignments.find(waitsForBranch)?.reason : undefined
  if (hindrance !== undefined) {
    return (
      <NoticeLine tone="warning">
        <span className="whitespace-normal">
          {t('planPanel.workHeld')} {translateEngineText(hindrance)}
        </span>
      </NoticeLine>
    )
  }
  // In the automatic mode a failed turn is shown already, and a reached goal needs no action.
  const reason = view.auto.mode === 'semi' ? findStopReason(plan, view.auto, worker) : undefined
  if (!reason || reason === 'goal_met') return null
  return (
    <NoticeLine tone="warning" action={goOn}>
      <span className="whitespace-normal">{describeStop(reason, view.auto)}</span>
    </NoticeLine>
  )
}
