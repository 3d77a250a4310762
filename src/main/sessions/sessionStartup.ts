import { formatError } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { EngineEvents } from './engineEvents.ts'
import type { EngineHandover } from './engineHandover.ts'
import type { IdleEngines } from './idleEngines.ts'
import { endOrphanedTurns } from './orphanedTurns.ts'
import { isActive } from './sessionRecord.ts'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionDeletions } from './sessionDeletions.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { SessionTitles } from './sessionTitles.ts'
import type { TurnLog } from './turnLog.ts'
import type { TurnRest } from './turnRest.ts'

interface Needs extends Pick<SessionServices, 'approvals' | 'engine' | 'log' | 'modules'> {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  engines: SessionEngines
  turns: RunningTurns
  turnLog: TurnLog
  deletions: SessionDeletions
  events: EngineEvents
  idleEngines: IdleEngines
  handover: EngineHandover
  titles: SessionTitles
  turnRest: TurnRest
  quitting: AbortController
}

/**
 * Brings the sessions into use and out of it. Either connect the engine and call `init`, or call `failInitialization`:
 * until then all requests wait.
 */
export class SessionStartup {
  readonly #needs: Needs
  readonly #gate = Promise.withResolvers<void>()
  #unsubscribe: (() => void) | undefined
  #failure: Error | undefined
  #isReady = false

  constructor(needs: Needs) {
    this.#needs = needs
    // Callers that await the startup get its failure. Without any, it must not count as an unhandled rejection.
    this.#gate.promise.catch(() => {})
  }

  /** Call it once the engine is connected. A second call does nothing. */
  init(): void {
    if (this.#failure) throw this.#failure
    if (this.#unsubscribe) return
    const { engine, events } = this.#needs
    try {
      this.#unsubscribe = engine.engine.subscribe((event) => events.receive(event))
    } catch (error) {
      this.failInitialization(error)
      throw this.#failure ?? error
    }
    this.#recover().catch((error: unknown) => this.failInitialization(error))
  }

  /** The sessions cannot be used, for example because there is no engine. Does nothing once they are in use. */
  failInitialization(error: unknown): void {
    if (this.#isReady || this.#failure) return
    const detail = formatError(error)
    const message = `LoomDesk could not initialize sessions${detail ? `: ${detail}` : '.'}`
    this.#failure = localizedError(message, 'sessionRefusal.notReady', { detail }, error)
    this.#unsubscribe?.()
    this.#gate.reject(this.#failure)
  }

  /** Resolves when what a crash has interrupted is put in order. No request may see a session before. */
  waitUntilReady(): Promise<void> {
    return this.#gate.promise
  }

  /** Whether no turn begins any more. That is no failure: what was to go on by itself does so after the next start. */
  get isEnding(): boolean {
    return this.#needs.quitting.signal.aborted
  }

  /** Ends the engine, if there is one, and records how the turns have ended with it. */
  async dispose(engine?: { dispose(): Promise<void> }): Promise<void> {
    const { quitting, events, idleEngines, handover, titles, modules, log } = this.#needs
    quitting.abort()
    idleEngines.dispose()
    handover.dispose()
    titles.dispose()
    try {
      await engine?.dispose()
    } catch (error) {
      log.error({ err: error }, 'The agent engine could not be closed')
    }
    await events.settle()
    this.#unsubscribe?.()
    for (const module of modules) {
      try {
        await module.dispose?.()
      } catch (error) {
        log.error({ err: error }, 'A session module could not be closed')
      }
    }
  }

  async #recover(): Promise<void> {
    const { modules, deletions, log, store } = this.#needs
    for (const module of modules) {
      await module.recover?.().catch((error: unknown) => log.error({ err: error }, 'A session module did not recover'))
    }
    await deletions.recoverDeletionJournalsOnStartup()
    endOrphanedTurns(this.#needs)
    // Also those of an earlier start that was killed between the two.
    const cut = store.records().filter(({ hasUnrecordedTurn, state }) => hasUnrecordedTurn && !isActive(state))
    await Promise.all(cut.map(({ id }) => this.#needs.turnRest.recordCut(id)))
    this.#isReady = true
    this.#gate.resolve()
    this.#sweepOrphanTurns()
  }

  /** Removes what a deletion by an older version, or by hand, has left. */
  #sweepOrphanTurns(): void {
    const { store, turnLog, log } = this.#needs
    try {
      store.refreshSessionsFromDisk(true)
      turnLog.sweepOrphans(store.records().map(({ id }) => id))
    } catch (error) {
      log.warn({ err: error }, 'orphan turn log sweep failed')
    }
  }
}
