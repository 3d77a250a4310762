import type { SessionMode } from '@loomdesk/ipc'
import type { SessionRole, SessionState } from '@loomdesk/ipc/areas/session'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import type { RunningTurns } from './runningTurns.ts'
import { isActive, type SessionRecord, toSummary } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionFields, SessionStore } from './sessionStore.ts'

interface Needs extends Pick<SessionServices, 'approvals' | 'broadcast' | 'modules' | 'now'> {
  store: SessionStore
  turns: RunningTurns
  quitting: AbortSignal
}

/** Adds and changes sessions, and tells all interfaces. A change counts as use of the session unless it sets the time itself. */
export class SessionChanges {
  readonly #needs: Needs
  /** The states of sessions before they waited for a person. */
  readonly #statesBefore = new Map<string, SessionState>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  add(record: SessionRecord): void {
    this.#needs.store.add(record)
    this.#announce(record, record.state)
  }

  /** Stores what a person has decided. Fails when that conflicts with a newer decision in another process. */
  set(sessionId: string, fields: SessionFields): void {
    const { store, now } = this.#needs
    const { state } = store.requireRecord(sessionId)
    this.#announce(store.set(sessionId, { updatedAt: now(), ...fields }), state)
  }

  /** Stores what follows from the newest record, and never conflicts. Nothing changes when `change` answers nothing. */
  update(sessionId: string, change: (newest: SessionRecord) => SessionFields | undefined): void {
    const { store, now, quitting } = this.#needs
    let previous: SessionState | undefined
    const record = store.update(sessionId, (newest) => {
      const fields = change(newest)
      if (!fields) return {}
      previous = newest.state
      // What ends with the application was not used then: the list keeps its order.
      return { updatedAt: quitting.aborted ? newest.updatedAt : now(), ...fields }
    })
    if (previous) this.#announce(record, previous)
  }

  /** Adds to what the session has cost: for a turn, or for what models have done beside the turns. */
  async charge(sessionId: string, use: TokenUse, turns: 0 | 1 = 0): Promise<void> {
    const { costUsd } = use
    if (costUsd) this.update(sessionId, ({ spentUsd }) => ({ spentUsd: spentUsd + costUsd }))
    for (const module of this.#needs.modules) await module.onUse?.(sessionId, use, turns)
  }

  rename(sessionId: string, title: string): void {
    this.set(sessionId, { title, titleIsDefault: false })
  }

  setRole(sessionId: string, role: SessionRole): void {
    const { role: previous } = this.#needs.store.requireRecord(sessionId)
    if (role === previous) return
    if ([role, previous].includes('flowboard')) {
      throw new Error('A Flowboard session cannot change role or be created by changing role.')
    }
    if (role === 'project_home') throw new Error('Projects do not have a dedicated conversation.')
    this.set(sessionId, { role })
  }

  /** Counts for the next tool call of a running turn, and for what waits for the person. */
  setMode(sessionId: string, mode: SessionMode): void {
    const { mode: previous } = this.#needs.store.requireRecord(sessionId)
    this.set(sessionId, { mode })
    if (previous !== mode && [previous, mode].includes('plan')) {
      const planPreviousMode = mode === 'plan' ? previous : undefined
      this.#needs.store.setSessionMetadata(sessionId, { planPreviousMode })
    }
    this.#needs.approvals.followMode(sessionId)
    if (previous !== mode) for (const module of this.#needs.modules) module.onModeChanged?.(sessionId, previous)
  }

  /** Notes whether the session waits for an approval. */
  setPendingApproval(sessionId: string, pendingApproval: boolean): void {
    // Nothing is left to restore for a deleted session.
    if (!pendingApproval && !this.#needs.store.get(sessionId)) {
      this.#statesBefore.delete(sessionId)
      return
    }
    this.update(sessionId, ({ state }) => {
      if (pendingApproval) {
        // Between the turns, an agent in the background asks, or what the person has begun themselves.
        if (!isActive(state)) return { pendingApproval }
        if (state !== 'waiting_approval') this.#statesBefore.set(sessionId, state)
        return { pendingApproval, state: 'waiting_approval' }
      }
      const before = this.#statesBefore.get(sessionId) ?? 'running'
      this.#statesBefore.delete(sessionId)
      return { pendingApproval, state: state === 'waiting_approval' ? before : state }
    })
    this.#needs.turns.setWaiting(sessionId, pendingApproval, this.#needs.now())
  }

  /** The person has seen how the last turn ended. The session keeps its place in the list. */
  markReviewed(sessionId: string): void {
    this.update(sessionId, ({ pendingReview, updatedAt }) =>
      pendingReview ? { pendingReview: false, updatedAt } : undefined,
    )
  }

  /** `previous` tells a finished turn from a change of other fields. */
  #announce(record: SessionRecord, previous: SessionState): void {
    const { id: sessionId, ...summary } = toSummary(record)
    this.#needs.broadcast({ kind: 'session-state', sessionId, payload: { previous, ...summary } })
  }
}
