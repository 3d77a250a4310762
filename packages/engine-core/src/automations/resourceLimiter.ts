/** Whether one more run may begin, or which limit it has met. */
export type AcquireAnswer = 'granted' | 'group-limit' | 'global-limit'

interface AcquireRequest {
  groupKey: string
  executionId: string
  maxConcurrent: number | 'unlimited'
}

/** Counts the runs that this process has at work, in all and by group. */
export class ResourceLimiter {
  readonly #globalLimit: number
  readonly #groups = new Map<string, Set<string>>()

  constructor(globalMaxConcurrency: number) {
    this.#globalLimit = atLeastOne(globalMaxConcurrency)
  }

  acquire({ groupKey, executionId, maxConcurrent }: AcquireRequest): AcquireAnswer {
    // Checked before the group, and even for a run that is already counted: at the full total,
    // asking again answers 'global-limit'.
    if (this.getGlobalActiveCount() >= this.#globalLimit) return 'global-limit'
    const group = this.#groups.get(groupKey) ?? new Set()
    const limit = maxConcurrent === 'unlimited' ? Infinity : atLeastOne(maxConcurrent)
    // A run already in its group may ask again without taking a second place.
    if (!group.has(executionId) && group.size >= limit) return 'group-limit'
    // Stored only once granted, so a refused run leaves no empty group behind.
    this.#groups.set(groupKey, group.add(executionId))
    return 'granted'
  }

  release(groupKey: string, executionId: string): void {
    const group = this.#groups.get(groupKey)
    group?.delete(executionId)
    // Dropping empty groups keeps the map from growing with every key ever used.
    if (group?.size === 0) this.#groups.delete(groupKey)
  }

  getGlobalActiveCount(): number {
    return [...this.#groups.values()].reduce((total, { size }) => total + size, 0)
  }

  getGroupActiveCount(groupKey: string): number {
    return this.#groups.get(groupKey)?.size ?? 0
  }
}

/**
 * Rounds down but not below one: 2.9 becomes 2, and 0.5, 0 or -3 become 1.
 */
function atLeastOne(limit: number): number {
  return Math.max(1, Math.floor(limit))
}
