import { AsyncLocalStorage } from 'node:async_hooks'
import type { Logger } from '../../platform/index.ts'
import { readSessionDeletionJournal, removeSessionDeletionJournal } from '../deletionJournal.ts'
import type { SessionModule } from '../sessionModule.ts'
import { closeForAll } from '../turnParticipants.ts'
import type { SessionEngines } from '../sessionEngines.ts'
import { isAtWork } from '../sessionRecord.ts'
import type { SessionStore } from '../sessionStore.ts'
import type { SessionSurfaceRegistry } from '../surfaces/sessionSurfaceRegistry.ts'
import { SessionFences } from './sessionFences.ts'
import { SessionLanes } from './sessionLanes.ts'
import { SessionScopes } from './sessionScopes.ts'

interface Needs {
  dataDir: string
  store: SessionStore
  engines: Pick<SessionEngines, 'isStarted' | 'releaseEngine' | 'whileClaimed'>
  sessionSurfaceRegistration: SessionSurfaceRegistry
  modules: readonly SessionModule[]
  log: Logger
}

/** Runs a short step that no other process may see half done. */
export type RunStep = <T>(step: () => T | Promise<T>) => Promise<T>

/**
 * The one way to hold a session. Each operation takes the guards that its work needs, always in the same order: the fence,
 * which keeps this process from deleting the session, the lane, the claim on the engine, and the lock across processes.
 *
 * What the work does in turn with the same session joins it. A call that might wait for ever fails at once. Never await a
 * whole turn inside: until its end, the session could not be deleted.
 */
export class SessionAccess {
  readonly #needs: Needs
  readonly #fences: SessionFences
  readonly #lanes = new SessionLanes()
  readonly #scopes: SessionScopes
  readonly #holds = new AsyncLocalStorage<readonly Hold[]>()

