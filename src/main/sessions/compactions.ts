/*
 * Shortens conversations in two ways: a summary that the engine writes, which leaves the older
 * messages readable, and the removal of the oldest messages for good. Both run as a change of the
 * session and first make sure that no turn is running and that the session is not archived. Sizes
 * are measured from the latest summary on, since the agent reads nothing before it. Apart from
 * this, the events of the engines are followed to store finished compactions, report failed ones
 * and know which sessions are being summed up, also when a summary was made within a turn.
 */
import { isCompactionSummary } from '@loomdesk/engine-core/sessions'
import {
  type CoreSessionEvent,
  estimateRequestInputTokens,
  type ProviderMessage,
  resolveCompactionBudgets,
  resolveEffectiveWindow,
} from '@loomdesk/engine-shared'
import { localizedError, type ChannelAnswer } from '@loomdesk/ipc'
import { CompactionBoundary, type CompactionFailure } from '@loomdesk/ipc/areas/session'
import { describeUse } from '../providers/index.ts'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { CompactionStore } from './compactionStore.ts'
import { startAnew } from './engineStart.ts'
import type { SessionActivity } from './sessionActivity.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionModule } from './sessionModule.ts'
import { refuseBeyondSpendLimit } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import { transcriptNeedsRepair } from './transcriptSanitize.ts'
import type { SubjectTools } from './subjectTools.ts'
import { type Transcripts, withoutContextMessages } from './transcripts.ts'
import { truncateEngineHistory } from './truncateHistory.ts'
import type { TurnLog } from './turnLog.ts'
import type { WaitingMessages } from './waitingMessages.ts'

interface Needs extends SessionServices {
  store: SessionStore
  compactionStore: CompactionStore
  changes: SessionChanges
  access: SessionAccess
  activity: SessionActivity
  engines: SessionEngines
  subjectTools: SubjectTools
  transcripts: Transcripts
  turnLog: TurnLog
  waiting: WaitingMessages
}

type CompactionResult = ChannelAnswer<'session:compact'>

/** Shortens conversations that people, or another model, want shorter. */
export class Compactions {
  readonly #needs: Needs
  /**
   * Holds a session's run until it settles, whether it succeeds or fails.
   */
  readonly #running = new Map<string, Promise<CompactionResult>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Sums up the conversation. Concurrent calls share one run. */
  compact(sessionId: string): Promise<CompactionResult> {
    // The removal runs only after the promise has settled, so never before the entry is set below.
    // A failed run is removed too, and the next call tries anew.
    const running =
      this.#running.get(sessionId) ?? this.#compact(sessionId).finally(() => this.#running.delete(sessionId))
    this.#running.set(sessionId, running)
    return running
  }

  /** Lets the present model sum up what would be too long for the next one. Where it fails, the next one does it. */
  async compactFor(sessionId: string, model: { providerId: string; modelId: string }): Promise<void> {
    const { activity, engine, log, providers, transcripts } = this.#needs
    const contextWindow = providers.resolveContextWindow(model)
    // During a turn the compaction would be refused anyway, and without a known window there is
    // nothing to measure against.
    if (activity.hasTurn(sessionId) || contextWindow === undefined) return
    try {
      await transcripts.expand(sessionId)
      const messages = await engine.engine.readMessages(sessionId)
      const tokens = measureLive(messages)
      // The trigger is that of the next model. At 50,000 tokens, a conversation may suit the
      // present model and still be summed up for one that triggers at 15,000.
      const triggerTokens = findTrigger(contextWindow)
      if (tokens < triggerTokens) return
      const facts = { sessionId, tokens, triggerTokens, contextWindow }
      log.info(facts, 'compactando con el modelo saliente antes del cambio')
      await this.compact(sessionId)
    } catch (error) {
      // Swallowed on purpose, so that a failed or stopped summary does not keep the caller from
      // changing the model.
      log.warn({ err: error, sessionId }, 'el modelo saliente no pudo compactar; se cambia igualmente')
    }
  }

