/** One thing to close when the application quits. The label names it in the log. */
export interface Disposer {
  label: string
  /** Absent for a service that was never started. */
  dispose: (() => unknown) | undefined
}

export interface ShutdownInput {
  stopServices?: readonly Disposer[]
  disposeGateway?: () => unknown
  stopStaticServer?: () => unknown
  disposeEngine?: () => unknown
}

/** The longest time that any one disposer is waited for. */
export const SHUTDOWN_GUARD_TIMEOUT_MS = 5000

/**
 * Closes everything at once and completes when all of it has closed, failed or run out of time. It never rejects, so
 * that the application can always exit afterwards.
 */
export async function runShutdown(
  { stopServices = [], disposeGateway, stopStaticServer, disposeEngine }: ShutdownInput,
  log: { error(context: object, message: string): void },
): Promise<void> {
  const disposers: readonly Disposer[] = [
    ...stopServices,
    { label: 'gateway', dispose: disposeGateway },
    { label: 'staticServer', dispose: stopStaticServer },
    { label: 'engine', dispose: disposeEngine },
  ]
  const outcomes = await Promise.allSettled(disposers.map(disposeInTime))
  for (const [index, outcome] of outcomes.entries()) {
    if (outcome.status === 'fulfilled') continue
    log.error({ err: outcome.reason }, `Error disposing ${disposers[index]?.label} during shutdown`)
  }
}

async function disposeInTime(disposer: Disposer): Promise<void> {
  const { promise: expired, reject } = Promise.withResolvers<never>()
  const guard = setTimeout(() => {
    reject(new Error(`${disposer.label} disposer timed out after ${SHUTDOWN_GUARD_TIMEOUT_MS}ms`))
  }, SHUTDOWN_GUARD_TIMEOUT_MS)
  guard.unref()
  try {
    await Promise.race([Promise.resolve().then(() => disposer.dispose?.()), expired])
  } finally {
    clearTimeout(guard)
  }
}
