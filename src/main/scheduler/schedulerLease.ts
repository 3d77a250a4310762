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
/** What has failed in itself will hardly work a moment later. */
const RETRY_AFTER_ERROR_MS = 60_000

/** Of the processes that work with one data directory, one runs the automations. The others take over when it ends. */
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

  /** Another process had it when this one last tried. */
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
