import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { isAtWork } from './sessionTasks.ts'

interface PlacedTask {
  task: TaskSummary
  /** How many agents stand between it and the conversation. */
  depth: number
}

/** Those at work first, and below each agent the ones that work for it. */
export function arrangeTasks(tasks: readonly TaskSummary[]): PlacedTask[] {
  const byParent = Map.groupBy(tasks, ({ parentTaskId }) =>
    tasks.some(({ taskId }) => taskId === parentTaskId) ? parentTaskId : undefined,
  )
  const place = (parentTaskId: string | undefined, depth: number): PlacedTask[] =>
    (byParent.get(parentTaskId) ?? [])
      .toSorted((one, other) => Number(isAtWork(other)) - Number(isAtWork(one)) || other.startedAt - one.startedAt)
      .flatMap((task) => [{ task, depth }, ...place(task.taskId, depth + 1)])
  return place(undefined, 0)
}
