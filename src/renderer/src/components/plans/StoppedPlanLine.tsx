import type { ComposerPlace } from '../../contributions/index.ts'
import { useSession } from '../sessions/index.ts'
import { NoticeLine } from '../ui/index.ts'
import { ContinueButton } from './ContinueButton.tsx'
import { describeStop, findStopReason } from './stopReason.ts'
import { useSessionPlan } from './useSessionPlan.ts'

/** Says in the conversation that the agent no longer goes on with its plan, and lets it. */
export function StoppedPlanLine({ sessionId }: ComposerPlace) {
  return sessionId === undefined ? null : <LineOfSession sessionId={sessionId} />
}

function LineOfSession({ sessionId }: { sessionId: string }) {
  const { plan, ...view } = useSessionPlan(sessionId)
  const worker = useSession(sessionId)
  // A failed turn tells of itself, and whoever has reached their goal need do nothing.
  const reason = plan && view.auto.mode === 'semi' ? findStopReason(plan, view.auto, worker) : undefined
  const isAtWork = worker?.state === 'running' || worker?.state === 'waiting_approval'
  if (!plan || !reason || reason === 'goal_met' || isAtWork) return null
  return (
    <NoticeLine tone="warning" action={<ContinueButton {...{ ...view, plan }} size="sm" />}>
      <span className="whitespace-normal">{describeStop(reason, view.auto)}</span>
    </NoticeLine>
  )
}