  /** Removes the oldest messages for good, where a conversation can be shortened in no other way. */
  async pruneHistory(sessionId: string, targetTokens?: number): Promise<ChannelAnswer<'session:pruneHistory'>> {
    const { access, broadcast, engine, turnLog, waiting } = this.#needs
    // Reading, cutting and writing back form one change, so that the list written is based on the
    // one that was read.
    return access.change(sessionId, async () => {
      const messages = await this.#readAtRest(sessionId)
      await waiting.forgetDelivered(sessionId)
      const target = targetTokens ?? this.#chooseTarget(sessionId, messages)
      const remaining = truncateEngineHistory(messages, target)
      const last = remaining.at(-1)
      const messagesRemoved = messages.length - remaining.length
      // Nothing could go and the rest is still above the target. If it is within the target, the
      // answer is simply that nothing was removed.
      if (messagesRemoved === 0 && measureLive(messages) > target) {
        throw localizedError('The last question alone is too long.', 'sessionRefusal.nothingOlder')
      }
      if (last && messagesRemoved > 0) {
        await engine.engine.replaceMessages(sessionId, remaining)
        // The turns count without context messages, so the shift must as well, while the answer
        // below counts all that were removed. Going from four counted messages to two moves a turn
        // that ended at 4 to 2.
        await turnLog.shift(sessionId, countMessages(messages) - countMessages(remaining))
        broadcast({ kind: 'session-message', sessionId, payload: { message: last } })
      }
      return { messagesRemoved, remainingMessages: remaining.length }
    })
  }

  async #compact(sessionId: string): Promise<CompactionResult> {
    const { access, engine, changes, providers, store } = this.#needs
    return access.change(sessionId, async (stopped) => {
      const messages = await this.#readAtRest(sessionId)
      // Comes before the spend limit, so an empty conversation gets this answer even when the
      // limit is reached.
      if (messages.length === 0) return { compacted: false, messagesBefore: 0, messagesAfter: 0 }
      refuseBeyondSpendLimit(store.requireRecord(sessionId))
      try {
        // The stop may have come while the messages were read. Inside the try, it is reported as a
        // cancelled compaction like a later one.
        stopped.throwIfAborted()
        await this.#load(sessionId, stopped, transcriptNeedsRepair(messages))
        const { usage, ...result } = await engine.engine.compact(sessionId, stopped)
        // The summary is paid for like a turn, so it counts towards the spend limit. The usage
        // itself is kept out of the answer.
        await changes.charge(sessionId, describeUse(providers, store.requireRecord(sessionId), usage))
        return result
      } catch (error) {
        // After a stop, whatever failed is reported as the cancellation, with the original error
        // as its cause.
        if (!stopped.aborted) throw error
        const message = 'The compaction was cancelled, because the session was stopped.'
        throw localizedError(message, 'sessionRefusal.compactionCancelled', undefined, error)
      }
    })
  }

  /**
   * Both ways of shortening start here, within their change, so the checks hold for the state that
   * is then read.
   */
  async #readAtRest(sessionId: string): Promise<ProviderMessage[]> {
    const { activity, engine, store, transcripts } = this.#needs
    if (activity.hasTurn(sessionId)) {
      throw localizedError('The agent is working. Shorten its conversation after the turn.', 'sessionRefusal.working')
    }
    if (store.requireRecord(sessionId).archived) {
      throw localizedError('Restore this archived session before you shorten it.', 'sessionRefusal.archived')
    }
    await transcripts.expand(sessionId)
    return engine.engine.readMessages(sessionId)
  }

  /**
   * Chooses how much is left, so that the conversation can go on for a while, also where instructions and tools fill
   * the window.
   */
  #chooseTarget(sessionId: string, messages: readonly ProviderMessage[]): number {
    const { providers, store } = this.#needs
    const { providerId = '', modelId = '', contextWindow: chosen } = store.requireRecord(sessionId)
    const window = providers.resolveContextWindow({ providerId, modelId, contextWindow: chosen })
    // Half of the smaller one: with 40,000 tokens read and a trigger of 24,000 the target is
    // 12,000, with 10,000 read it is 5,000. An unknown window leaves half of what is read.
    return Math.min(measureLive(messages), window === undefined ? Infinity : findTrigger(window)) / 2
  }

  /** Lets the engine take the session up without a message. */
  async #load(sessionId: string, stopped: AbortSignal, needsRepair: boolean): Promise<void> {
    const { activity, engines, waiting } = this.#needs
    // A running engine is kept only if the transcript needs no repair and nothing else calls for a
    // new one. Otherwise it would go on with outdated state.
    if (engines.isUsable(sessionId) && !needsRepair && !activity.needsNewEngine(sessionId)) return
    await waiting.restore(sessionId)
    await startAnew(this.#needs, sessionId, stopped)
  }
}

