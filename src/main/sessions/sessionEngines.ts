import type { StartInput } from '@loomdesk/engine-core'
import type { SessionServices } from './sessionServices.ts'

type Needs = Pick<SessionServices, 'engine' | 'log' | 'modules' | 'sessionSurfaceRegistration'>

/** Knows which sessions the engine of this process holds, and keeps other processes away from them. */
export class SessionEngines {
  readonly #needs: Needs
  readonly #runtimes = new Map<string, Runtime>()
  /** How many operations need the claim on each claimed session. It outlives them where the engine holds the session. */
  readonly #claims = new Map<string, number>()
  readonly #stopping = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Whether the engine may hold the session. */
  isStarted(sessionId: string): boolean {
    return this.#runtimes.has(sessionId)
  }

  /** After a start that failed, only a stop leads to a session that can be used. */
  isUsable(sessionId: string): boolean {
    return this.#runtimes.get(sessionId)?.hasFailed === false
  }

  /** What the engine reports meanwhile is our own doing. */
  isStopping(sessionId: string): boolean {
    return this.#stopping.has(sessionId)
  }

  /** Fails when another process runs the session. Afterwards the claim stays only where the engine holds the session. */
  async whileClaimed<T>(sessionId: string, operation: () => Promise<T>): Promise<T> {
    this.#needs.sessionSurfaceRegistration.engines.claimEngine(sessionId)
    this.#claims.set(sessionId, (this.#claims.get(sessionId) ?? 0) + 1)
    let result: T
    try {
      result = await operation()
    } catch (error) {
      try {
        this.#endClaim(sessionId)
      } catch (releaseError) {
        throw new AggregateError(
          [error, releaseError],
          `Session ${sessionId} failed before dispatch and its engine ownership could not be released.`,
          { cause: releaseError },
        )
      }
      throw error
    }
    this.#endClaim(sessionId)
    return result
  }

  /** Settles once no crash can lose the message any more. What becomes of the turn is told by events. */
  async start(sessionId: string, input: StartInput): Promise<void> {
    const { engine, log } = this.#needs
    const runtime: Runtime = { hasFailed: false }
    this.#runtimes.set(sessionId, runtime)
    const accepted = Promise.withResolvers<void>()
    engine.engine.start({ ...input, onPromptStored: accepted.resolve }).then(
      () => accepted.resolve(),
      (error: unknown) => {
        runtime.hasFailed = true
        log.warn({ err: error, sessionId }, 'The engine could not run the first turn of a session')
        accepted.reject(error)
      },
    )
    await accepted.promise
  }

  /** When it fails, the engine still counts as started. `reason` is for the log. */
  async stop(sessionId: string, reason: string): Promise<void> {
    if (!this.isStarted(sessionId)) return
    const { engine, log } = this.#needs
    this.#stopping.add(sessionId)
    try {
      await engine.engine.stop(sessionId)
      this.#runtimes.delete(sessionId)
    } catch (error) {
      log.warn({ err: error, sessionId }, `stop failed while ${reason}`)
      throw error
    } finally {
      this.#stopping.delete(sessionId)
    }
  }

  /** The engine has let go of the session by itself. */
  markEnded(sessionId: string): void {
    this.#runtimes.delete(sessionId)
    this.releaseEngine(sessionId)
  }

  /** Lets other processes have the session, unless somebody here still needs it. */
  releaseEngine(sessionId: string): void {
    if (this.isStarted(sessionId) || this.#claims.get(sessionId) !== 0) return
    this.#claims.delete(sessionId)
    this.#needs.sessionSurfaceRegistration.engines.releaseEngine(sessionId)
    for (const module of this.#needs.modules ?? []) module.onEngineReleased?.(sessionId)
  }

  /** For a deleted session, whose claim has gone with it. */
  forget(sessionId: string): void {
    this.#runtimes.delete(sessionId)
    this.#claims.delete(sessionId)
  }

  #endClaim(sessionId: string): void {
    const claims = this.#claims.get(sessionId)
    if (claims === undefined) return
    this.#claims.set(sessionId, claims - 1)
    this.releaseEngine(sessionId)
  }
}

interface Runtime {
  hasFailed: boolean
}
