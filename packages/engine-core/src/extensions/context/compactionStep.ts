import type { SessionPreparedTurn, SessionPrepareTurn, SessionPrepareTurnInput } from '@loomdesk/engine-agents'
import {
  type ContextBudgets,
  estimateRequestInputTokens,
  formatError,
  leveledLog,
  type ProviderConfig,
  type ProviderMessage,
} from '@loomdesk/engine-shared'
import {
  attachContinuity,
  type SessionContinuityOrchestrator,
  type SessionContinuityStore,
} from '../continuity/index.ts'
import { type CompactionStore, resolveBoundaryIds } from './compactionStore.ts'
import {
  type CompactionTrigger,
  estimateContextTokens,
  resolveBudgets,
  resolveContextTokens,
  resolveTriggerTokens,
  summarizeToolResults,
} from './contextMeasure.ts'
import { divideConversation } from './divideConversation.ts'
import { foldMessages, type FoldingOptions } from './foldMessages.ts'
import type { SummarizerConfig } from './summaryGeneration.ts'

/** Keeps a session's conversation within its model's window. */
export interface CompactionSettings extends CompactionTrigger {
  enabled: boolean
  /** Sums up in place of the agent's own model. */
  summarizer?: SummarizerConfig
  /** Has an account of the session, which goes before the summary. */
  continuity?: Pick<SessionContinuityOrchestrator, 'loadFresh'>
  /** Without `continuity`, the host has this model write the accounts. */
  continuityModel?: ProviderConfig
  /** Where the records of summaries and accounts are kept, for a program that stores its sessions by itself. */
  stores?: { boundary?: CompactionStore; continuity?: SessionContinuityStore }
}

interface CompactionStepOptions extends Omit<FoldingOptions, 'summarizer'> {
  sessionId: string
  compaction?: CompactionSettings
  compactionStore?: CompactionStore
  /** Stores all that the agent holds. What could not be stored does not leave its context. */
  saveTranscript: () => Promise<void>
}

/** So many failures in a row, and compaction rests until the next message. */
const MAX_FAILURES = 3

/** What the agent is asked for stays readable in the smallest window. */
const MIN_REQUEST_TOKENS = 1_000

/** Of a model about which nobody knows anything. */
const UNKNOWN_WINDOW = 128_000

const MODES = { asked: 'manual', refused: 'overflow' } as const

/** The preparation of a session's model requests, or nothing where every request goes out as it is. */
export function createContextCompactionPrepareTurn(options: CompactionStepOptions): SessionPrepareTurn | undefined {
  if (!options.compaction?.enabled) return undefined
  const step = new CompactionStep(options, options.compaction)
  return (turn) => step.prepareTurn(turn)
}

/** Sums up the older part of a conversation when the next request would fill its model's window. */
class CompactionStep {
  readonly #options: CompactionStepOptions
  readonly #settings: CompactionSettings
  /** By model, the size of a conversation that it has refused. Only for models whose window is unknown. */
  readonly #refusedSizes = new Map<string, number>()
  #failures = 0
  /** The turn in which compaction has given up, by its first message. */
  #restsIn: string | undefined

  constructor(options: CompactionStepOptions, settings: CompactionSettings) {
    this.#options = options
    this.#settings = settings
  }

