import { raceWithAbort } from '@loomdesk/engine-shared'
import type { AgentRuntimeHooks } from '../runtime/types.ts'
import type { AgentConfig } from './agentConfig.ts'
import { LoopDetectionTracker } from './loopDetection.ts'
import { type MistakeRecord, MistakeTracker } from './mistakeTracker.ts'

/** Why the session itself stopped its agent. */
export class MistakeLimitError extends Error {
  override name = 'MistakeLimitError'
  /** For the conversation, so that people and the model learn of the stop. */
  readonly stopMessage: string

  constructor(reason: string, stopMessage: string) {
    super(reason)
    this.stopMessage = stopMessage
  }
}

/** Watches one run for an agent that repeats itself or fails again and again. */
export class RunGuard {
  /** How it takes part in the run. */
  readonly hooks: AgentRuntimeHooks = {
    beforeModel: () => this.reviewToolResults(),
    beforeTool: async ({ toolCall, input, snapshot, waitsForWork }) => {
      if (waitsForWork) return undefined
      const notice = await this.inspectLoopForToolCall(toolCall.toolName, input, snapshot.iteration)
      return notice ? { context: notice } : undefined
    },
  }
  readonly #loopTracker: LoopDetectionTracker | undefined
  readonly #mistakeTracker: MistakeTracker
  readonly #signal: AbortSignal
  readonly #stop: (reason: MistakeLimitError) => void
  #hasSuccess = false
  #failure: MistakeRecord | undefined
  /** Set before anything is waited for, since several calls may be looked at together. */
  #trackerAbortInFlight = false

  /** `stop` ends the run, and `signal` tells that it was ended. */
  constructor(config: AgentConfig, signal: AbortSignal, stop: (reason: MistakeLimitError) => void) {
    const { loopDetection, maxConsecutiveMistakes, onMistakeLimit } = config
    this.#loopTracker = loopDetection === false ? undefined : new LoopDetectionTracker(loopDetection)
    this.#mistakeTracker = new MistakeTracker({ maxConsecutiveMistakes, decide: onMistakeLimit })
    this.#signal = signal
    this.#stop = stop
  }

  /** Looks at a call before it is made. Answers what the model is to be told. */
  async inspectLoopForToolCall(toolName: string, input: unknown, iteration: number): Promise<string | undefined> {
    if (this.#trackerAbortInFlight) return undefined
    const verdict = this.#loopTracker?.inspect({ name: toolName, input })
    if (verdict?.kind === 'soft') return verdict.message
    if (verdict?.kind === 'hard') {
      const details = verdict.message
      await this.enqueueMistakeRecord({ iteration, reason: 'tool_execution_failed', forceAtLimit: true, details })
    }
    return undefined
  }

  /** A call has ended, with an error or well. */
  noteToolResult(iteration: number, error: string | undefined): void {
    if (error === undefined) this.#hasSuccess = true
    else this.#failure = { iteration, reason: 'tool_execution_failed', details: error }
  }

  /** Looks at the calls since the last time. Together they are a mistake when every one of them failed. */
  async reviewToolResults(): Promise<void> {
    const hasSuccess = this.#hasSuccess
    const failure = this.#failure
    this.#hasSuccess = false
    this.#failure = undefined
    if (hasSuccess) this.#mistakeTracker.reset()
    else if (failure) await this.enqueueMistakeRecord(failure)
  }

  /** Settles when it is decided whether the run goes on. */
  async enqueueMistakeRecord(record: MistakeRecord): Promise<void> {
    if (this.#trackerAbortInFlight) return
    this.#trackerAbortInFlight = true
    // An abort need not wait for the decision about the mistake.
    const outcome = await raceWithAbort(this.#mistakeTracker.record(record), this.#signal).catch(() => undefined)
    if (!outcome) return
    if (outcome.action === 'stop') {
      this.#stop(new MistakeLimitError(outcome.reason, outcome.message))
      return
    }
    if (record.forceAtLimit) this.#loopTracker?.reset()
    this.#trackerAbortInFlight = false
  }
}
