/** The most mistakes in a row that an agent may make, unless its session sets another limit. */
const DEFAULT_MAX_CONSECUTIVE_MISTAKES = 6

export interface MistakeRecord {
  /** In which the mistake happened. */
  iteration: number
  /** The kind of mistake, such as "tool_execution_failed". */
  reason: string
  /** This one mistake is enough to reach the limit. */
  forceAtLimit?: boolean
  /** The text of the error. */
  details?: string
}

export type MistakeOutcome =
  | { action: 'continue' }
  | { action: 'stop'; /** For the conversation. */ message: string; reason: string }

interface MistakeDecisionInput extends MistakeRecord {
  consecutiveMistakes: number
  maxConsecutiveMistakes: number
}

interface MistakeDecision {
  /** Absent stands for "stop". */
  action?: 'continue' | 'stop'
  reason?: string
}

/** Decides whether an agent that has reached its limit of mistakes goes on. */
export type DecideOnMistakes = (input: MistakeDecisionInput) => Promise<MistakeDecision> | MistakeDecision

export interface MistakeTrackerOptions {
  maxConsecutiveMistakes?: number
  /** Without it, the agent is stopped. */
  decide?: DecideOnMistakes
}

/** Counts an agent's mistakes in a row. */
export class MistakeTracker {
  readonly #limit: number
  readonly #decide: DecideOnMistakes | undefined
  #consecutiveMistakes = 0

  constructor({ maxConsecutiveMistakes = DEFAULT_MAX_CONSECUTIVE_MISTAKES, decide }: MistakeTrackerOptions = {}) {
    this.#limit = maxConsecutiveMistakes
    this.#decide = decide
  }

  /** It never fails. At the limit, the answer waits for the decision. */
  async record(record: MistakeRecord): Promise<MistakeOutcome> {
    this.#consecutiveMistakes += 1
    if (record.forceAtLimit) this.#consecutiveMistakes = Math.max(this.#consecutiveMistakes, this.#limit)
    if (this.#consecutiveMistakes < this.#limit) return { action: 'continue' }

    const input = {
      ...record,
      consecutiveMistakes: this.#consecutiveMistakes,
      maxConsecutiveMistakes: this.#limit,
    }
    const { action = 'stop', reason } = await resolveConsecutiveMistakeDecision(input, this.#decide)
    if (action !== 'stop') {
      this.reset()
      return { action }
    }
    const message = buildMistakeLimitStopMessage({ ...input, stopReason: reason })
    return { action, message, reason: reason ?? message }
  }

  /** Starts the count anew after a success. */
  reset(): void {
    this.#consecutiveMistakes = 0
  }
}

async function resolveConsecutiveMistakeDecision(
  input: MistakeDecisionInput,
  decide: DecideOnMistakes | undefined,
): Promise<MistakeDecision> {
  const stop = `maximum consecutive mistakes reached (${input.maxConsecutiveMistakes})`
  if (!decide) return { action: 'stop', reason: stop }
  try {
    return await decide(input)
  } catch (error) {
    return { action: 'stop', reason: error instanceof Error ? error.message : stop }
  }
}

function buildMistakeLimitStopMessage(input: MistakeDecisionInput & { stopReason?: string }): string {
  const { consecutiveMistakes, maxConsecutiveMistakes, reason, iteration } = input
  const details = input.details?.trim()
  const stopReason = input.stopReason?.trim()
  return [
    `Stopped after ${consecutiveMistakes}/${maxConsecutiveMistakes} consecutive mistakes (${reason}) at iteration ${iteration}.`,
    details && `Error: ${details}`,
    stopReason && `Decision: ${stopReason}`,
    'Session state was preserved. Send a new prompt to resume from the latest state.',
  ]
    .filter(Boolean)
    .join(' ')
}
