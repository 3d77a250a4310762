/** The largest recording that is written down. */
export const DICTATION_MAX_BYTES = 10 * 1024 * 1024

/** The longest one. */
export const DICTATION_MAX_DURATION_MS = 120_000
