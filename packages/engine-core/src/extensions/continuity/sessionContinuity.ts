import type { AfterRunContext, ExtensionSetupContext, SessionExtension } from '@loomdesk/engine-agents'
import {
  agentMessagesToMessagesWithMetadata,
  type AgentMessage,
  type EngineLogger,
  estimateTokens,
  formatError,
  leveledLog,
  type ProviderMessage,
  raceWithAbort,
  readPromptTokens,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'
import { isCompactionSummary, isContextMessage, isRequestToAgent } from '../../sessions/index.ts'
import { renderConversation } from '../context/summaryRequest.ts'
import { attachContinuity } from './continuityMessage.ts'
import type { ContinuityQuestion } from './continuityModel.ts'
import { buildContinuityPrompt, parseContinuityAnswer } from './continuityAnswer.ts'
import { applyContinuityBudgets } from './continuityBudgets.ts'
import type { ContinuityRecord } from './continuityRecord.ts'
import type { SessionContinuityStore } from './sessionContinuityStore.ts'
import { shouldExtractContinuity } from './shouldExtractContinuity.ts'

/** Some auxiliary models have small windows. */
const MAX_SEGMENT_CHARS = 120_000
/** How long a compaction waits for an account that is being written. */
const WAIT_MS = 5000

interface ContinuityOptions {
  sessionId: string
  store: SessionContinuityStore
  /** In tokens, where somebody knows how many fit into the session's model. */
  readContextWindow?: () => number | undefined
  /** Has a model answer. */
  ask: (question: ContinuityQuestion) => Promise<string>
  /** Takes what the model would remember beyond the session. */
  memories?: {
    /** Says in one sentence what to write down, and how. */
    instructions: string
    propose: (memories: readonly unknown[], turnId: string) => Promise<void>
  }
}

/**
 * Keeps an account of a session, which goes before the summary when its conversation is compacted. A model brings it up to
 * date behind the turns, and nobody waits for that.
 */
export class SessionContinuityOrchestrator implements SessionExtension {
  readonly name = 'session-continuity'
  readonly hooks = { afterRun: async (run: AfterRunContext) => this.#schedule(run) }
  readonly #options: ContinuityOptions
  #logger: EngineLogger | undefined
  readonly #closing = new AbortController()
  #extraction: Promise<void> | undefined
  #lastActivityAt: number | undefined
  /** The last message of the newest extraction, whether or not that has succeeded. */
  #attemptedMessageId: string | undefined

  constructor(options: ContinuityOptions) {
    this.#options = options
  }

  setup(_: unknown, { logger }: ExtensionSetupContext): void {
    this.#logger = logger
  }

  /** The account, where it is whole and tells of this conversation. One that is being written is waited for a moment. */
  async loadFresh(messages: readonly ProviderMessage[], signal: AbortSignal): Promise<ContinuityRecord | undefined> {
    const { sessionId, store } = this.#options
    if (this.#extraction) {
      const limit = AbortSignal.any([signal, AbortSignal.timeout(WAIT_MS)])
      await raceWithAbort(this.#extraction, limit).catch(() => {})
    }
    try {
      const record = store.get(sessionId)
      if (!record || record.state !== 'active' || !isWhole(record) || this.#extraction) return undefined
      return messages.some(({ id }) => id === record.coveredMessageId) ? record : undefined
    } catch {
      // A conversation can be summed up without it.
      return undefined
    }
  }

  async dispose(): Promise<void> {
    this.#closing.abort()
    await this.#extraction
  }

  #schedule({ snapshot, result }: AfterRunContext): void {
    if (snapshot.parentAgentId || result.status !== 'completed') return
    const now = Date.now()
    const lastActivityAt = this.#lastActivityAt ?? findLastActivity(result.messages)
    this.#lastActivityAt = now
    this.#extraction ??= this.#extract(result.messages, result.runId, { now, lastActivityAt }).finally(() => {
      this.#extraction = undefined
    })
  }

  /** Never fails. */
  async #extract(
    messages: readonly AgentMessage[],
    turnId: string,
    times: { now: number; lastActivityAt: number | undefined },
  ): Promise<void> {
    const { sessionId, store, readContextWindow } = this.#options
    let before: ContinuityRecord | undefined
    let isPending = false
    try {
      const record = store.get(sessionId)
      before = record
      const contextTokens = readContextTokens(messages)
      const untried = selectSegment(messages, this.#attemptedMessageId ?? record?.coveredMessageId)
      const contextWindow = readContextWindow?.()
      if (!shouldExtractContinuity({ record, segment: untried, contextTokens, contextWindow, ...times })) return
      this.#attemptedMessageId = untried.at(-1)?.id
      isPending = true
      const isThere = await store.markExtraction(sessionId, 'pending')
      if (!isThere) return
      await this.#rebuild(record, selectSegment(messages, record?.coveredMessageId), turnId)
    } catch (error) {
      if (!this.#closing.signal.aborted) {
        leveledLog(this.#logger, 'warn', 'The account of a session stays as it was', {
          sessionId,
          error: formatError(error),
        })
      }
      // An account that was whole still tells of all until then.
      const status = before && isWhole(before) ? 'complete' : 'failed'
      if (isPending) await store.markExtraction(sessionId, status).catch(() => {})
    }
  }

  async #rebuild(
    record: ContinuityRecord | undefined,
    segment: readonly ProviderMessage[],
    turnId: string,
  ): Promise<void> {
    const { sessionId, store, ask, memories } = this.#options
    const { signal } = this.#closing
    const conversation = truncateMiddleByChars(renderConversation(segment), MAX_SEGMENT_CHARS, TRUNCATE_MARKER_DEFAULT)
    signal.throwIfAborted()
    const answer = await ask({
      systemPrompt: buildContinuityPrompt(memories?.instructions),
      userPrompt: JSON.stringify({ previous: record?.sections ?? null, segment: conversation }),
      signal,
    })
    signal.throwIfAborted()
    const { sections: written, memories: proposed } = parseContinuityAnswer(answer)
    const sections = applyContinuityBudgets(written)
    const tokenEstimate = estimateTokens(Object.values(sections).join('').length)
    await store.rebuild(sessionId, { coveredMessageId: segment.at(-1)?.id ?? '', sections, tokenEstimate })
    if (proposed.length > 0) await memories?.propose(proposed, turnId)
  }
}

