import type { ServiceBase } from '../service/index.ts'
import { type AgentTask, isLive, toShortSummary } from './agentTask.ts'
import { TaskFile } from './taskFile.ts'

/** Between two reports of one task, unless its state has changed. */
const REPORT_MS = 500

/** Several agents often begin and end together, and each write waits for the disk. */
const SAVE_STATE_MS = 100

/** What agents have used so far is worth less: it is lost when their process is killed. */
const SAVE_COUNTS_MS = 10_000

type Needs = Pick<ServiceBase, 'broadcast' | 'dataDir' | 'log' | 'now'>

interface Report {
  state: string
  at: number
  timer?: NodeJS.Timeout
}

/** The tasks of all sessions. Interfaces hear of each change, and the disk of each that matters. */
export class AgentTasks {
  readonly #needs: Needs
  readonly #file: TaskFile
  /** The tasks of this process, by id. The file may hold older states of them. */
  readonly #own = new Map<string, AgentTask>()
  readonly #reports = new Map<string, Report>()
  #saving: { at: number; timer: NodeJS.Timeout } | undefined

  constructor(needs: Needs) {
    this.#needs = needs
    this.#file = new TaskFile(needs)
  }

  /** Answers the tasks that have ended with their process, whenever that was. Each is answered once. */
  endLeftTasks(): AgentTask[] {
    return this.#file.endLeftTasks()
  }

  add(task: AgentTask): void {
    this.#own.set(task.taskId, task)
    this.#saveWithin(SAVE_STATE_MS)
    this.#report(task)
  }

  /** Does nothing for a task that has gone with its session. */
  change(taskId: string, fields: Partial<AgentTask>): void {
    const task = this.#own.get(taskId)
    if (!task) return
    const changed = { ...task, ...fields }
    this.#own.set(taskId, changed)
    this.#saveWithin(isLive(changed) ? SAVE_COUNTS_MS : SAVE_STATE_MS)
    this.#report(changed)
  }

  /** Finds a task of this process. */
  find(taskId: string): AgentTask | undefined {
    return this.#own.get(taskId)
  }

  /** The oldest first. */
  list(sessionId: string): AgentTask[] {
    const tasks = new Map([...this.#file.read().map((task) => [task.taskId, task] as const), ...this.#own])
    return [...tasks.values()]
      .filter((task) => task.parentSessionId === sessionId)
      .toSorted((a, b) => a.startedAt - b.startedAt)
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

  /** The session's tasks on which agents of this process are working. */
  listLive(sessionId: string): AgentTask[] {
    return [...this.#own.values()].filter((task) => task.parentSessionId === sessionId && isLive(task))
  }

  /** Drops a session's finished tasks from memory, once the file holds them. */
  release(sessionId: string): void {
    if (this.#saving) this.#save()
    // The disk is full, and the file does not hold them.
    if (this.#saving) return
    for (const task of this.#own.values()) {
      if (task.parentSessionId === sessionId && !isLive(task)) this.#own.delete(task.taskId)
    }
  }

  removeSessions(sessionIds: readonly string[]): void {
    for (const { taskId, parentSessionId } of this.#own.values()) {
      if (sessionIds.includes(parentSessionId)) this.#own.delete(taskId)
    }
    this.#file.removeSessions(sessionIds)
  }

  dispose(): void {
    if (this.#saving) this.#save()
    for (const { timer } of this.#reports.values()) clearTimeout(timer)
  }

  #saveWithin(ms: number): void {
    const at = Date.now() + ms
    if (this.#saving && this.#saving.at <= at) return
    clearTimeout(this.#saving?.timer)
    this.#saving = { at, timer: setTimeout(() => this.#save(), ms).unref() }
  }

  #save(): void {
    clearTimeout(this.#saving?.timer)
    this.#saving = undefined
    try {
      this.#file.save([...this.#own.values()])
    } catch (error) {
      // The agents do not need the file, and the next attempt holds everything again.
      this.#needs.log.warn({ err: error }, 'The list of agents could not be stored')
      this.#saveWithin(SAVE_COUNTS_MS)
    }
  }

  #report(task: AgentTask): void {
    const { taskId, status, phase, pendingApproval } = task
    const now = this.#needs.now()
    const last = this.#reports.get(taskId)
    const state = `${status} ${phase} ${pendingApproval}`
    const waitMs = last?.state === state ? last.at + REPORT_MS - now : 0
    if (waitMs > 0) {
      if (last && !last.timer) last.timer = setTimeout(() => this.#send(taskId, state), waitMs).unref()
      return
    }
    clearTimeout(last?.timer)
    this.#send(taskId, state)
  }

  #send(taskId: string, state: string): void {
    const task = this.#own.get(taskId)
    if (!task) return
    const now = this.#needs.now()
    if (isLive(task)) this.#reports.set(taskId, { state, at: now })
    else this.#reports.delete(taskId)
    this.#needs.broadcast({ kind: 'task-metrics', sessionId: task.parentSessionId, payload: toShortSummary(task, now) })
  }
}
