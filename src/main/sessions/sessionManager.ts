import { formatError, type ProviderMessage } from '@loomdesk/engine-shared'
import { localizedError, type ChannelRequest, type SessionMode } from '@loomdesk/ipc'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { SessionSnapshot, SessionSummary } from '@loomdesk/ipc/areas/session'
import { SessionAccess } from './access/sessionAccess.ts'
import { ClientMessages } from './clientMessages.ts'
import { EngineEvents } from './engineEvents.ts'
import { IdleEngines } from './idleEngines.ts'
import { MessageDelivery } from './messageDelivery.ts'
import { endOrphanedTurns } from './orphanedTurns.ts'
import { PromptQueue } from './promptQueue.ts'
import { RunningTurns } from './runningTurns.ts'
import { SessionChanges } from './sessionChanges.ts'
import { SessionCreation } from './sessionCreation.ts'
import { type SessionDeletionReport, SessionDeletions } from './sessionDeletions.ts'
import { SessionEndings } from './sessionEndings.ts'
import { SessionEngines } from './sessionEngines.ts'
import type { SessionRecord } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import { readSnapshot } from './sessionSnapshots.ts'
import { SessionStore } from './sessionStore.ts'
import { SessionTitles } from './sessionTitles.ts'
import { Transcripts } from './transcripts.ts'
import { TurnRest } from './turnRest.ts'
import { TurnSettings } from './turnSettings.ts'

/**
 * The chat sessions of the application. Nobody else writes their records or speaks to the engine about them.
 *
 * Build it before the engine. Then either connect the engine and call `init`, or call `failInitialization`: until then
 * all requests wait. Dispose of it after the engine, whose last events it still records.
 */
export class SessionManager {
  /** Edits the messages that wait behind a turn. */
  readonly queue: PromptQueue
  /** Chooses model, effort and spend limit. */
  readonly settings: TurnSettings
  readonly #parts: ReturnType<typeof assemble>
  readonly #gate = Promise.withResolvers<void>()
  #unsubscribe: (() => void) | undefined
  #failure: Error | undefined
  #isReady = false

  constructor(services: SessionServices) {
    this.#parts = assemble(services)
    this.queue = this.#parts.queue
    this.settings = this.#parts.settings
    // Whoever waits hears of a failure. Nobody has to.
    this.#gate.promise.catch(() => {})
  }

