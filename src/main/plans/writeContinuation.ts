import { isDeepStrictEqual } from 'node:util'
import type { ApplicationPrompt } from '@loomdesk/engine-core'
import type { PlanGoal, PlanItem, PlanState } from '@loomdesk/ipc/areas/plan'
import { PLAN_CLOSING } from '../../shared/plans/continuation.ts'
import { renderPlanForModel } from './renderPlan.ts'

/** With this, an agent goes on with the items of its plan that are ready. */
export function writeContinuation(plan: PlanState, ready: readonly PlanItem[], goal?: PlanGoal): ApplicationPrompt {
  const tasks = ready.map(({ id, status, title }) => `- ${id} (${status}): [ready] ${title}`)
  const paragraphs = [
    renderPlanForModel(plan),
    ['Go on with the tasks that are ready:', ...tasks].join('\n'),
    ...ready.flatMap(describeRetry),
    ...(goal ? [`Persistent goal: ${goal.condition}`] : []),
    PLAN_CLOSING,
  ]
  return { prompt: paragraphs.join('\n\n'), label: 'plans.wentOn' }
}

/** For an item that one profile has failed, and nobody has tried again yet. */
function describeRetry({ id, title, usage, escalation }: PlanItem): string[] {
  if (!escalation || !isDeepStrictEqual(usage, escalation.failedUsage)) return []
  const { failedAgent, retriedAgent } = escalation
  return [
    `The item [${id}] ${title} failed with the "${failedAgent}" agent profile.\nRetry it ONCE using the "${retriedAgent}" agent profile.`,
  ]
}
