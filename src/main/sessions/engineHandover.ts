import type { SessionMode } from '@loomdesk/ipc'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { IdleEngines } from './idleEngines.ts'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionEndings } from './sessionEndings.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

/** How long another process waits at most until it is heard. */
const CHECK_MS = 500

interface Needs extends Pick<SessionServices, 'approvals' | 'engine' | 'log' | 'sessionSurfaceRegistration'> {
  store: SessionStore
  access: SessionAccess
  engines: SessionEngines
  turns: RunningTurns
  idleEngines: IdleEngines
  endings: SessionEndings
}

/**
 * Takes in what other processes on the same data have changed, and does what they ask of the sessions that the engine of
 * this one holds.
 */
export class EngineHandover {
  readonly #needs: Needs
  readonly #timer: NodeJS.Timeout
  /** Sessions with a request that is being answered. */
  readonly #busy = new Set<string>()
  /** The mode in which this process last decided what is open in each session. */
  readonly #followedModes = new Map<string, SessionMode | undefined>()
  #canReadSessions = true

  constructor(needs: Needs) {
    this.#needs = needs
    this.#timer = setInterval(() => this.#check(), CHECK_MS).unref()
  }

  dispose(): void {
    clearInterval(this.#timer)
  }

  #check(): void {
    const { approvals, engines, store, log } = this.#needs
    try {
      store.refreshSessionsFromDisk()
      this.#canReadSessions = true
    } catch (error) {
      // Such as a file of a newer version. It stays so for long, and is told once.
      if (this.#canReadSessions) log.warn({ err: error }, 'The sessions could not be read again')
      this.#canReadSessions = false
    }
    for (const sessionId of engines.listStarted()) {
      const mode = store.rawRecord(sessionId)?.mode
      if (mode !== this.#followedModes.get(sessionId)) approvals.followMode(sessionId)
      this.#followedModes.set(sessionId, mode)
      if (this.#busy.has(sessionId)) continue
      this.#busy.add(sessionId)
      this.#answer(sessionId)
        .catch((error: unknown) => log.error({ err: error, sessionId }, 'Another process could not be given a session'))
        .finally(() => this.#busy.delete(sessionId))
    }
  }

  async #answer(sessionId: string): Promise<void> {
    const { store, access, idleEngines, endings, sessionSurfaceRegistration: surfaces } = this.#needs
    if (access.isBeingRemoved(sessionId)) return
    if (!store.rawRecord(sessionId)) {
      await this.#endDeleted(sessionId)
      return
    }
    const request = surfaces.engines.readRequest(sessionId)
    if (request === 'stop') await endings.release(sessionId)
    if (request === 'release' && !(await idleEngines.release(sessionId))) surfaces.engines.refuseRequest(sessionId)
  }

  /** Another process has deleted the session, and waits for its engine before it removes the files. */
  async #endDeleted(sessionId: string): Promise<void> {
    const { access, approvals, engine, engines, turns } = this.#needs
    await access.interrupt(sessionId, async () => {
      approvals.invalidatePendingApprovals([sessionId])
      await engines.stop(sessionId, 'ending a session that another process has deleted')
      engine.engine.pendingPrompts.clear({ sessionId })
    })
    turns.forget(sessionId)
  }
}