  constructor(needs: Needs) {
    const { dataDir, store, engines, modules, log } = needs
    this.#needs = needs
    this.#fences = new SessionFences({
      releaseEngine: (sessionId) => engines.releaseEngine(sessionId),
      sessionResourceCleanup: (sessionId) => closeForAll(modules, sessionId, 'stopped'),
      log,
    })
    this.#scopes = new SessionScopes({ dataDir, refreshSessionsFromDisk: () => store.refreshSessionsFromDisk() })
  }

  /** Runs beside whatever else goes on in the session, and looks at nothing on the disk. */
  read<T>(sessionId: string, work: () => T | Promise<T>): Promise<T> {
    return this.#enter(sessionId, () => this.#hold({ sessionId, kind: 'read' }, work))
  }

  /**
   * Runs work on the session's files. No other process writes them or deletes the session meanwhile, so the work has to
   * be short.
   */
  write<T>(sessionId: string, work: () => T | Promise<T>): Promise<T> {
    return this.#enter(sessionId, () =>
      this.#scopes.withSessionScopeTransaction(sessionId, async () => {
        await this.#requireSession(sessionId)
        return this.#hold({ sessionId, kind: 'write' }, work)
      }),
    )
  }

  /**
   * Runs work in which the engine has a part, one call at a time and in their order. No other process runs the session
   * meanwhile. `stopped` is aborted when the session is stopped or deleted.
   */
  async change<T>(sessionId: string, work: (stopped: AbortSignal) => Promise<T>): Promise<T> {
    this.#refuseToWait(sessionId)
    const outer = this.#listHolds().findLast((hold) => hold.sessionId === sessionId && hold.stopped)
    if (outer?.stopped) return this.#join(sessionId, work, outer.stopped)
    return this.#enter(sessionId, () =>
      this.#lanes.run(sessionId, async (stopped) => {
        await this.#requireSession(sessionId)
        return this.#hold({ sessionId, kind: 'change', stopped }, () =>
          this.#needs.engines.whileClaimed(sessionId, () => work(stopped)),
        )
      }),
    )
  }

  /**
   * Runs work that ends what the session does. It waits for nobody: earlier calls learn that the session is stopped,
   * and later ones wait. Afterwards all that was open for the engine is closed.
   */
  interrupt<T>(sessionId: string, work: () => Promise<T>): Promise<T> {
    return this.#enter(sessionId, () =>
      this.#lanes.stop(sessionId, (stopped) =>
        this.#hold({ sessionId, kind: 'change', stopped }, async () => {
          const result = await this.#whileOwned(sessionId, work)
          this.#fences.markResourcesForRelease(sessionId)
          return result
        }),
      ),
    )
  }

  /** Runs alone, when all others have left. Whoever wants the session from now on is refused. */
  async remove<T>(sessionId: string, work: (runStep: RunStep) => Promise<T>): Promise<T> {
    this.#refuseToWait(sessionId)
    this.refuseToWaitInside(sessionId)
    const removed = this.#fences.whileDeleting(sessionId, () =>
      work((step) => this.#scopes.withSessionScopeTransaction(sessionId, step)),
    )
    // Queued work of the deleted session is dropped.
    void this.#lanes.stop(sessionId, async () => {})
    return removed
  }

  /** Fails for work that goes on in the session. Call it before you wait for what waits for such work. */
  refuseToWaitInside(sessionId: string): void {
    if (!this.#listHolds().some((hold) => hold.sessionId === sessionId)) return
    throw new Error(`Something that goes on in session ${sessionId} must not wait for its end.`)
  }

  /** Whether this process deletes the session, or is about to. */
  isBeingRemoved(sessionId: string): boolean {
    return this.#fences.isBeingDeleted(sessionId)
  }

  /** Does something only while nobody is at the session, in any process. Answers whether it has. */
  changeIfFree(sessionId: string, work: () => void): boolean {
    const { engines, sessionSurfaceRegistration } = this.#needs
    if (this.#fences.hasProducers(sessionId)) return false
    if (!engines.isStarted(sessionId)) return sessionSurfaceRegistration.engines.runIfEngineUnowned(sessionId, work)
    work()
    return true
  }

  #join<T>(sessionId: string, work: (stopped: AbortSignal) => Promise<T>, stopped: AbortSignal): Promise<T> {
    return this.#enter(sessionId, () => this.#lanes.join(sessionId, () => work(stopped)))
  }

  /** A deletion that waits for whoever is inside waits for what they do in turn as well. */
  #enter<T>(sessionId: string, work: () => T | Promise<T>): Promise<T> {
    const isInside = this.#listHolds().some((hold) => hold.sessionId === sessionId)
    return isInside ? this.#fences.whileStillProducing(sessionId, work) : this.#fences.whileProducing(sessionId, work)
  }

  async #hold<T>(hold: Omit<Hold, 'isHeld'>, work: () => T | Promise<T>): Promise<T> {
    const held: Hold = { ...hold, isHeld: true }
    try {
      return await this.#holds.run([...this.#listHolds(), held], work)
    } finally {
      held.isHeld = false
    }
  }

  #listHolds(): Hold[] {
    return (this.#holds.getStore() ?? []).filter(({ isHeld }) => isHeld)
  }

  /** Two that each wait for the other's session would do so for ever, and a lock across processes is for short work. */
  #refuseToWait(sessionId: string): void {
    const hindrance = this.#listHolds().find(
      (hold) => hold.kind === 'write' || (hold.kind === 'change' && hold.sessionId !== sessionId),
    )
    if (hindrance) {
      throw new Error(`Work inside session ${hindrance.sessionId} must not wait for session ${sessionId}.`)
    }
  }

  async #requireSession(sessionId: string): Promise<void> {
    const { store, dataDir } = this.#needs
    store.refreshSessionsFromDisk()
    store.requireRecord(sessionId)
    if (!readSessionDeletionJournal(dataDir, sessionId)) return
    await this.#scopes.withSessionScopeTransaction(sessionId, () => {
      const journal = readSessionDeletionJournal(dataDir, sessionId)
      if (!journal) return
      // Deleting it takes this lock until the record is gone. One that was killed before has deleted nothing, and the last
      // start could not cancel it, for example on a full disk.
      if (journal.phase === 'intent' && store.sessionExistsDurably(sessionId)) {
        removeSessionDeletionJournal(dataDir, journal)
        return
      }
      throw new Error(
        `Session ${sessionId} deletion is pending (${journal.phase}); it cannot run until cleanup finishes.`,
      )
    })
  }

  /** What another process does for the session is ended there first. */
  #whileOwned<T>(sessionId: string, work: () => Promise<T>): Promise<T> {
    const { engines, store } = this.#needs
    // A live engine needs no new claim, which a full disk would refuse: the agent may be what fills it.
    if (engines.isStarted(sessionId)) return work()
    store.refreshSessionsFromDisk()
    if (!isAtWork(store.requireRecord(sessionId))) return work()
    return engines.whileClaimed(sessionId, work, 'stop')
  }
}

/** Something that goes on in a session. What it leaves behind still finds it in its context, but no longer held. */
interface Hold {
  readonly sessionId: string
  readonly kind: 'read' | 'write' | 'change'
  readonly stopped?: AbortSignal
  isHeld: boolean
}
