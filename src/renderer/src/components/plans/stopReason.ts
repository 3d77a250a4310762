import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { readyItems } from '../../../../shared/plans/planGraph.ts'
import { i18n } from '../../i18n/index.ts'
import { translateMessage } from '../../ipc/index.ts'
import { planProgress } from './planRows.ts'
import type { KnownPlan } from './useSessionPlan.ts'

type StopReason = NonNullable<KnownPlan['auto']['lastStopReason']>

/** Why the agent does not go on by itself, as long as that holds. */
export function findStopReason(
  { items }: KnownPlan['plan'],
  { mode, goal, lastStopReason }: KnownPlan['auto'],
  worker: SessionSummary | undefined,
): StopReason | undefined {
  if (mode === 'auto') return worker?.state === 'error' ? 'turn_error' : undefined
  if (mode === 'off') return undefined
  const { done, total } = planProgress(items)
  // These reasons no longer count once the person has added tasks, or has done the rest.
  if (lastStopReason === 'goal_met') return done < total ? undefined : lastStopReason
  return done === total && !goal ? undefined : lastStopReason
}

/** With Ultradesk, the agents of a plan begin when the person says so. Answers how many tasks wait for that. */
export function countTasksForAgents(
  { plan, auto, assignments, heldNotices }: Pick<KnownPlan, 'assignments' | 'auto' | 'heldNotices' | 'plan'>,
  worker: SessionSummary | undefined,
): number {
  const haveBegun = assignments.some(({ status }) => status === 'working' || status === 'waiting')
  const isAsked = worker?.ultraMode && auto.mode === 'off' && !haveBegun && heldNotices === 0 && isAtRest(worker)
  return isAsked ? readyItems(plan.items).length : 0
}

export function isAtRest(worker: SessionSummary | undefined): boolean {
  if (!worker || worker.mode === 'plan' || worker.agentsAtWork) return false
  return ['idle', 'completed', 'interrupted'].includes(worker.state)
}

export function describeStop(reason: StopReason, { lastStopDetail }: KnownPlan['auto']): string {
  const sentence = i18n.t(`planPanel.stopped.${reason}`)
  if (lastStopDetail === undefined) return sentence
  return `${sentence} ${translateMessage(lastStopDetail)}`
}

/** Whether the work on a task is done, but cannot be brought to the person's branch now. That is tried every few seconds. */
export function waitsForBranch({ phase, status, reason }: PlanAssignment): boolean {
  return phase === 'integration' && reason !== undefined && status !== 'completed' && status !== 'blocked'
}
