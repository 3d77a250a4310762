import type { PlanGoal, PlanItem } from '@loomdesk/ipc/areas/plan'
import { isOpen, isWork } from '../../shared/plans/planGraph.ts'
import { evaluatePlanGoal, type GoalVerdict } from './evaluatePlanGoal.ts'

/** Whether a plan has reached its goal: all of its tasks are done, and some of them for this goal. Dropped ones do not count. */
export function judgeGoal(items: readonly PlanItem[], { condition, doneBefore = [] }: PlanGoal): GoalVerdict {
  const tasks = items.filter(isWork)
  const evidence = tasks.map(({ id, title, status }) => ({ id: `task:${id}`, title, status }))
  return evaluatePlanGoal({ condition, evidence }, () => judgeTasks(tasks, doneBefore))
}

function judgeTasks(tasks: readonly PlanItem[], doneBefore: NonNullable<PlanGoal['doneBefore']>): GoalVerdict {
  const open = tasks.filter(isOpen)
  if (open.length > 0) {
    return { verdict: 'not_met', reason: `${open.length} task(s) are not done.`, evidenceIds: cite(open) }
  }
  const earlier = new Map(doneBefore.map(({ id, completedAt }) => [id, completedAt]))
  const done = tasks.filter(
    ({ id, status, completedAt }) => status === 'done' && !(earlier.has(id) && earlier.get(id) === completedAt),
  )
  if (done.length === 0) return { verdict: 'not_met', reason: 'The plan has no tasks for it yet.', evidenceIds: [] }
  return { verdict: 'met', reason: 'All tasks are done.', evidenceIds: cite(done) }
}

/** Whether there is a goal, and nothing in the plan that could still lead to it. */
export function isUnplanned(goal: PlanGoal | undefined, items: readonly PlanItem[]): boolean {
  return goal !== undefined && !items.some((item) => isWork(item) && isOpen(item))
}

function cite(items: readonly PlanItem[]): string[] {
  return items.map(({ id }) => `task:${id}`)
}
