import type { CoreSessionEvent, RunFinishReason, SessionUsageEvent, TurnFailure } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { LiveTurn, TurnEnd } from '@loomdesk/ipc/areas/session'
import { beginLiveTurn, followTurn } from '../../shared/liveTurn.ts'

/** A turn that the engine of this process runs. */
export interface RunningTurn {
  readonly startedAt: number
  /** Which served it. A change of model counts from the next turn. */
  readonly providerId?: string
  readonly modelId?: string
  end: TurnEnd
  failure?: TurnFailure
  /** The last report, with the sums of the turn. */
  usage?: SessionUsageEvent
  /** What interfaces show of it. */
  live: LiveTurn
  /** Set while it waits for the person. */
  waitsSince?: number
}

export function measureWait({ live, waitsSince }: RunningTurn, now: number): number {
  return (live.waitedMs ?? 0) + (waitsSince === undefined ? 0 : now - waitsSince)
}

export function toTurnEnd(reason: RunFinishReason): TurnEnd {
  if (reason === 'completed') return 'done'
  return reason === 'aborted' ? 'stopped' : 'failed'
}

/** Follows the turns of all sessions. */
export class RunningTurns {
  readonly #turns = new Map<string, RunningTurn>()
  /** How many turns have begun or ended, by session. */
  readonly #changes = new Map<string, number>()
  readonly #turnWaiters = new Map<string, Set<() => void>>()

  get(sessionId: string): RunningTurn | undefined {
    return this.#turns.get(sessionId)
  }

  /** Differs as soon as a turn has begun or ended. */
  countChanges(sessionId: string): number {
    return this.#changes.get(sessionId) ?? 0
  }

  /** Does nothing while a turn is open. */
  begin(sessionId: string, turn: Omit<RunningTurn, 'end' | 'failure' | 'live' | 'usage' | 'waitsSince'>): void {
    if (this.#turns.has(sessionId)) return
    // The agent says how its run ends, unless it cannot.
    this.#turns.set(sessionId, { ...turn, end: 'failed', live: beginLiveTurn(turn.startedAt) })
    this.#changes.set(sessionId, this.countChanges(sessionId) + 1)
  }

  follow(sessionId: string, event: CoreSessionEvent, now: number): void {
    const turn = this.#turns.get(sessionId)
    if (!turn) return
    turn.live = followTurn(turn.live, event, now)
    if (event.type !== 'agent_event' || event.payload.squadAgentId || event.payload.event.parentAgentId) return
    if (event.payload.event.type === 'usage') turn.usage = event.payload.event
    if (event.payload.event.type === 'error' && !event.payload.event.recoverable) {
      const { name: _, ...failure } = event.payload.event.error
      turn.failure = failure
    }
    if (event.payload.event.type === 'done') turn.end = toTurnEnd(event.payload.event.reason)
  }

  /** The turn, if one is open, waits for the person, or no longer does. */
  setWaiting(sessionId: string, isWaiting: boolean, now: number): void {
    const turn = this.#turns.get(sessionId)
    if (!turn) return
    if (isWaiting) {
      turn.waitsSince ??= now
    } else {
      turn.live = { ...turn.live, waitedMs: measureWait(turn, now) }
      turn.waitsSince = undefined
    }
  }

  /** Answers the turn, if one was open. */
  end(sessionId: string): RunningTurn | undefined {
    const turn = this.#turns.get(sessionId)
    if (!turn) return undefined
    this.#turns.delete(sessionId)
    this.#changes.set(sessionId, this.countChanges(sessionId) + 1)
    for (const resolve of this.#turnWaiters.get(sessionId) ?? []) resolve()
    this.#turnWaiters.delete(sessionId)
    return turn
  }

  /** Resolves at once when no turn runs. A turn that hangs must not keep its caller for ever. */
  async waitForTurnEnd(sessionId: string, timeoutMs = 600_000): Promise<void> {
    if (!this.#turns.has(sessionId)) return
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const waiters = this.#turnWaiters.get(sessionId) ?? new Set()
    this.#turnWaiters.set(sessionId, waiters.add(resolve))
    const timer = setTimeout(() => {
      waiters.delete(resolve)
      const message = `La sesión ${sessionId} sigue trabajando tras ${timeoutMs} ms.`
      reject(localizedError(message, 'sessionRefusal.stillWorking'))
    }, timeoutMs)
    await promise.finally(() => clearTimeout(timer))
  }

  /** Forgets a deleted session. */
  forget(sessionId: string): void {
    this.end(sessionId)
    this.#changes.delete(sessionId)
  }
}
