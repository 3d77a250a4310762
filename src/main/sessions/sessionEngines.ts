import type { SessionConfig, StartInput, StopOptions } from '@loomdesk/engine-core/host'
import type { ModelInfo } from '@loomdesk/engine-shared'
import type { SessionServices } from './sessionServices.ts'
import type { EngineRequest } from './surfaces/engineSurfaces.ts'

type Needs = Pick<SessionServices, 'engine' | 'log' | 'modules' | 'sessionSurfaceRegistration'>

/** Knows which sessions the engine of this process holds, and keeps other processes away from them. */
export class SessionEngines {
  readonly #needs: Needs
  readonly #runtimes = new Map<string, Runtime>()
  /** How many operations need the claim on each claimed session. It outlives them where the engine holds the session. */
  readonly #claims = new Map<string, number>()
  readonly #stopping = new Set<string>()
  /** The sessions that the engine has held since they were last released. */
  readonly #held = new Set<string>()
  /** How often what the engine starts a session with has changed. */
  readonly #revisions = new Map<string, number>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Whether the engine may hold the session. */
  isStarted(sessionId: string): boolean {
    return this.#runtimes.has(sessionId)
  }

  /** Whether another living process has the session, and goes on with it by itself. */
  isElsewhere(sessionId: string): boolean {
    return this.#needs.sessionSurfaceRegistration.engines.isElsewhere(sessionId)
  }

  listStarted(): string[] {
    return [...this.#runtimes.keys()]
  }

  /** After a start that failed, only a stop leads to a session that can be used. */
  isUsable(sessionId: string): boolean {
    return this.#runtimes.get(sessionId)?.isUsable === true
  }

  /** What the engine reports meanwhile is our own doing. */
  isStopping(sessionId: string): boolean {
    return this.#stopping.has(sessionId)
  }

  /**
   * Fails when another process has the session and does not let go of it: it need not while a turn runs, unless it is asked
   * to stop. Afterwards the claim stays only where the engine holds the session.
   */
  async whileClaimed<T>(
    sessionId: string,
    operation: () => Promise<T>,
    request: EngineRequest = 'release',
  ): Promise<T> {
    const { engines } = this.#needs.sessionSurfaceRegistration
    await engines.requestEngine(sessionId, request)
    engines.claimEngine(sessionId)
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

  /** `revision` is that of the time before the input was prepared. */
  async start(sessionId: string, input: StartInput, revision: number): Promise<void> {
    const runtime: Runtime = { revision, isUsable: false, knownModels: input.config.knownModels }
    this.#runtimes.set(sessionId, runtime)
    this.#held.add(sessionId)
    await this.#needs.engine.engine.start(input)
    runtime.isUsable = true
  }

  /** Lets a live session connect with another configuration from its next turn on. */
  async reconnect(sessionId: string, config: SessionConfig): Promise<void> {
    await this.#needs.engine.engine.updateSessionModel(sessionId, config.modelId, config)
    const runtime = this.#runtimes.get(sessionId)
    if (runtime) runtime.knownModels = config.knownModels
  }

  /** What the engine was told of the model of the session's next turn. */
  getKnownModels(sessionId: string): Readonly<Record<string, ModelInfo>> | undefined {
    return this.#runtimes.get(sessionId)?.knownModels
  }

  /**
   * Call it when something has changed with which the engine starts the session. It starts anew before the next turn, never
   * in one, and what waits is kept.
   */
  renew(sessionId: string): void {
    this.#revisions.set(sessionId, this.getRevision(sessionId) + 1)
  }

  getRevision(sessionId: string): number {
    return this.#revisions.get(sessionId) ?? 0
  }

  isOutdated(sessionId: string): boolean {
    const runtime = this.#runtimes.get(sessionId)
    return runtime !== undefined && runtime.revision !== this.getRevision(sessionId)
  }

  /** When it fails, the engine still counts as started. `reason` is for the log. */
  async stop(sessionId: string, reason: string, options?: StopOptions): Promise<void> {
    const { engine, log } = this.#needs
    this.#stopping.add(sessionId)
    try {
      await engine.engine.stop(sessionId, options)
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
    if (!this.#held.delete(sessionId)) return
    for (const module of this.#needs.modules) module.onEngineReleased?.(sessionId)
  }

  /** Forgets a deleted session, whose claim has gone with it. */
  forget(sessionId: string): void {
    this.#runtimes.delete(sessionId)
    this.#claims.delete(sessionId)
    this.#revisions.delete(sessionId)
    this.#held.delete(sessionId)
  }

  #endClaim(sessionId: string): void {
    const claims = this.#claims.get(sessionId)
    if (claims === undefined) return
    this.#claims.set(sessionId, claims - 1)
    this.releaseEngine(sessionId)
  }
}

interface Runtime {
  isUsable: boolean
  /** The revision of the input with which the engine was started. */
  readonly revision: number
  knownModels: SessionConfig['knownModels']
}
