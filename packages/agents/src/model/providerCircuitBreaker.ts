/** The circuit of a provider opens after this many failed operations in a row. */
const OPENING_FAILURES = 3
const COOL_DOWN_MS = 30_000

export interface CircuitSnapshot {
  /** Operations that begin while it is open are tried once, so that a provider in trouble is left in peace. */
  state: 'closed' | 'open'
  consecutiveFailures: number
}

/** Remembers which providers have lately failed again and again. */
export class ProviderCircuitBreaker {
  readonly #now: () => number
  readonly #failures = new Map<string, { count: number; lastAt: number }>()

  constructor(now: () => number) {
    this.#now = now
  }

  snapshot(providerId: string): CircuitSnapshot {
    const { count, lastAt } = this.#failures.get(providerId) ?? { count: 0, lastAt: 0 }
    const isOpen = count >= OPENING_FAILURES && this.#now() - lastAt < COOL_DOWN_MS
    return { state: isOpen ? 'open' : 'closed', consecutiveFailures: count }
  }

  recordFailure(providerId: string): void {
    const { consecutiveFailures } = this.snapshot(providerId)
    this.#failures.set(providerId, { count: consecutiveFailures + 1, lastAt: this.#now() })
  }

  recordSuccess(providerId: string): void {
    this.#failures.delete(providerId)
  }
}
