/*
 * Writes a stamp for a turn that is over, charges its use to the session and then starts whatever
 * comes next. A turn that ended normally enters through `begin`, which stamps, charges, hands over
 * to the queued messages and finally asks the modules. A turn whose process died enters through
 * `recordCut`, which rebuilds the stamp from the messages behind the last one logged and starts
 * nothing. Most steps run through `#attempt`, which logs an error and answers undefined, so that
 * one failed step does not keep the next from running. The map of pending stamps lets others wait
 * until a stamp is written.
 */
import type { ProviderMessage, ProviderMetrics } from '@loomdesk/engine-shared'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import { describeUse } from '../providers/index.ts'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { MessageDelivery } from './messageDelivery.ts'
import { measureWait, type RunningTurn } from './runningTurns.ts'
import type { SessionActivity } from './sessionActivity.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import { withoutContextMessages } from './transcripts.ts'
import type { TurnLog } from './turnLog.ts'
import { inTurnOrder } from './turnParticipants.ts'

interface Needs extends Pick<SessionServices, 'broadcast' | 'engine' | 'log' | 'modules' | 'now' | 'providers'> {
  store: SessionStore
  access: SessionAccess
  changes: SessionChanges
  turnLog: TurnLog
  activity: SessionActivity
  delivery: MessageDelivery
  quitting: AbortSignal
}

