import { formatError } from '@loomdesk/engine-shared/browser'
import type { ChannelInput, EventEnvelope } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { invoke as invokeChannel } from '../../ipc/index.ts'
import { joinStops, Store } from '../../store/index.ts'
import type { LiveRuns } from './liveRuns.ts'
import { initialSessionsState, type SessionsAction, sessionsReducer } from './sessionsReducer.ts'
import { workspaceStates } from './workspaceStates.ts'

interface AppStoreNeeds {
  invoke: typeof invokeChannel
  onEvent(listener: (event: EventEnvelope) => void): () => void
  onReconnect(listener: () => void): () => void
  liveRuns: LiveRuns
  /** Forgets what the person has written to the session, sent or not. */
  forgetWriting(sessionId: string): void
  /** Whether the person has the window before them. */
  isInView(): boolean
  now(): number
}

/** The session is gone, but something of it could not be cleaned up yet. The main process tries again later. */
export class SessionCleanupError extends Error {
  override readonly name = 'SessionCleanupError'

  constructor(details: readonly string[]) {
    super(`Session cleanup remains pending: ${details.join('; ')}`)
  }
}

/** The page's one list of sessions, and which of them is selected. */
export class AppStore {
  readonly #needs: AppStoreNeeds
  readonly #state = new Store(initialSessionsState)
  readonly getState = this.#state.getState
  readonly subscribe = this.#state.subscribe
  /** Counts the changes that the page made to the list itself. An older answer must not undo them. */
  #versionRefresh = 0
  #lastRequest = 0
  #drawn: string | undefined

  constructor(needs: AppStoreNeeds) {
    this.#needs = needs
  }

  /** Begins to follow the main process. Answers a function that ends it. */
  start(): () => void {
    const { onEvent, onReconnect, liveRuns } = this.#needs
    liveRuns.start()
    const stop = joinStops([
      onEvent((event) => this.#receive(event)),
      onReconnect(() => {
        void this.refresh()
        liveRuns.resync()
      }),
    ])
    void this.refresh()
    return stop
  }

  readonly select = (sessionId: string | null): void => {
    this.#dispatch({ type: 'session/selected', sessionId })
  }

  /** Why it failed is in the state. */
  readonly refresh = async (): Promise<void> => {
    const request = ++this.#lastRequest
    const version = this.#versionRefresh
    try {
      const listed = await this.#needs.invoke('session:list', { includeArchived: true })
      if (request !== this.#lastRequest) return
      if (version !== this.#versionRefresh) {
        await this.refresh()
        return
      }
      const sessions = listed.map(({ workspaceState, ...session }) => {
        if (workspaceState) workspaceStates.set(session.id, workspaceState)
        return session
      })
      this.#dispatch({ type: 'sessions/loaded', sessions })
      for (const session of sessions) this.#needs.liveRuns.of(session.id).reconcile(session)
    } catch (error) {
      if (request !== this.#lastRequest) return
      this.#dispatch({ type: 'sessions/failed', error: formatError(error) })
    }
  }

  readonly create = async (input: ChannelInput<'session:create'>): Promise<SessionSummary> => {
    const session = await this.#needs.invoke('session:create', input)
    this.#versionRefresh += 1
    this.#dispatch({ type: 'session/added', session })
    return session
  }

  /** Fails after the row is gone when something of the session could not be cleaned up. */
  readonly remove = async (sessionId: string, removeWorktree = false): Promise<void> => {
    const { failures } = await this.#needs.invoke('session:delete', { sessionId, removeWorktree })
    this.#close(sessionId)
    if (failures.length === 0) return
    const details = failures.map(({ resource, error }) => `${resource}: ${error}`)
    throw new SessionCleanupError(details)
  }

  /** The page draws a conversation until the answered function is called. */
  readonly watch = (sessionId: string): (() => void) => {
    this.#drawn = sessionId
    this.reviewDrawn()
    return () => {
      if (this.#drawn === sessionId) this.#drawn = undefined
    }
  }

  /** Takes the mark of a finished turn from the session whose conversation the person looks at. */
  readonly reviewDrawn = (): void => {
    const drawn = this.getState().sessions.find(({ id }) => id === this.#drawn)
    if (!drawn?.pendingReview || !this.#needs.isInView()) return
    // A failure only leaves the mark, and the next look tries again.
    this.#needs.invoke('session:markReviewed', { sessionId: drawn.id }).catch(() => {})
  }

  #dispatch(action: SessionsAction): void {
    const before = this.getState()
    this.#state.set(sessionsReducer(before, action))
    if (this.getState() !== before) this.reviewDrawn()
  }

  #receive(event: EventEnvelope): void {
    if (event.kind === 'workspace-state') workspaceStates.set(event.sessionId, event.payload.workspaceState)
    if (event.kind !== 'session-state' || !event.sessionId) return
    const { sessionId, payload } = event
    if (payload.state === 'closed') {
      this.#close(sessionId)
    } else if (this.getState().sessions.some(({ id }) => id === sessionId)) {
      const { previous: _, ...patch } = payload
      this.#dispatch({ type: 'session/statePatched', sessionId, patch, now: this.#needs.now() })
    } else if (this.getState().loaded) {
      // The session was created by another window or process.
      void this.refresh()
    }
  }

  #close(sessionId: string): void {
    this.#versionRefresh += 1
    this.#dispatch({ type: 'session/removed', sessionId, nextSessionId: this.#findNext(sessionId) })
    this.#needs.forgetWriting(sessionId)
  }

  /** The session that is shown when this one is gone. Only a flowboard's has one, in its project: else the list decides. */
  #findNext(sessionId: string): string | undefined {
    const { sessions } = this.getState()
    const removed = sessions.find(({ id }) => id === sessionId)
    if (removed?.role !== 'flowboard') return undefined
    return sessions
      .filter(({ projectId, role, archived }) => projectId === removed.projectId && role !== 'flowboard' && !archived)
      .toSorted((a, b) => b.updatedAt - a.updatedAt)[0]?.id
  }
}
