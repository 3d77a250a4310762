import type { PlanGoal, PlanItem } from '@loomdesk/ipc/areas/plan'
import { isWork } from '../../shared/plans/planGraph.ts'

/** Whether a plan has reached its goal: all of its tasks are done, and there are some. Dropped ones do not count. */
export function judgeGoal(items: readonly PlanItem[]): Required<Pick<PlanGoal, 'verdict' | 'reason' | 'evidenceIds'>> {
  const tasks = items.filter((item) => isWork(item) && item.status !== 'dropped')
  const open = tasks.filter(({ status }) => status !== 'done')
  if (tasks.length === 0) return { verdict: 'not_met', reason: 'The plan has no tasks yet.', evidenceIds: [] }
  if (open.length > 0) {
    return { verdict: 'not_met', reason: `${open.length} task(s) are not done.`, evidenceIds: cite(open) }
  }
  return { verdict: 'met', reason: 'All tasks are done.', evidenceIds: cite(tasks) }
}

function cite(items: readonly PlanItem[]): string[] {
  return items.map(({ id }) => `task:${id}`)
}
