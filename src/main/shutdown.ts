import { withTimeout } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'

/** One thing to close when the application quits. The label names it in the log. */
export interface Disposer {
  label: string
  dispose(): unknown
}

/** The longest time that any one disposer is waited for. */
export const SHUTDOWN_GUARD_TIMEOUT_MS = 5000

/** How long the application goes on for what it was asked before it began to close. Some requests wait for people or models. */
export const LAST_REQUESTS_MS = 1000

/** Lets requests in only as long as every service works: one that has ended would take what nobody keeps. */
export class RequestGate {
  readonly #open = new Set<Promise<unknown>>()
  #isClosed = false

  async answer<Answer>(request: () => Promise<Answer>): Promise<Answer> {
    if (this.#isClosed) throw localizedError('LoomDesk is closing.', 'common.closing')
    const answer = request()
    this.#open.add(answer)
    try {
      return await answer
    } finally {
      this.#open.delete(answer)
    }
  }

  /** Refuses all that comes from now on, and resolves when the rest has been answered or has run out of time. */
  async close(): Promise<void> {
    this.#isClosed = true
    await withTimeout(Promise.allSettled(this.#open), LAST_REQUESTS_MS, '').catch(() => {})
  }
}

/**
 * Closes everything at once and completes when all of it has closed, failed or run out of time. It never rejects, so
 * that the application can always exit afterwards.
 */
export async function runShutdown(
  disposers: readonly Disposer[],
  log: { error(context: object, message: string): void },
): Promise<void> {
  const outcomes = await Promise.allSettled(disposers.map(disposeInTime))
  for (const [index, outcome] of outcomes.entries()) {
    if (outcome.status === 'fulfilled') continue
    log.error({ err: outcome.reason }, `Error disposing ${disposers[index]?.label} during shutdown`)
  }
}

async function disposeInTime({ label, dispose }: Disposer): Promise<void> {
  const message = `${label} disposer timed out after ${SHUTDOWN_GUARD_TIMEOUT_MS}ms`
  await withTimeout(Promise.resolve().then(dispose), SHUTDOWN_GUARD_TIMEOUT_MS, message)
}