  async prepareTurn(turn: SessionPrepareTurnInput): Promise<SessionPreparedTurn | undefined> {
    const { forceCompaction, model, openingMessageId } = turn
    const tokens = resolveContextTokens(turn, model.info?.contextWindow)
    const budgets = this.#resolveBudgets(turn, tokens)
    if (forceCompaction && budgets) return this.#compact(turn, budgets, tokens)
    if (!budgets || (this.#restsIn !== undefined && this.#restsIn === openingMessageId)) return undefined

    const trigger = resolveTriggerTokens(budgets, this.#settings)
    if (tokens <= trigger) return undefined
    // The model reads at most what the conversation holds. To find out exactly takes much longer.
    const exact = resolveContextTokens({ ...turn, messages: await turn.readApiMessages() }, budgets.contextWindow)
    return exact > trigger ? this.#compact(turn, budgets, exact) : undefined
  }

  #resolveBudgets({ forceCompaction, model }: SessionPrepareTurnInput, tokens: number): ContextBudgets | undefined {
    const { id, provider, info = { id } } = model
    const key = `${provider}/${id}`
    const isRefused = forceCompaction === 'refused'
    if (isRefused && !info.contextWindow) this.#refusedSizes.set(key, tokens)
    const assumed = forceCompaction && UNKNOWN_WINDOW
    const contextWindow = info.contextWindow ?? this.#refusedSizes.get(key) ?? assumed
    // Whatever is said of the model, this was too much for it.
    const isSmaller = isRefused && contextWindow !== undefined && tokens < contextWindow
    return resolveBudgets({ ...info, contextWindow: isSmaller ? tokens : contextWindow })
  }

  async #compact(
    turn: SessionPrepareTurnInput,
    budgets: ContextBudgets,
    tokensBefore: number,
  ): Promise<SessionPreparedTurn | undefined> {
    const { forceCompaction, messages, openingMessageId, abortSignal, emitStatusNotice } = turn
    // Of a short conversation that a person wants summed up, most has to go as well.
    const historyTokens = Math.min(budgets.historyTargetTokens, estimateRequestInputTokens({ messages }) / 4)
    const overhead = estimateContextTokens({ ...turn, messages: [] })
    const room = resolveTriggerTokens(budgets, this.#settings) - overhead
    const wordTokens = room - budgets.targetTokens
    const divided = divideConversation(messages, {
      openingMessageId,
      requestTokens: Math.max(MIN_REQUEST_TOKENS, wordTokens / 2),
      historyTokens,
      newestTokens: forceCompaction ? historyTokens : wordTokens,
    })
    // What stays would fill the window by itself, so that each further request would be summed up anew.
    const isUseless = !forceCompaction && divided && estimateRequestInputTokens({ messages: divided.kept }) >= room
    if (!divided || isUseless) return undefined

    const startedAt = performance.now()
    emitStatusNotice('compaction-started', { kind: 'compaction-started' })
    try {
      const { summarizer, continuity } = this.#settings
      const folded = await foldMessages(turn, divided, { ...this.#options, summarizer, budgets, tokensBefore })
      const account = await continuity?.loadFresh(messages, abortSignal)
      const compacted = account ? attachContinuity(folded, account, budgets.fileReinjectionTokens) : folded
      const tokensAfter = estimateContextTokens({ ...turn, messages: compacted })
      await this.#options.saveTranscript()
      // The same where a compaction is made again, because a crash has come between it and its place in the transcript.
      const id = `through-${divided.folded.at(-1)?.id}`
      await this.#commit(id, messages, folded, { tokensBefore, tokensAfter })
      this.#failures = 0
      this.#restsIn = undefined
      emitStatusNotice('compaction-completed', {
        kind: 'compaction-boundary',
        id,
        strategy: 'summary',
        mode: forceCompaction ? MODES[forceCompaction] : 'auto',
        messagesBefore: messages.length,
        messagesAfter: compacted.length,
        messagesRemoved: messages.length - compacted.length,
        tokensBefore,
        tokensAfter,
        tokensSaved: tokensBefore - tokensAfter,
        durationMs: Math.round(performance.now() - startedAt),
      })
      return { messages: compacted }
    } catch (error) {
      if (abortSignal.aborted) {
        emitStatusNotice('compaction-cancelled', { kind: 'compaction-cancelled' })
        throw error
      }
      this.#takeFailure(turn, formatError(error))
      return undefined
    }
  }

  #takeFailure({ openingMessageId, emitStatusNotice }: SessionPrepareTurnInput, reason: string): void {
    this.#failures += 1
    const consecutiveFailures = this.#failures
    const givingUp = consecutiveFailures >= MAX_FAILURES
    if (givingUp) this.#restsIn = openingMessageId
    emitStatusNotice('compaction-failed', { kind: 'compaction-failed', reason, consecutiveFailures, givingUp })
  }

  /** The record only tells of the compaction, which is done without it as well. */
  async #commit(
    idempotencyKey: string,
    messages: readonly ProviderMessage[],
    compacted: readonly ProviderMessage[],
    sizes: { tokensBefore: number; tokensAfter: number },
  ): Promise<void> {
    const { sessionId, logger } = this.#options
    const store = this.#settings.stores?.boundary ?? this.#options.compactionStore
    const facts = { sessionId, ...sizes, ...summarizeToolResults(messages) }
    leveledLog(logger, 'debug', 'Compacted a conversation', facts)
    const boundary = resolveBoundaryIds(messages, compacted)
    try {
      await store?.commit({ sessionId, idempotencyKey, ...boundary, ...sizes })
    } catch (error) {
      leveledLog(logger, 'warn', 'A compaction could not be recorded', { sessionId, error: formatError(error) })
    }
  }
}
