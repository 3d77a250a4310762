import {
  formatError,
  leveledLog,
  raceWithAbort,
  withTimeout,
  type AgentMessage,
  type AgentTool,
} from '@loomdesk/engine-shared'
import { AgentRuntimeAbortError } from './abortError.ts'
import type { AgentState } from './agentState.ts'
import { reportEvent } from './eventReport.ts'
import type { AgentRuntimeConfig, AgentRuntimeEvent, AgentRuntimeHooks, AgentRuntimeListener } from './types.ts'

/** What stays the same from run to run. */
export interface AgentParts {
  readonly config: AgentRuntimeConfig
  readonly tools: Map<string, AgentTool>
  readonly hooks: AgentRuntimeHooks[]
  readonly listeners: Set<AgentRuntimeListener>
}

/** An event before it has its snapshot. */
type EventBody<Event = AgentRuntimeEvent> = Event extends AgentRuntimeEvent ? Omit<Event, 'snapshot'> : never

/** How long hooks may go on, all together, once their run has been stopped. Enough to save a conversation. */
const WIND_UP_MS = 1_000

/**
 * What one run works in. Each run has its own, so that one which is still winding up after a stop can neither change
 * what came after it nor be mistaken for it.
 */
export class RunScope {
  readonly agent: AgentParts
  readonly state: AgentState
  readonly #controller = new AbortController()
  #windUpEnd: number | undefined
  readonly #waitingMessages: AgentMessage[] = []

  constructor(agent: AgentParts, state: AgentState) {
    this.agent = agent
    this.state = state
  }

  /** Aborted as soon as the run is stopped or has failed. Its reason is the error that the run ends with. */
  get signal(): AbortSignal {
    return this.#controller.signal
  }

  /** False as soon as the run only winds up. */
  get isRunning(): boolean {
    return this.state.snapshot.status === 'running' && !this.signal.aborted
  }

  /** Whether someone stopped the run, and not a failure. */
  get isAborted(): boolean {
    return this.signal.reason instanceof AgentRuntimeAbortError
  }

  /** Ends the run. Of several errors, the first one counts. */
  stop(error: unknown): void {
    this.#controller.abort(error instanceof Error ? error : new Error(formatError(error)))
  }

  /** Waits for work until the run ends. The work itself then goes on, and nobody hears of it any more. */
  raceAbort<T>(work: Promise<T>): Promise<T> {
    return raceWithAbort(work, this.signal)
  }

  /** Waits for work whose result must not be lost: after a stop, a short time more. */
  async letFinish<T>(work: Promise<T>): Promise<T> {
    try {
      return await this.raceAbort(work)
    } catch (error) {
      if (!this.signal.aborted) throw error
      this.#windUpEnd ??= Date.now() + WIND_UP_MS
      return withTimeout(work, Math.max(0, this.#windUpEnd - Date.now()), 'The run was stopped in the meantime.')
    }
  }

  /** Keeps a message until the answer in progress and its tool results are in the conversation. */
  queueMessage(message: AgentMessage): void {
    this.#waitingMessages.push(message)
  }

  async addQueuedMessages(): Promise<void> {
    for (const message of this.#waitingMessages.splice(0)) await this.addMessage(message)
  }

  async addMessage(message: AgentMessage): Promise<void> {
    this.state.append([message])
    await this.emit({ type: 'message-added', message })
  }

  /** Tells every listener and hook. */
  async emit(body: EventBody): Promise<void> {
    const { isRunning } = this
    const event: AgentRuntimeEvent = { ...body, snapshot: this.state.snapshot }
    reportEvent(event, this.agent.config)
    const errors: unknown[] = []
    for (const listener of this.agent.listeners) {
      try {
        listener(event)
      } catch (error) {
        errors.push(error)
      }
    }
    await this.runHooks((hooks) => hooks.onEvent?.(event), errors)
    if (isRunning) this.signal.throwIfAborted()
  }

  /** Calls one hook of every layer. What one throws fails a run in progress, while one that has ended only logs it. */
  async runHooks(
    call: (hooks: AgentRuntimeHooks) => Promise<unknown> | undefined,
    errors: unknown[] = [],
  ): Promise<void> {
    const { isRunning } = this
    for (const hooks of this.agent.hooks) {
      try {
        const work = call(hooks)
        if (work) await this.letFinish(work)
      } catch (error) {
        errors.push(error)
      }
    }
    if (isRunning && errors.length > 0) throw errors[0]
    for (const error of errors) this.logFailure(error)
  }

  /** For a failure that changes nothing any more. */
  logFailure(error: unknown): void {
    leveledLog(this.agent.config.logger, 'error', 'Agent hook or listener failed', { error: formatError(error) })
  }
}
