import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import { costApplies } from '../providers/index.ts'
import type { RunningTurn } from './runningTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionServices } from './sessionServices.ts'
import type { TurnLog } from './turnLog.ts'

interface Needs extends Pick<SessionServices, 'broadcast' | 'engine' | 'log' | 'modules' | 'now' | 'providers'> {
  changes: SessionChanges
  turnLog: TurnLog
}

/** Records what a finished turn took. */
export class TurnRest {
  readonly #needs: Needs
  /** The stamps that are being written, by session. */
  readonly #stamping = new Map<string, Promise<void>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Call it in the moment in which the turn ends, because the stamp names the length of the transcript. It never fails. */
  async begin(sessionId: string, turn: RunningTurn): Promise<void> {
    const { engine, broadcast, modules = [], turnLog } = this.#needs
    const endedAt = this.#needs.now()
    const transcript = engine.engine.readMessages(sessionId)
    const provider = this.#needs.providers.getEngineProviderId(turn.providerId ?? '') ?? 'unknown'
    const stamping = this.#attempt(sessionId, 'Failed to log the finished turn', async () => {
      const stamp = describeTurn(turn, { provider, endedAt, messageCount: (await transcript).length })
      await turnLog.append(sessionId, stamp)
      broadcast({ kind: 'session-turn', sessionId, payload: stamp })
    })
    this.#stamping.set(sessionId, stamping)
    await stamping
    if (this.#stamping.get(sessionId) === stamping) this.#stamping.delete(sessionId)
    await this.#attempt(sessionId, 'Failed to add up what a session has cost', () => {
      const costUsd = turn.usage?.totalCost
      if (!costUsd || !costApplies(provider)) return
      this.#needs.changes.update(sessionId, ({ spentUsd }) => ({ spentUsd: spentUsd + costUsd }))
    })
    for (const module of modules) {
      await this.#attempt(sessionId, 'A session could not go on after a turn', () => module.onTurnAtRest?.(sessionId))
    }
  }

  /** Resolves when the stamp of the last turn is written, or cannot be. */
  async whenStamped(sessionId: string): Promise<void> {
    await this.#stamping.get(sessionId)
  }

  async #attempt(sessionId: string, failure: string, work: () => void | Promise<void>): Promise<void> {
    try {
      await work()
    } catch (error) {
      this.#needs.log.error({ err: error, sessionId }, failure)
    }
  }
}

function describeTurn(
  { startedAt, usage, providerId: account, modelId: model = 'unknown' }: RunningTurn,
  { provider, endedAt, messageCount }: Pick<TurnStamp, 'provider' | 'endedAt' | 'messageCount'>,
): TurnStamp {
  return {
    startedAt,
    endedAt,
    durationMs: Math.max(0, endedAt - startedAt),
    tokensIn: usage?.totalInputTokens ?? 0,
    tokensOut: usage?.totalOutputTokens ?? 0,
    cacheReadTokens: usage?.totalCacheReadTokens,
    cacheWriteTokens: usage?.totalCacheWriteTokens,
    costUsd: usage?.totalCost,
    provider,
    model,
    account,
    messageCount,
  }
}
