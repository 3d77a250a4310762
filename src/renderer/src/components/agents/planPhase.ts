import type { TaskSummary } from '@loomdesk/ipc/areas/task'

export type PlanPhase = 'implementation' | 'review'

/** What an agent does for a task of the plan, where several agents share it. The first line of its request says so. */
export function findPlanPhase({
  ultraAssignmentId,
  taskDescription,
}: Pick<TaskSummary, 'taskDescription' | 'ultraAssignmentId'>): PlanPhase | undefined {
  if (ultraAssignmentId === undefined) return undefined
  const verb = /^\s*(Implement|Review) task \[[^\]]+\]:/.exec(taskDescription)?.[1]
  if (verb === undefined) return undefined
  return verb === 'Review' ? 'review' : 'implementation'
}
