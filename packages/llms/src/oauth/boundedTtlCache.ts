interface Options {
  ttlMs: number
  maxEntries: number
}

/** Remembers a handful of values for a while. When there are too many, the one that nobody has used for longest goes. */
export class BoundedTtlCache<Value> {
  readonly #options: Options
  /** In the order in which they were used. */
  readonly #entries = new Map<string, { value: Value; expiresAt: number }>()

  constructor(options: Options) {
    this.#options = options
  }

  get(key: string, now = Date.now()): Value | undefined {
    this.pruneExpired(now)
    const entry = this.#entries.get(key)
    if (!entry) return undefined
    this.#entries.delete(key)
    this.#entries.set(key, entry)
    return entry.value
  }

  set(key: string, value: Value, now = Date.now(), ttlMs = this.#options.ttlMs): void {
    this.pruneExpired(now)
    this.#entries.delete(key)
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size < this.#options.maxEntries) break
      this.#entries.delete(oldest)
    }
    this.#entries.set(key, { value, expiresAt: now + ttlMs })
  }

  pruneExpired(now = Date.now()): void {
    for (const [key, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#entries.delete(key)
  }
}
