/** What a note about a project can be. */
export const MEMORY_ENTRY_KINDS = ['decision', 'convention', 'workflow', 'fact', 'warning'] as const

/** In milliseconds. A message waits that long at most for the memories that have to do with it. */
export const MEMORY_RECALL_TIMEOUT_RANGE = { min: 500, max: 30_000 }
