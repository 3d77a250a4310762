import { setTimeout as sleep } from 'node:timers/promises'
import { isSqliteBusyError } from './busyRetry.ts'

const RETRY_MS = 100

/**
 * Writes to a database that other processes may hold for long. What cannot be written at once waits here, in its order,
 * and holds up nobody.
 */
export class WriteQueue {
  readonly #onFailure: (error: unknown) => void
  readonly #waiting: (() => unknown)[] = []
  #timer: NodeJS.Timeout | undefined

  /** `onFailure` is told of writes that fail after they have waited. */
  constructor(onFailure: (error: unknown) => void) {
    this.#onFailure = onFailure
  }

  get isWaiting(): boolean {
    return this.#waiting.length > 0
  }

  /** Answers undefined when the write has to wait. It may be begun several times until the database takes it. */
  run<T>(write: () => T): T | undefined {
    if (!this.isWaiting) {
      try {
        return write()
      } catch (error) {
        if (!isSqliteBusyError(error)) throw error
      }
    }
    this.#waiting.push(write)
    this.#goOnLater()
    return undefined
  }

  /** Waits for the queued writes for at most `patienceMs`. Answers how many it has dropped then. */
  async close(patienceMs: number): Promise<number> {
    const deadline = performance.now() + patienceMs
    while (this.isWaiting && performance.now() < deadline) await sleep(RETRY_MS)
    clearTimeout(this.#timer)
    this.#timer = undefined
    return this.#waiting.splice(0).length
  }

  #goOnLater(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.#goOn()
    }, RETRY_MS)
  }

  #goOn(): void {
    for (let next = this.#waiting[0]; next; next = this.#waiting[0]) {
      try {
        next()
      } catch (error) {
        if (isSqliteBusyError(error)) {
          this.#goOnLater()
          return
        }
        this.#onFailure(error)
      }
      this.#waiting.shift()
    }
  }
}
