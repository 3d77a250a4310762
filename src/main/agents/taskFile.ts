import { statSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '@loomdesk/engine-shared'
import {
  getCurrentProcessIdentity,
  isProcessOwnerAlive,
  NewerFileError,
  processExists,
  type ProcessOwner,
  StoredFile,
} from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { type AgentTask, isLive } from './agentTask.ts'

/** How many finished tasks are remembered, of all sessions together. */
const KEPT_TASKS = 300

/** The transcript of the agent holds what is cut here. */
const LONGEST_TEXT = 8000

const count = z.number().default(0)
const storedTask = z.looseObject({
  taskId: z.string().min(1),
  parentSessionId: z.string().min(1),
  agentSessionId: z.string().min(1),
  title: z.string(),
  status: z.enum(['running', 'stop_requested', 'completed', 'failed', 'cancelled']),
  phase: z.enum(['queued', 'working']).catch('working'),
  background: z.boolean().default(false),
  startedAt: z.number(),
  endedAt: z.number().optional(),
  tokensIn: count,
  tokensOut: count,
  toolUses: count,
  pendingApproval: z.boolean().default(false),
  taskDescription: z.string().default(''),
  /** The process that runs the agent. Earlier versions have not named it. */
  owner: z.object({ pid: z.number(), processIdentity: z.string().optional() }).optional(),
})

/** Earlier versions named the agent's session after the way in which it was started. */
const taskSchema = z.preprocess((entry) => {
  if (!isRecord(entry)) return entry
  const { delegatedSessionId, childSessionId, agentSessionId = delegatedSessionId ?? childSessionId } = entry
  return { ...entry, agentSessionId }
}, storedTask)

interface StoredTask extends AgentTask {
  readonly owner?: ProcessOwner | undefined
}

/** The file `tasks.json`, which several processes share. Each changes only the tasks of the agents that it runs. */
export class TaskFile {
  readonly #log: ServiceBase['log']
  readonly #path: string
  readonly #file: StoredFile<StoredTask[]>
  #mark: string | undefined
  /** When anybody has written the file last. */
  #writtenAt = 0
  #tasks: readonly StoredTask[] = []

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#log = log
    this.#path = join(dataDir, 'tasks.json')
    this.#file = new StoredFile(this.#path, {
      schema: z.array(taskSchema),
      empty: [],
      mode: 0o600,
      // The transcripts of the agents are elsewhere.
      onDamage: (damage) => log.error(damage, 'The list of agents is damaged'),
    })
  }

  read(): AgentTask[] {
    const { mtimeMs = 0, size, ino } = statSync(this.#path, { throwIfNoEntry: false }) ?? {}
    const mark = `${mtimeMs} ${size} ${ino}`
    if (mark !== this.#mark) this.#tasks = this.#load()
    this.#mark = mark
    this.#writtenAt = Math.round(mtimeMs)
    return this.#tasks.map((task) => this.#endIfLeft(task, ({ pid }) => processExists(pid)))
  }

  /** Ends the tasks whose process has gone. Answers those that no other process has ended before. */
  endLeftTasks(): AgentTask[] {
    const isLeft = (task: StoredTask) => this.#endIfLeft(task, isProcessOwnerAlive) !== task
    this.read()
    if (!this.#tasks.some(isLeft)) return []
    let ended: StoredTask[] = []
    this.#change((stored) => {
      ended = stored.filter(isLeft).map((task) => this.#endIfLeft(task, isProcessOwnerAlive))
      return merge(stored, ended)
    })
    return ended
  }

  /** Puts these in the place of what the file says of them. */
  save(tasks: readonly AgentTask[]): void {
    const owner = { pid: process.pid, processIdentity: getCurrentProcessIdentity() }
    this.#change((stored) =>
      merge(
        stored,
        tasks.map((task) => ({ ...task, owner })),
      ),
    )
  }

  removeSessions(sessionIds: readonly string[]): void {
    const isOfThem = ({ parentSessionId }: AgentTask) => sessionIds.includes(parentSessionId)
    if (this.read().some(isOfThem)) this.#change((stored) => stored.filter((task) => !isOfThem(task)))
  }

  #change(change: (stored: readonly StoredTask[]) => readonly StoredTask[]): void {
    this.#file.changeSync((stored) => forgetOld(change(stored)).map(shorten))
  }

  #load(): readonly StoredTask[] {
    try {
      return this.#file.read()
    } catch (error) {
      if (!(error instanceof NewerFileError)) throw error
      // The agents of this process need no file.
      this.#log.warn({ err: error }, 'Only the agents of this process are known')
      return []
    }
  }

  #endIfLeft(task: StoredTask, isAlive: (owner: ProcessOwner) => boolean): StoredTask {
    if (!isLive(task) || (task.owner && isAlive(task.owner))) return task
    return {
      ...task,
      status: 'failed',
      endedAt: Math.max(task.startedAt, this.#writtenAt),
      pendingApproval: false,
      errorMessage: 'The application was closed while the agent worked.',
    }
  }
}

function merge(stored: readonly StoredTask[], changed: readonly StoredTask[]): StoredTask[] {
  return [...new Map([...stored, ...changed].map((task) => [task.taskId, task])).values()]
}

function forgetOld(tasks: readonly StoredTask[]): readonly StoredTask[] {
  const ended = tasks.filter((task) => !isLive(task)).toSorted((a, b) => endOf(b) - endOf(a))
  const forgotten = new Set(ended.slice(KEPT_TASKS))
  return tasks.filter((task) => !forgotten.has(task))
}

const endOf = ({ startedAt, endedAt = startedAt }: AgentTask) => endedAt

function shorten(task: StoredTask): StoredTask {
  if (isLive(task)) return task
  const { taskDescription, resultText } = task
  return { ...task, taskDescription: cut(taskDescription), resultText: resultText && cut(resultText) }
}

const CUT_MARK = '\n…'

function cut(text: string): string {
  return text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT).toWellFormed()}${CUT_MARK}` : text
}

/** Whether the file holds only the beginning of a text. */
export function isCut(text = ''): boolean {
  return text.length === LONGEST_TEXT + CUT_MARK.length && text.endsWith(CUT_MARK)
}

/** Finds a text that was cut among those of the agent's transcript. */
export function completeText(text: string, transcript: readonly string[]): string {
  // The last character may be half of one.
  const beginning = text.slice(0, LONGEST_TEXT - 1)
  return transcript.findLast((whole) => whole.startsWith(beginning)) ?? text
}
