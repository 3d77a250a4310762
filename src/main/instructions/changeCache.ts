import type { Stats } from 'node:fs'

const MAX_ENTRIES = 5_000

/** On the coarsest usual clock, two changes this close together look like one. */
const CLOCK_STEP_MS = 50

/** Keeps what was made of a file or a folder until that changes. A look at its state is enough to know. */
export class ChangeCache<Value> {
  readonly #kept = new Map<string, { state: string; value: Value }>()

  /** `read` gets what was made of the file before it changed. */
  get(path: string, { ino, size, mtimeMs, ctimeMs }: Stats, read: (previous: Value | undefined) => Value): Value {
    const state = `${ino}:${size}:${mtimeMs}:${ctimeMs}`
    const kept = this.#kept.get(path)
    if (kept?.state === state) return kept.value
    const isSettled = Date.now() - ctimeMs > CLOCK_STEP_MS
    const value = read(kept?.value)
    this.#kept.delete(path)
    this.#kept.set(path, { state: isSettled ? state : '', value })
    const [oldest] = this.#kept.keys()
    if (this.#kept.size > MAX_ENTRIES && oldest !== undefined) this.#kept.delete(oldest)
    return value
  }
}