  /** Call it once the engine is connected. A second call does nothing. */
  init(): void {
    if (this.#failure) throw this.#failure
    if (this.#unsubscribe) return
    const { engine, events } = this.#parts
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

  /** Newest first. */
  list(includeArchived?: boolean): SessionSummary[] {
    return this.#parts.store.list(includeArchived)
  }

  get(sessionId: string): SessionSummary | null {
    return this.#parts.store.get(sessionId)
  }

  /** Where the session's agent works. */
  resolveCwd(sessionId: string): string {
    return this.#parts.store.requireRecord(sessionId).workspaceRoot
  }

  /** The projects of all sessions, archived ones included. */
  listProjectPaths(): string[] {
    return this.list(true).map(({ projectPath }) => projectPath)
  }

  /** As this process last saw it, without asking the disk. */
  getRecord(sessionId: string): SessionRecord | undefined {
    return this.#parts.store.rawRecord(sessionId)
  }

  createSession(input: ChannelRequest<'session:create'>): SessionSummary {
    const session = this.get(this.#parts.creation.createSession(input))
    if (!session) throw new Error('La sesión creada no quedó disponible.')
    return session
  }

  getDefaultModel(): ModelOption | undefined {
    return this.#parts.creation.getDefaultModel()
  }

  /** Resolves once the agent has the message or the message waits behind its turn. */
  send(message: ChannelRequest<'session:send'>): Promise<void> {
    return this.#parts.delivery.send(message)
  }

  stop(sessionId: string): Promise<void> {
    return this.#parts.endings.stop(sessionId)
  }

  /** Resolves at once when no turn runs. */
  waitForTurnEnd(sessionId: string, timeoutMs?: number): Promise<void> {
    return this.#parts.turns.waitForTurnEnd(sessionId, timeoutMs)
  }

  readMessages(sessionId: string): Promise<ProviderMessage[]> {
    return this.#parts.transcripts.readMessages(sessionId)
  }

  /** All that an interface needs to show the session. From there on, events are enough. */
  readSnapshot(sessionId: string): Promise<SessionSnapshot> {
    return readSnapshot(this.#parts, sessionId)
  }

  renameSession(sessionId: string, title: string): void {
    this.#parts.changes.set(sessionId, { title, titleIsDefault: false })
  }

  /** Counts for the next tool call of a running turn. */
  setMode(sessionId: string, mode: SessionMode): void {
    this.#parts.changes.set(sessionId, { mode })
  }

  /** For the approvals: the session waits for a person, or no longer does. */
  setPendingApproval(sessionId: string, pendingApproval: boolean): void {
    this.#parts.changes.update(sessionId, ({ state }) => {
      if (pendingApproval) return { pendingApproval, state: 'waiting_approval' }
      return { pendingApproval, state: state === 'waiting_approval' ? 'running' : state }
    })
  }

  /** The person has seen how the last turn ended. The session keeps its place in the list. */
  markReviewed(sessionId: string): void {
    this.#parts.changes.update(sessionId, ({ pendingReview, updatedAt }) =>
      pendingReview ? { pendingReview: false, updatedAt } : undefined,
    )
  }

  setArchived(sessionId: string, archived: boolean): Promise<void> {
    return this.#parts.endings.setArchived(sessionId, archived)
  }

  /** Done every minute. Answers how many sessions the engine has let go. */
  releaseIdleEngines(): Promise<number> {
    return this.#parts.idleEngines.releaseIdleEngines()
  }

  /** The session is gone when this resolves. The report says what is left to be removed. */
  deleteSession(sessionId: string, removeWorktree?: boolean): Promise<SessionDeletionReport> {
    return this.#parts.endings.deleteSession(sessionId, removeWorktree)
  }

  async dispose(): Promise<void> {
    const { idleEngines, titles, modules = [], log } = this.#parts
    idleEngines.dispose()
    titles.dispose()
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
    const { modules = [], deletions, log } = this.#parts
    for (const module of modules) {
      await module.recover?.().catch((error: unknown) => log.error({ err: error }, 'A session module did not recover'))
    }
    await deletions.recoverDeletionJournalsOnStartup()
    endOrphanedTurns(this.#parts, 'interrupted')
    this.#isReady = true
    this.#gate.resolve()
    this.#sweepOrphanTurns()
  }

  /** Removes what a deletion by an older version, or by hand, has left. */
  #sweepOrphanTurns(): void {
    const { store, turnLog, log } = this.#parts
    try {
      store.refreshSessionsFromDisk(true)
      turnLog.sweepOrphans(store.records().map(({ id }) => id))
    } catch (error) {
      log.warn({ err: error }, 'orphan turn log sweep failed')
    }
  }
}

/** Builds the parts of the manager. Each is handed what it needs from this one object. */
function assemble(services: SessionServices) {
  const { sessionSurfaceRegistration, engine, turnLog, resources = [] } = services
  const store = new SessionStore(services)
  sessionSurfaceRegistration
    .initialize(store.records().map(({ id }) => id))
    .catch((error: unknown) => services.log.error({ err: error }, 'Older sessions could not be registered'))
  const changes = new SessionChanges({ ...services, store })
  const turns = new RunningTurns()
  const engines = new SessionEngines(services)
  const access = new SessionAccess({ ...services, store, engines })
  const deletions = new SessionDeletions({
    ...services,
    store,
    access,
    surfaces: sessionSurfaceRegistration,
    engine: {
      stop: (sessionId) => engine.engine.stop(sessionId),
      delete: (sessionId) => engine.engine.delete(sessionId),
    },
    isEngineStarted: (sessionId) => engines.isStarted(sessionId),
    resources: [{ name: 'turns', remove: ({ sessionId }) => turnLog.delete(sessionId) }, ...resources],
  })
  const base = { ...services, store, changes, access, turns, engines, deletions }

  const creation = new SessionCreation(base)
  const settings = new TurnSettings({ ...base, creation })
  const transcripts = new Transcripts(base)
  const titles = new SessionTitles(base)
  const turnRest = new TurnRest(base)
  const events = new EngineEvents({ ...base, turnRest })
  const clientMessages = new ClientMessages(base)
  const delivery = new MessageDelivery({ ...base, clientMessages, transcripts, titles, settings })
  const endings = new SessionEndings({ ...base, events })
  return {
    ...base,
    creation,
    settings,
    transcripts,
    titles,
    events,
    turnRest,
    delivery,
    endings,
    queue: new PromptQueue(base),
    idleEngines: new IdleEngines(base),
  }
}