/** Finds from how many tokens on a conversation is summed up. */
function findTrigger(contextWindow: number): number {
  const effectiveWindow = resolveEffectiveWindow({ contextWindow })
  return resolveCompactionBudgets({ contextWindow, effectiveWindow }).triggerTokens
}

/** About how many tokens the agent still reads: a summary stands for what is before it. */
function measureLive(messages: readonly ProviderMessage[]): number {
  // Without a summary the index is -1, which slice would take as the last message alone; the
  // maximum makes it 0 and measures everything. With a summary at index 5 of 8, three messages
  // count.
  const live = messages.slice(Math.max(0, messages.findLastIndex(isCompactionSummary)))
  return estimateRequestInputTokens({ messages: live })
}

function countMessages(messages: readonly ProviderMessage[]): number {
  return withoutContextMessages(messages).length
}

/** Records the compactions of all sessions, and tells the interfaces. */
export function followCompactions({
  compactionStore,
  broadcast,
  now,
}: Pick<Needs, 'broadcast' | 'compactionStore' | 'now'>): SessionModule & { isBusy(sessionId: string): boolean } {
  /** Sessions whose conversation is being summed up. */
  const compacting = new Set<string>()
  return {
    async onEngineEvent(sessionId, event) {
      // A turn that was stopped says nothing of its compaction.
      if (event.type === 'status' || event.type === 'ended') compacting.delete(sessionId)
      const metadata = readNotice(event)
      // Has to be asked first, because the start shares its prefix with the notices that end a
      // compaction.
      if (metadata?.kind === 'compaction-started') compacting.add(sessionId)
      else if (String(metadata?.kind).startsWith('compaction-')) compacting.delete(sessionId)
      if (metadata?.kind === 'compaction-boundary') {
        // The time is set last and so replaces one that the notice may carry.
        const boundary = CompactionBoundary.parse({ ...metadata, createdAt: now() })
        // Stored before it is announced. For an id that is already known, the stored boundary
        // comes back, so the interfaces hear the time first noted.
        const payload = await compactionStore.append(sessionId, boundary)
        broadcast({ kind: 'compaction-boundary', sessionId, payload })
      } else if (metadata?.kind === 'compaction-failed') {
        const { reason, consecutiveFailures, givingUp } = metadata
        const payload = { reason, consecutiveFailures, givingUp } as CompactionFailure
        broadcast({ kind: 'compaction-failed', sessionId, payload })
      }
    },
    isBusy: (sessionId) => compacting.has(sessionId),
    // A released engine may never report the end, and the session would stay busy.
    onEngineReleased: (sessionId) => void compacting.delete(sessionId),
    removal: { name: 'compactions', remove: (ids) => ids.forEach((id) => compactionStore.delete(id)) },
  }
}

/** What the main agent of the session says of its compaction, or of anything else. */
function readNotice({ type, payload }: CoreSessionEvent): Record<string, unknown> | undefined {
  // Other agents within the session have conversations of their own, and their compactions must
  // not be noted as those of the session.
  if (type !== 'agent_event' || payload.squadAgentId || payload.event.parentAgentId) return undefined
  return payload.event.type === 'notice' ? payload.event.metadata : undefined
}
