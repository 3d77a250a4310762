/** The furthest end of a limit that is believed. A later one was misread. */
export const LONGEST_RATE_LIMIT_MS = 366 * 86_400_000

/** How much of one limit is used. What a provider does not say is absent. */
export interface RateLimitWindow {
  /** Such as "requests", "input-tokens" or "unified-5h". */
  id: string
  /** "requests", "tokens", or "window" for those of another kind. */
  unit: string
  limit?: number
  remaining?: number
  used?: number
  /** From 0 to 100. */
  usedPercent?: number
  /** In ISO 8601. */
  resetsAt?: string
}

/** What the headers of one answer say about the limits of an account. */
export interface RateLimitSnapshot {
  /** The service that has answered, such as "groq". */
  providerId: string
  /** The host's name for the account. */
  accountId?: string
  /** In ISO 8601. */
  capturedAt: string
  /** Of the HTTP answer. */
  status: number
  /** By id, at least one. */
  windows: RateLimitWindow[]
}
