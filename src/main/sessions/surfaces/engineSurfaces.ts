import { sealMarker, type SessionMarker, type SessionMarkers } from './sessionMarkers.ts'
import { isOwnedByOther, type SurfaceContext } from './surfaceOwner.ts'

/** Sees to it that no two processes run the engine of one session. */
export class EngineSurfaces {
  readonly #context: SurfaceContext
  readonly #markers: SessionMarkers

  constructor(context: SurfaceContext, markers: SessionMarkers) {
    this.#context = context
    this.#markers = markers
  }

  /** Call it before any work of the engine on the session. To claim again is no error. */
  claimEngine(sessionId: string): void {
    const { owner } = this.#context
    this.#markers.changeRegistered(sessionId, (marker) => {
      this.#markers.assertOpen(marker, 'engine')
      if (marker.engineOwner?.token === owner.token) return marker
      this.#refuseOtherOwner(marker)
      return { ...marker, engineOwner: owner, engineCertified: true, engineCleanup: undefined }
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
  cleanupEngine(
    sessionId: string,
    step: (confirmStopped: () => void) => Promise<void>,
    { finalizeDeletion = false }: { finalizeDeletion?: boolean } = {},
  ): Promise<void> {
    return this.#markers.cleanUp(sessionId, {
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
      throw new Error(`Session ${sessionId} engine is owned by live process ${engineOwner.pid}.`)
    }
  }
}