/** Records what a finished turn took, and lets the session go on. */
export class TurnRest {
  readonly #needs: Needs
  /** The stamps that are being written, by session. */
  readonly #stamping = new Map<string, Promise<unknown>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Call it in the moment in which the turn ends, because the stamp names the length of the transcript. It never fails. */
  async begin(sessionId: string, turn: RunningTurn): Promise<void> {
    const { engine, broadcast, turnLog } = this.#needs
    const endedAt = this.#needs.now()
    // The read is started before anything is awaited and its result is only collected further
    // down. Awaiting something else first could let messages of the next turn into the count.
    const transcript = engine.engine.readMessages(sessionId)
    const { totalInputTokens, totalOutputTokens, totalCacheReadTokens, totalCacheWriteTokens, totalCost } =
      turn.usage ?? {}
    const use = describeUse(this.#needs.providers, turn, {
      inputTokens: totalInputTokens,
      outputTokens: totalOutputTokens,
      cacheReadTokens: totalCacheReadTokens,
      cacheWriteTokens: totalCacheWriteTokens,
      totalCost,
    })
    const failure = 'Failed to log the finished turn'
    // Two attempts are nested on purpose. If the transcript cannot be read, there is no stamp at
    // all and the modules are not asked later. If only the append or the broadcast fails, the
    // stamp is still returned and the modules get it.
    const stamping = this.#attempt(sessionId, failure, async () => {
      const stamp = describeTurn(turn, {
        ...use,
        endedAt,
        messageCount: withoutContextMessages(await transcript).length,
      })
      // Whatever comes of the log, the session goes on.
      await this.#attempt(sessionId, failure, async () => {
        await turnLog.append(sessionId, stamp)
        broadcast({ kind: 'session-turn', sessionId, payload: stamp })
      })
      return stamp
    })
    // Set before the first await of this method, so that whoever calls `whenStamped` after the
    // turn's end finds it. The promise does not reject, because `#attempt` has caught the error.
    this.#stamping.set(sessionId, stamping)
    const stamp = await stamping
    // A later turn may have put its own promise here meanwhile. Deleting that one would let
    // `whenStamped` resolve before its stamp is written.
    if (this.#stamping.get(sessionId) === stamping) this.#stamping.delete(sessionId)
    await this.#charge(sessionId, use)
    // While the application quits, the turn is still recorded and charged, but no further one is
    // started.
    if (this.#needs.quitting.aborted) return
    await this.#attempt(sessionId, 'A session could not go on after a turn', () => this.#goOn(sessionId, turn, stamp))
  }

  /**
   * Records a turn whose process has died. All that is known of it is what the conversation holds behind the last
   * stamp. The agent may have said its last word before.
   */
  async recordCut(sessionId: string): Promise<void> {
    const { access, modules, store } = this.#needs
    // The modules are told at once, without waiting for the log, and a module that fails does not
    // hold up the others.
    const told = modules.map((module) =>
      this.#attempt(sessionId, 'A session module failed after a turn', () => module.onTurnCut?.(sessionId)),
    )
    const isLogged = await this.#attempt(sessionId, 'Failed to log a turn that was cut', () =>
      // Another process may be at it as well, and no message may come in meanwhile.
      access.change(sessionId, () => this.#logCut(sessionId)),
    )
    // Undefined means that logging failed. The mark `hasUnrecordedTurn` then stays on the session.
    if (!isLogged) return
    void Promise.all(told).then(() =>
      this.#attempt(sessionId, 'A turn that was cut is looked at again after the next start', () => {
        // The mark goes only after every module has answered or failed. The session may have been
        // deleted by then, hence the look into the store.
        if (store.get(sessionId)) store.update(sessionId, () => ({ hasUnrecordedTurn: undefined }))
      }),
    )
  }

  async #logCut(sessionId: string): Promise<true> {
    const { broadcast, changes, engine, providers, store, turnLog } = this.#needs
    const messages = withoutContextMessages(await engine.engine.readMessages(sessionId))
    // The last stamp's count is where the unrecorded part begins: with a stamp at 4 and 6
    // messages, the last two are taken, and without any stamp all 6. This holds only because both
    // counts leave out context messages.
    const cut = messages.slice(turnLog.read(sessionId).at(-1)?.messageCount ?? 0)
    // Nothing behind the last stamp counts as logged too. A second pass after a successful append
    // therefore neither stamps nor charges the turn again.
    if (cut.length === 0) return true
    const { updatedAt } = store.requireRecord(sessionId)
    const startedAt = cut[0]?.ts ?? updatedAt
    // Messages may lack a time. If the first has 1000 and the last has none, the end is 1000 as
    // well and the duration 0, never negative.
    const endedAt = Math.max(startedAt, cut.at(-1)?.ts ?? startedAt)
    const sum = (field: keyof ProviderMetrics) => cut.reduce((total, { metrics }) => total + (metrics?.[field] ?? 0), 0)
    const use = describeUse(providers, store.requireRecord(sessionId), {
      inputTokens: sum('inputTokens'),
      outputTokens: sum('outputTokens'),
      cacheReadTokens: sum('cacheReadTokens'),
      cacheWriteTokens: sum('cacheWriteTokens'),
      totalCost: sum('cost') || undefined,
    })
    const isDone = isWholeAnswer(cut.at(-1))
    const stamp: TurnStamp = {
      ...use,
      end: isDone ? 'done' : 'closed',
      startedAt,
      endedAt,
      durationMs: endedAt - startedAt,
      messageCount: messages.length,
    }
    // Stored first and announced second, so that nobody hears of a stamp that could not be
    // written.
    await turnLog.append(sessionId, stamp)
    broadcast({ kind: 'session-turn', sessionId, payload: stamp })
    if (isDone) changes.update(sessionId, ({ updatedAt }) => ({ state: 'idle', updatedAt }))
    // A failed charge is only logged and does not undo the result: the stamp already stands, so a
    // repeat would find nothing left to charge.
    await this.#charge(sessionId, use)
    return true
  }

  /** Resolves when the stamp of the last turn is written, or cannot be. */
  async whenStamped(sessionId: string): Promise<void> {
    // Resolves at once when no stamp is pending. Only the latest turn of a session is tracked.
    await this.#stamping.get(sessionId)
  }

  async #charge(sessionId: string, use: TokenUse): Promise<void> {
    await this.#attempt(sessionId, 'Failed to add up what a session has cost', () =>
      this.#needs.changes.charge(sessionId, use, 1),
    )
  }

  async #goOn(sessionId: string, { end }: RunningTurn, stamp: TurnStamp | undefined): Promise<void> {
    const { activity, delivery, modules } = this.#needs
    // After a failed turn, queued messages wait for the person.
    if (end !== 'failed') await delivery.goOnAnew(sessionId)
    // Modules are given the stamp, so without one they are passed over. The queued messages have
    // had their chance by then.
    if (!stamp) return
    for (const module of inTurnOrder(modules)) {
      // The next turn may have begun already.
      if (activity.hasTurn(sessionId)) return
      const failure = 'A session module failed after a turn'
      const next = await this.#attempt(sessionId, failure, () => module.onTurnAtRest?.(sessionId, stamp))
      // After a stopped turn every module may still hear of it, but a prompt it returns is not
      // started. Otherwise the first module with a prompt gets the turn and the rest are not
      // asked.
      if (!next || end === 'stopped') continue
      try {
        await delivery.startTurn(sessionId, next)
      } catch (error) {
        await this.#attempt(sessionId, failure, () => module.onTurnRefused?.(sessionId, error))
        // Thrown on so that the loop ends here: no other module is asked after a refusal, and
        // `begin` logs the error.
        throw error
      }
      return
    }
  }

  async #attempt<T>(sessionId: string, failure: string, work: () => T | Promise<T>): Promise<T | undefined> {
    try {
      // The await is needed here, since a promise returned without it would reject outside this
      // try block.
      return await work()
    } catch (error) {
      this.#needs.log.error({ err: error, sessionId }, failure)
      return undefined
    }
  }
}

function isWholeAnswer(message: ProviderMessage | undefined): boolean {
  if (message?.role !== 'assistant' || message.metadata?.interrupted || message.metadata?.cutOff) return false
  // An assistant message that still asks for a tool expected a result, so the turn was cut in the
  // middle of its work.
  return typeof message.content === 'string' || !message.content.some(({ type }) => type === 'tool_use')
}

function describeTurn(
  turn: RunningTurn,
  { endedAt, ...rest }: TokenUse & Pick<TurnStamp, 'endedAt' | 'messageCount'>,
): TurnStamp {
  const { end, failure, startedAt } = turn
  // If the clock was set back, say from 5000 to 4000, the duration is 0 and not -1000. A wait of 0
  // is left out of the stamp.
  return {
    end,
    failure: end === 'failed' ? failure : undefined,
    startedAt,
    endedAt,
    durationMs: Math.max(0, endedAt - startedAt),
    waitedMs: measureWait(turn, endedAt) || undefined,
    ...rest,
  }
}
