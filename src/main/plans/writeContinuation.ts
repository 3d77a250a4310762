import { isDeepStrictEqual } from 'node:util'
import type { ApplicationPrompt } from '@loomdesk/engine-core/host'
import type { PlanGoal, PlanItem, PlanState } from '@loomdesk/ipc/areas/plan'
import { PLAN_CLOSING } from '../../shared/plans/continuation.ts'
import { renderGoal, renderNextItems } from './renderPlan.ts'

/** Writes the prompt with which an agent goes on with the ready items of its plan, or plans what its goal needs. */
export function writeContinuation(plan: PlanState, ready: readonly PlanItem[], goal?: PlanGoal): ApplicationPrompt {
  const paragraphs = [
    renderNextItems(plan, ready),
    ready.length > 0 ? 'Go on with the tasks that are ready.' : REQUEST_FOR_TASKS,
    ...ready.flatMap(describeRetry),
    ...(goal ? [renderGoal(goal)] : []),
    PLAN_CLOSING,
  ]
  return { prompt: paragraphs.join('\n\n'), label: 'plans.wentOn' }
}

/** For a goal to which nothing in the plan leads. */
export const REQUEST_FOR_TASKS =
  'The plan has no tasks for its goal yet. Write those that lead to it with `plan_update`, and begin with the first one.'

/** Asks for the one retry of an item that another profile has failed. */
function describeRetry({ id, title, usage, escalation }: PlanItem): string[] {
  if (!escalation || !isDeepStrictEqual(usage, escalation.failedUsage)) return []
  const { failedAgent, retriedAgent } = escalation
  return [
    `The item [${id}] ${title} failed with the "${failedAgent}" agent profile.\nRetry it ONCE using the "${retriedAgent}" agent profile.`,
  ]
}
