import { setTimeout as sleep } from 'node:timers/promises'
import { localizedError } from '@loomdesk/ipc'
import { sealMarker, type SessionMarker, type SessionMarkers } from './sessionMarkers.ts'
import { isOwnedByOther, type SurfaceContext } from './surfaceOwner.ts'

export type EngineRequest = NonNullable<SessionMarker['engineRequest']>

/** Sees to it that no two processes run the engine of one session. */
export class EngineSurfaces {
  readonly #context: SurfaceContext
  readonly #markers: SessionMarkers

  constructor(context: SurfaceContext, markers: SessionMarkers) {
    this.#context = context
    this.#markers = markers
  }

  /** Whether another living process has the engine. */
  isElsewhere(sessionId: string): boolean {
    return isOwnedByOther(this.#context, this.#markers.read(sessionId)?.engineOwner)
  }

  /**
   * Asks the process that has the engine, if another one has it, to let go of the session. Resolves when it has, when it
   * refuses, or when it does not answer in time.
   */
  async requestEngine(sessionId: string, request: EngineRequest): Promise<void> {
    if (!this.isElsewhere(sessionId)) return
    this.#markers.changeRegistered(sessionId, (marker) => ({
      ...marker,
      engineRequest: marker.engineRequest === 'stop' ? 'stop' : request,
    }))
    const deadline = Date.now() + this.#context.requestTimeoutMs
    while (this.isElsewhere(sessionId) && this.readRequest(sessionId) && Date.now() < deadline) await sleep(50)
  }

  /** Tells the owner of the engine what another process asks for. */
  readRequest(sessionId: string): EngineRequest | undefined {
    return this.#markers.read(sessionId)?.engineRequest
  }

  refuseRequest(sessionId: string): void {
    this.#markers.changeRegistered(sessionId, (marker) => ({ ...marker, engineRequest: undefined }))
  }

  /** Call it before any work of the engine on the session. To claim again is no error. */
  claimEngine(sessionId: string): void {
    const { owner } = this.#context
    this.#markers.changeRegistered(sessionId, (marker) => {
      this.#markers.assertOpen(marker, 'engine')
      if (marker.engineOwner?.token === owner.token) return marker
      this.#refuseOtherOwner(marker)
      return {
        ...marker,
        engineOwner: owner,
        engineRequest: undefined,
        engineCertified: true,
        engineCleanup: undefined,
      }
    })
  }

  /** Call it once the engine has confirmed that it no longer holds the session. */
  releaseEngine(sessionId: string): void {
    this.#markers.changeRegistered(sessionId, (marker) => {
      this.#markers.assertNoCleanup(marker, 'engine')
      if (!marker.engineOwner) return marker
      if (marker.engineOwner.token !== this.#context.owner.token) {
        throw new Error(`Session ${sessionId} engine is not owned by this process.`)
      }
      return { ...marker, engineOwner: undefined, engineCleanup: undefined }
    })
  }

  /** Runs the operation only when it is certain that no other process has the engine, and lets none take it meanwhile. */
  runIfEngineUnowned(sessionId: string, operation: () => void): boolean {
    let hasRun = false
    this.#markers.changeRegistered(sessionId, (marker) => {
      this.#markers.assertOpen(marker, 'engine')
      const { engineOwner, engineCertified } = marker
      if (!engineCertified || isOwnedByOther(this.#context, engineOwner)) return marker
      operation()
      hasRun = true
      return engineOwner ? { ...marker, engineOwner: undefined } : marker
    })
    return hasRun
  }

  /**
   * Runs `step`, which stops the engine, says so by `confirmStopped`, and removes what the engine kept. No process can
   * start the engine meanwhile, and after `finalizeDeletion` never again. Does nothing for a deleted session.
   */
  async cleanupEngine(
    sessionId: string,
    step: (confirmStopped: () => void) => Promise<void>,
    { finalizeDeletion = false }: { finalizeDeletion?: boolean } = {},
  ): Promise<void> {
    await this.requestEngine(sessionId, 'stop')
    await this.#markers.cleanUp(sessionId, {
      kind: 'engine',
      prepare: (marker) => this.#refuseOtherOwner(marker),
      work: async (_, change) => {
        let isStopped = false
        await step(() => {
          change((marker) => ({ ...marker, engineOwner: undefined, engineCertified: true }))
          isStopped = true
        })
        if (isStopped) return
        throw new Error(`Session ${sessionId} engine cleanup completed without confirming that the engine stopped.`)
      },
      finish: (marker) => (finalizeDeletion ? sealMarker(marker) : marker),
    })
  }

  #refuseOtherOwner({ sessionId, engineOwner }: SessionMarker): void {
    if (isOwnedByOther(this.#context, engineOwner)) {
      const message = `Session ${sessionId} engine is owned by live process ${engineOwner.pid}.`
      throw localizedError(message, 'sessionRefusal.ownedElsewhere')
    }
  }
}
