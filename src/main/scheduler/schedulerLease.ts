import { setTimeout as sleep } from 'node:timers/promises'
import { FileLockTimeoutError, withFileLock } from '@loomdesk/engine-shared/storage'

interface Needs {
  path: string
  /** Runs automations until the signal is aborted, and resolves when nothing of them works any more. */
  whileHeld(signal: AbortSignal): Promise<void>
  /** Another process has the lease, which is told once. */
  onStandby(): void
  onError(error: unknown): void
}

const RETRY_MS = 3000
/** The pause after a failure, which a quick retry would hardly mend. */
const RETRY_AFTER_ERROR_MS = 60_000

/** Lets one of the processes that share a data directory run the automations. Another one takes over when it ends. */
export class SchedulerLease {
  readonly #needs: Needs
  readonly #release = new AbortController()
  #isHeld = false
  #isElsewhere = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  get isHeld(): boolean {
    return this.#isHeld
  }

  /** Whether another process had the lease at the last attempt. */
  get isElsewhere(): boolean {
    return this.#isElsewhere
  }

  /** Resolves when the lease was released. */
  async keep(): Promise<void> {
    const { signal } = this.#release
    let hasStoodBy = false
    while (!signal.aborted) {
      const end = await this.#takeOnce(signal)
      this.#isElsewhere = end === 'standby'
      if (end === 'standby' && !hasStoodBy) this.#needs.onStandby()
      hasStoodBy ||= end === 'standby'
      const pause = end === 'failed' ? RETRY_AFTER_ERROR_MS : RETRY_MS
      await sleep(pause, undefined, { signal, ref: false }).catch(() => {})
    }
  }

  release(): void {
    this.#release.abort()
  }

  async #takeOnce(signal: AbortSignal): Promise<'failed' | 'released' | 'standby'> {
    let isTaken = false
    try {
      await withFileLock(
        this.#needs.path,
        async () => {
          isTaken = true
          this.#isHeld = true
          this.#isElsewhere = false
          await this.#needs.whileHeld(signal)
        },
        { timeoutMs: 0 },
      )
      return 'released'
    } catch (error) {
      if (!isTaken && error instanceof FileLockTimeoutError) return 'standby'
      this.#needs.onError(error)
      return 'failed'
    } finally {
      this.#isHeld = false
    }
  }
}
