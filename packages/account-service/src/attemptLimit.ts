const PERIOD_MS = 10 * 60 * 1000
const ATTEMPTS = 10

/** Lets each subject try ten times in ten minutes. */
export class AttemptLimit {
  readonly #now: () => number
  readonly #attempts = new Map<string, number>()
  #periodStart = 0

  constructor(now: () => number) {
    this.#now = now
  }

  /** Counts one attempt. Answers false when there were too many. */
  allows(subject: string): boolean {
    // A clock that is set back must not lengthen the period.
    if (Math.abs(this.#now() - this.#periodStart) >= PERIOD_MS) {
      this.#periodStart = this.#now()
      this.#attempts.clear()
    }
    const attempt = (this.#attempts.get(subject) ?? 0) + 1
    this.#attempts.set(subject, attempt)
    return attempt <= ATTEMPTS
  }

  forget(subject: string): void {
    this.#attempts.delete(subject)
  }
}
