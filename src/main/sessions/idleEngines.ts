import type { SessionAccess } from './access/sessionAccess.ts'
import { endOrphanedTurns } from './orphanedTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionActivity } from './sessionActivity.ts'
import type { TurnRest } from './turnRest.ts'

const IDLE_ENGINE_MS = 10 * 60_000
const SWEEP_MS = 60_000

interface Needs extends Pick<SessionServices, 'approvals' | 'engine' | 'log' | 'now' | 'sessionSurfaceRegistration'> {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  engines: SessionEngines
  turns: RunningTurns
  activity: SessionActivity
  turnRest: TurnRest
}

/** Lets the engine give up sessions that have rested for a while. Their next message starts them again. */
export class IdleEngines {
  readonly #needs: Needs
  readonly #sweep: NodeJS.Timeout

  constructor(needs: Needs) {
    this.#needs = needs
    this.#sweep = setInterval(() => void this.releaseIdleEngines(), SWEEP_MS).unref()
  }

  /** Answers how many were released. */
  async releaseIdleEngines(): Promise<number> {
    const { store, turnRest, log, now } = this.#needs
    // Turns of a process that has died must not look as if they were still running.
    await Promise.all(endOrphanedTurns(this.#needs).map((sessionId) => turnRest.recordCut(sessionId)))
    let released = 0
    for (const { id, updatedAt, ultraMode } of store.records()) {
      // Without its engine, no other agents could work for it.
      if (ultraMode || now() - updatedAt < IDLE_ENGINE_MS) continue
      try {
        if (await this.release(id)) released++
      } catch (error) {
        log.warn({ err: error, sessionId: id }, 'no se pudo liberar un motor inactivo')
      }
    }
    return released
  }

  dispose(): void {
    clearInterval(this.#sweep)
  }

  /** Lets one session go, unless it is in use. Answers whether it has. */
  async release(sessionId: string): Promise<boolean> {
    const { access, engines, log } = this.#needs
    if (!this.#isAtRest(sessionId)) return false
    return access.change(sessionId, async () => {
      // A message may have come in meanwhile.
      if (!this.#isAtRest(sessionId)) return false
      await engines.stop(sessionId, 'releasing an idle engine')
      log.info({ sessionId }, 'motor inactivo liberado')
      return true
    })
  }

  #isAtRest(sessionId: string): boolean {
    const { engine, engines, activity } = this.#needs
    if (!engines.isStarted(sessionId) || activity.isBusy(sessionId)) return false
    // What the application itself wants to say behind a failed turn lives in the engine.
    return engine.engine.pendingPrompts.isEmpty({ sessionId })
  }
}
