import { AsyncLocalStorage } from 'node:async_hooks'
import { type CoreSessionEvent, isRecord, type SessionStatus, type SessionStreamEvent } from '@loomdesk/engine-shared'
import type { SessionRecovery, SessionState, TurnEnd } from '@loomdesk/ipc/areas/session'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionRecord } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionFields, SessionStore } from './sessionStore.ts'
import type { TurnRest } from './turnRest.ts'
import type { WaitingMessages } from './waitingMessages.ts'

interface Needs extends Pick<SessionServices, 'approvals' | 'broadcast' | 'log' | 'modules' | 'now'> {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  engines: SessionEngines
  turns: RunningTurns
  turnRest: TurnRest
  waiting: WaitingMessages
  quitting: AbortSignal
}

/** Turns what the engine reports into the states of the sessions, and into events for the interfaces. */
export class EngineEvents {
  readonly #needs: Needs
  /** What follows from an event is no part of the work in which the engine has reported it. */
  readonly #runApart = AsyncLocalStorage.snapshot()
  /** The work that earlier events have begun and that has not ended. */
  readonly #following = new Set<Promise<void>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Returns when the session's state has followed the event. The rest goes on behind it, and nothing is thrown. */
  receive(event: CoreSessionEvent): void {
    const { access, log, store, waiting } = this.#needs
    const { sessionId } = event.payload
    // Whoever hears of a message that waits can rely on it, also when a deletion that waits for others never begins.
    if (event.type === 'pending_prompts' && store.rawRecord(sessionId)) waiting.follow(sessionId)
    if (access.isBeingRemoved(sessionId)) return
    const following = this.#runApart(() => access.read(sessionId, () => this.#follow(sessionId, event)))
      .catch((error: unknown) => log.error({ err: error, sessionId }, 'engine event processing failed'))
      .finally(() => this.#following.delete(following))
    this.#following.add(following)
  }

  /** Resolves when all that has been reported until now is recorded. */
  async settle(): Promise<void> {
    await Promise.all(this.#following)
  }

  async #follow(sessionId: string, event: CoreSessionEvent): Promise<void> {
    const { store, engines, turns, turnRest, modules, now, quitting, waiting } = this.#needs
    if (event.type === 'ended') {
      if (!engines.isStopping(sessionId)) engines.markEnded(sessionId)
      // Another process may have deleted the session meanwhile.
      store.refreshSessionsFromDisk()
    }
    const record = store.rawRecord(sessionId)
    if (!record) return
    this.#forward(sessionId, event)

    const isRunning = event.type === 'status' && STATES[event.payload.status] === 'running'
    if (isRunning) turns.begin(sessionId, { startedAt: now(), providerId: record.providerId, modelId: record.modelId })
    else turns.follow(sessionId, event, now())
    const endedTurn = event.type === 'status' && !isRunning ? turns.end(sessionId) : undefined
    if (endedTurn && isCancelled(event)) {
      // Only hooks may have run on behind the agent's last word.
      if (!quitting.aborted) endedTurn.end = 'stopped'
      else if (endedTurn.end !== 'done') endedTurn.end = 'closed'
    }
    const rest = endedTurn && turnRest.begin(sessionId, endedTurn)
    if (endedTurn) waiting.followTurnEnd(sessionId)

    // An engine that lets a session go tells how it stands, although nothing has happened in it.
    const isNews = event.type !== 'status' || isRunning || endedTurn
    // While the engine is being stopped, its events do not change the session's state.
    if (isNews && !engines.isStopping(sessionId)) this.#followState(sessionId, event, endedTurn?.end)
    for (const module of modules) await module.onEngineEvent?.(sessionId, event)
    await rest
  }

  #forward(sessionId: string, event: CoreSessionEvent): void {
    const { broadcast } = this.#needs
    broadcast({ kind: 'session-event', sessionId, payload: event })
    if (event.type === 'agent_event' && event.payload.event.type === 'provider_tool') {
      const { toolName, input } = event.payload.event
      const detail = findTellingArgument(input)
      const payload = { sessionId, toolName, ...(detail !== undefined && { detail }) }
      broadcast({ kind: 'provider-tool', sessionId, payload })
    }
  }

  #followState(sessionId: string, event: CoreSessionEvent, end: TurnEnd | undefined): void {
    const isCut = end === 'closed'
    const state = isCut ? 'interrupted' : deriveState(event)
    if (!state) return
    const hasEndedByItself = state !== 'running' && (!isCancelled(event) || end === 'done')
    // An agent in the background may wait for the person, whatever the turn does.
    const pendingApproval = this.#needs.approvals.requests.list(sessionId).length > 0
    this.#needs.changes.update(sessionId, (newest) => {
      if (newest.state === state && newest.pendingApproval === pendingApproval) return undefined
      const fields: SessionFields = { state, pendingApproval, ...(isCut && { pendingReview: true }) }
      if (!hasEndedByItself) return fields
      return {
        ...fields,
        pendingReview: true,
        recovery: followRecovery(newest, state, this.#needs.now(), describeFailure(event)),
      }
    })
  }
}

/** What an event makes of its session's state, if anything. Delegated agents never change it. */
export function deriveState(event: CoreSessionEvent): SessionState | undefined {
  if (event.type === 'status') return STATES[event.payload.status]
  if (event.type !== 'agent_event' || event.payload.squadAgentId) return undefined
  return isFatal(event.payload.event) ? 'error' : undefined
}

const STATES: Readonly<Record<SessionStatus, SessionState>> = {
  pending: 'running',
  running: 'running',
  idle: 'idle',
  completed: 'completed',
  failed: 'error',
  cancelled: 'idle',
}

function isCancelled(event: CoreSessionEvent): boolean {
  return event.type === 'status' && event.payload.status === 'cancelled'
}

function isFatal(event: SessionStreamEvent): boolean {
  return event.type === 'error' && !event.recoverable && !event.parentAgentId
}

/** A turn that failed can be taken up again, until a later one has gone well. */
function followRecovery(
  { recovery, providerId, modelId }: SessionRecord,
  state: SessionState,
  now: number,
  message: string | undefined,
): SessionRecovery | undefined {
  if (state !== 'error') return recovery && { ...recovery, status: 'completed' }
  return {
    status: 'paused',
    attemptId: crypto.randomUUID(),
    reason: 'error',
    message,
    providerId,
    modelId,
    pausedAt: now,
  }
}

function describeFailure({ type, payload }: CoreSessionEvent): string | undefined {
  return type === 'agent_event' && payload.event.type === 'error' ? payload.event.error.message : undefined
}

const TELLING_ARGUMENTS = ['url', 'command', 'file_path', 'path', 'query', 'pattern']

function findTellingArgument(input: unknown): string | undefined {
  const values = isRecord(input) ? TELLING_ARGUMENTS.map((name) => input[name]) : []
  return values.find((value) => typeof value === 'string')
}