/**
 * The messages with which an agent resumes a stored conversation: its last summary and all since. Before them goes the
 * account of the session, which no transcript holds.
 */
export async function resumeConversation(
  messages: readonly ProviderMessage[],
  continuity?: Pick<SessionContinuityOrchestrator, 'loadFresh'>,
  signal = new AbortController().signal,
): Promise<ProviderMessage[]> {
  const summary = messages.findLastIndex(isCompactionSummary)
  if (summary === -1) return [...messages]
  const account = await continuity?.loadFresh(messages, signal)
  const latest = messages.slice(summary)
  return account ? attachContinuity(latest, account) : latest
}

/**
 * Whether the record covers a part of the conversation. "pending" counts as well: a process may have died while it wrote the
 * next one.
 */
function isWhole({ coveredMessageId, extractionStatus }: ContinuityRecord): boolean {
  return coveredMessageId !== null && ['complete', 'pending'].includes(extractionStatus)
}

/** What people and agents have said since a message, or all where that one has left the conversation. */
function selectSegment(
  messages: readonly AgentMessage[],
  coveredMessageId: string | null | undefined,
): ProviderMessage[] {
  const covered = messages.findLastIndex(({ id }) => id === coveredMessageId)
  return agentMessagesToMessagesWithMetadata(messages.slice(covered + 1)).filter(
    (message) => !isContextMessage(message) && !message.metadata?.internal,
  )
}

/** When the turn before the last request ended, for a session that was taken up again since. */
function findLastActivity(messages: readonly AgentMessage[]): number | undefined {
  const conversation = agentMessagesToMessagesWithMetadata(messages)
  return conversation[conversation.findLastIndex(isRequestToAgent) - 1]?.ts
}

function readContextTokens(messages: readonly AgentMessage[]): number {
  const metrics = messages.findLast(({ metrics: reported }) => (reported?.inputTokens ?? 0) > 0)?.metrics
  return metrics ? readPromptTokens(metrics) : 0
}
