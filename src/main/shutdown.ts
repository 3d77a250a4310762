import { withTimeout } from '@loomdesk/engine-shared'

/** One thing to close when the application quits. The label names it in the log. */
export interface Disposer {
  label: string
  dispose(): unknown
}

/** The longest time that any one disposer is waited for. */
export const SHUTDOWN_GUARD_TIMEOUT_MS = 5000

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
