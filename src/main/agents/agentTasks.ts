import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import type { ServiceBase } from '../service/index.ts'
import { type AgentTask, toShortSummary } from './agentTask.ts'

/** The tasks of all sessions. Interfaces hear of each change. */
export class AgentTasks {
  readonly #needs: Pick<ServiceBase, 'broadcast' | 'now'>
  readonly #tasks = new Map<string, AgentTask>()

  constructor(needs: Pick<ServiceBase, 'broadcast' | 'now'>) {
    this.#needs = needs
  }

  add(task: AgentTask): void {
    this.#tasks.set(task.taskId, task)
    this.#announce(task)
  }

  /** Does nothing for a task that has gone with its session. */
  change(taskId: string, fields: Partial<AgentTask>): void {
    const task = this.#tasks.get(taskId)
    if (!task) return
    const changed = { ...task, ...fields }
    this.#tasks.set(taskId, changed)
    this.#announce(changed)
  }

  /** The oldest first. */
  list(sessionId: string): AgentTask[] {
    return [...this.#tasks.values()].filter((task) => task.parentSessionId === sessionId)
  }

  /** Never says anything of other sessions' tasks. */
  require(sessionId: string, taskId: string): AgentTask {
    const tasks = this.list(sessionId)
    const task = tasks.find((one) => one.taskId === taskId)
    if (task) return task
    const known =
      tasks.length > 0 ? `Valid task IDs: ${tasks.map((one) => one.taskId).join(', ')}` : 'No tasks are available.'
    throw new Error(`Unknown task "${taskId}" for this session. ${known}`)
  }

  #announce(task: AgentTask): void {
    const payload: TaskSummary = toShortSummary(task, this.#needs.now())
    this.#needs.broadcast({ kind: 'task-metrics', sessionId: task.parentSessionId, payload })
  }
}
