import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { isAtWork } from './sessionTasks.ts'

interface PlacedTask {
  task: TaskSummary
  /** How many agents stand between it and the conversation. */
  depth: number
}

/** Agents at work come first, in the order of their start, and below each agent those that work for it. */
export function arrangeTasks(tasks: readonly TaskSummary[]): PlacedTask[] {
  const byParent = Map.groupBy(tasks, ({ parentTaskId }) =>
    tasks.some(({ taskId }) => taskId === parentTaskId) ? parentTaskId : undefined,
  )
  const place = (parentTaskId: string | undefined, depth: number): PlacedTask[] =>
    (byParent.get(parentTaskId) ?? [])
      .toSorted(compare)
      .flatMap((task) => [{ task, depth }, ...place(task.taskId, depth + 1)])
  return place(undefined, 0)
}

function compare(one: TaskSummary, other: TaskSummary): number {
  if (isAtWork(one) !== isAtWork(other)) return isAtWork(one) ? -1 : 1
  return isAtWork(one) ? one.startedAt - other.startedAt : other.startedAt - one.startedAt
}
