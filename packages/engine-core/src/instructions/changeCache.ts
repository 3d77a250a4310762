import type { Stats } from 'node:fs'

const MAX_ENTRIES = 5_000

/** On the coarsest usual clock, two changes this close together look like one. */
const CLOCK_STEP_MS = 50

/** Keeps what was made of a file or a folder until that changes. A look at its state is enough to know. */
export class ChangeCache<Value> {
  readonly #kept = new Map<string, { stats: Stats | undefined; value: Value }>()

  /** `read` gets what was made of the file before it changed. */
  get(path: string, stats: Stats, read: (previous: Value | undefined) => Value): Value {
    const kept = this.#kept.get(path)
    if (kept?.stats && isSameState(kept.stats, stats)) return kept.value
    const isSettled = Date.now() - stats.ctimeMs > CLOCK_STEP_MS
    const value = read(kept?.value)
    this.#kept.delete(path)
    this.#kept.set(path, { stats: isSettled ? stats : undefined, value })
    const [oldest] = this.#kept.keys()
    if (this.#kept.size > MAX_ENTRIES && oldest !== undefined) this.#kept.delete(oldest)
    return value
  }
}

function isSameState(a: Stats, b: Stats): boolean {
  return a.ctimeMs === b.ctimeMs && a.mtimeMs === b.mtimeMs && a.size === b.size && a.ino === b.ino
}
