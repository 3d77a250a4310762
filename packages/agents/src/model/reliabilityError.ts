import type { StructuredError } from '@loomdesk/engine-shared'

/** A model that an operation can run against. */
export interface ReliabilityTarget {
  providerId: string
  modelId: string
  /** Empty for a model without such a setting. */
  effort: string
  /** "text", "tools", "reasoning", "prompt-cache", "images", "structured-output". */
  capabilities: readonly string[]
}

/** A retry of an operation, or its move to another model. */
export type ReliabilityEvent =
  | {
      type: 'retry_scheduled'
      attempt: { /** The one that failed. */ attempt: number; maxAttempts: number; error: StructuredError }
      delayMs: number
    }
  | { type: 'fallback'; from: ReliabilityTarget; to: ReliabilityTarget; reason: StructuredError }
  | { type: 'fallback_rejected'; from: ReliabilityTarget; to: ReliabilityTarget; reason: string }

/** An operation has failed for good. */
export class ReliabilityError extends Error {
  override name = 'ReliabilityError'
  readonly structured: StructuredError
  /** Everything that was tried, in order. */
  readonly events: readonly ReliabilityEvent[]

  constructor(structured: StructuredError, events: readonly ReliabilityEvent[] = [], options?: ErrorOptions) {
    super(structured.message, options)
    this.structured = structured
    this.events = events
  }
}
