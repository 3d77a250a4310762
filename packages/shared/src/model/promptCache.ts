/** Why the beginning of a request is still in the provider's cache, or no longer. */
export interface PromptCacheDiagnosis {
  /** The service that was asked, such as "groq". */
  providerId: string
  /** Whose account it was, as the host names it. */
  accountId?: string | undefined
  /** What the host has named, else "provider-marked" where the request says what to keep, and "unknown" elsewhere. */
  strategy: string
  /**
   * "baseline" is the first request of its session. With "reorder" the tools are the same in another order, which costs as
   * much as a change.
   */
  classification: 'baseline' | 'stable' | 'legitimate_change' | 'reorder' | 'not_supported'
  /** Such as "systemPrompt". */
  changedSegments: string[]
  /** The number of the request in its session, from 1. */
  sequence: number
}

/** How often each classification was found since the process has started. */
export interface PromptCacheMetrics {
  observations: number
  baselines: number
  stable: number
  legitimateChanges: number
  reorders: number
  notSupported: number
}
