import { isRecord, safeJsonStringify } from '@loomdesk/engine-shared'

/** How many identical calls in a row are too many. */
export interface LoopDetectionConfig {
  /** At exactly this many, the model is told to try something else. */
  softThreshold: number
  /** From this many on, the run is to be stopped. */
  hardThreshold: number
}

/** Waiting for something can look like a loop, so the stop comes well after the notice. */
const DEFAULT_CONFIG: LoopDetectionConfig = { softThreshold: 3, hardThreshold: 10 }

export type LoopVerdict = { kind: 'ok' } | { kind: 'soft' | 'hard'; message: string }

interface LoopDetectionState {
  lastToolName?: string
  lastToolSignature?: string
  consecutiveIdenticalCount: number
}

/** Notices when an agent makes the same call again and again. Any other call in between starts the count anew. */
export class LoopDetectionTracker {
  readonly #config: LoopDetectionConfig
  #state: LoopDetectionState = { consecutiveIdenticalCount: 0 }

  constructor(config?: Partial<LoopDetectionConfig>) {
    const { softThreshold = DEFAULT_CONFIG.softThreshold, hardThreshold = DEFAULT_CONFIG.hardThreshold } = config ?? {}
    this.#config = { softThreshold, hardThreshold }
  }

  inspect(call: { name: string; input: unknown }): LoopVerdict {
    const { softWarning, hardEscalation } = checkRepeatedToolCall(
      this.#state,
      call.name,
      toolCallSignature(call.input),
      this.#config,
    )
    const finding = `Detected ${this.#state.consecutiveIdenticalCount} consecutive identical calls to \`${call.name}\``
    if (hardEscalation) return { kind: 'hard', message: `${finding}; stopping to avoid a loop.` }
    if (softWarning) return { kind: 'soft', message: `${finding}; consider trying a different approach.` }
    return { kind: 'ok' }
  }

  reset(): void {
    this.#state = { consecutiveIdenticalCount: 0 }
  }
}

function checkRepeatedToolCall(
  state: LoopDetectionState,
  toolName: string,
  signature: string,
  config: LoopDetectionConfig,
): { softWarning: boolean; hardEscalation: boolean } {
  const isRepeated = toolName === state.lastToolName && signature === state.lastToolSignature
  state.consecutiveIdenticalCount = isRepeated ? state.consecutiveIdenticalCount + 1 : 1
  state.lastToolName = toolName
  state.lastToolSignature = signature
  return {
    softWarning: state.consecutiveIdenticalCount === config.softThreshold,
    hardEscalation: state.consecutiveIdenticalCount >= config.hardThreshold,
  }
}

/** The same text for equal inputs, in whatever order the model wrote their members. */
function toolCallSignature(input: unknown): string {
  return safeJsonStringify(withSortedKeys(input))
}

function withSortedKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withSortedKeys)
  if (!isRecord(value)) return value
  const keys = Object.keys(value).toSorted()
  return Object.fromEntries(keys.map((key) => [key, withSortedKeys(value[key])]))
}
