import { createHandlerAsync } from '@loomdesk/engine-llms'
import {
  type EngineLogger,
  formatError,
  isContextOverflow,
  leveledLog,
  type ProviderConfig,
  type ProviderMessage,
  safeJsonStringify,
  type UsageReport,
  withoutImageData,
} from '@loomdesk/engine-shared'

const MAX_SPLIT_DEPTH = 4
const MAX_MESSAGE_CHARS = 16_000

/** Many models cannot be kept from thinking, and their thoughts count as a part of the answer. */
const THOUGHT_TOKENS = 16_000
/** For a model that has not come to the end of its summary. */
const MANY_THOUGHT_TOKENS = 3 * THOUGHT_TOKENS

const SYSTEM_PROMPT = 'Summarize the provided coding session into a concise continuation note with detailed next steps.'

/** A model that sums conversations up in place of the agent's own. */
export interface SummarizerConfig extends Pick<
  ProviderConfig,
  'apiKey' | 'apiKeyResolver' | 'baseUrl' | 'headers' | 'knownModels' | 'maxOutputTokens' | 'providerId'
> {
  modelId: string
  /** The rest of the connection. It counts only for the provider that it names. */
  providerConfig?: ProviderConfig
}

interface SummaryOptions {
  providerConfig: ProviderConfig
  logger?: EngineLogger
  /** Told what each request has used, whatever came of it. */
  onUsage: (usage: UsageReport) => void
}

interface RecoveryOptions extends SummaryOptions {
  messagesToFold: readonly ProviderMessage[]
  /** The summary of what comes before them. */
  bridge?: ProviderMessage
  buildRequest: (messages: readonly ProviderMessage[]) => string
}

/** The connection for summaries: without long thoughts, and with room for the summary alone. */
export function resolveSummarizerConfig({
  summarizer,
  maxOutputTokens,
  activeProviderConfig,
}: {
  summarizer?: SummarizerConfig
  maxOutputTokens: number
  activeProviderConfig: ProviderConfig
}): ProviderConfig {
  const base = summarizer ? layOver(summarizer) : activeProviderConfig
  return {
    ...base,
    // Its service refuses any limit.
    maxOutputTokens: base.providerId === 'openai-codex' ? undefined : maxOutputTokens,
    thinking: false,
    reasoningEffort: undefined,
    thinkingBudgetTokens: undefined,
    // The provider's cache of the agent's conversation does not fit this request.
    cacheScopeId: undefined,
  }
}

function layOver({ providerConfig, ...choices }: SummarizerConfig): ProviderConfig {
  return providerConfig?.providerId === choices.providerId ? { ...providerConfig, ...choices } : choices
}

class SummaryError extends Error {
  readonly thoughtTokens: number

  /** `thoughtTokens` says how much room for thoughts may help. */
  constructor(message: string | undefined, thoughtTokens: number) {
    super(message)
    this.thoughtTokens = thoughtTokens
  }
}

/** Asks for a summary once. An answer that was cut short has lost its end, where the next steps stand. */
async function generateSummary({
  providerConfig,
  request,
  thoughtTokens,
  logger,
  onUsage,
}: SummaryOptions & { request: string; thoughtTokens: number }): Promise<string> {
  const { abortSignal, maxOutputTokens, modelId, providerId } = providerConfig
  const limit = maxOutputTokens && maxOutputTokens + thoughtTokens
  const handler = await createHandlerAsync({ ...providerConfig, maxOutputTokens: limit })
  try {
    let text = ''
    for await (const chunk of handler.createMessage(SYSTEM_PROMPT, [{ role: 'user', content: request }])) {
      if (chunk.type === 'text') text += chunk.text
      if (chunk.type === 'usage') {
        const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost } = chunk
        onUsage({ inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost })
      }
      if (chunk.type !== 'done') continue
      const { status = 0 } = chunk
      // What was refused may have been the limit itself.
      if (!chunk.success) throw new SummaryError(chunk.error, status >= 400 && status < 500 ? 0 : thoughtTokens)
      if (chunk.incompleteReason) {
        throw new SummaryError('The summary reached the output limit of its model.', MANY_THOUGHT_TOKENS)
      }
    }
    // A stopped request ends like one that is done.
    abortSignal?.throwIfAborted()
    leveledLog(logger, 'debug', 'Generated compaction summary', { outputChars: text.length, modelId, providerId })
    return text.trim()
  } finally {
    await handler.dispose?.()
  }
}

/** Asks once more after a failure, and in parts where all at once is too long for the model. */
export async function generateSummaryWithRecovery(options: RecoveryOptions, depth = 0): Promise<string> {
  const { messagesToFold, bridge, buildRequest, logger, providerConfig } = options
  const request = buildRequest([...(bridge ? [bridge] : []), ...messagesToFold])
  let thoughtTokens = THOUGHT_TOKENS
  try {
    return await generateSummary({ ...options, request, thoughtTokens })
  } catch (error) {
    providerConfig.abortSignal?.throwIfAborted()
    thoughtTokens = error instanceof SummaryError ? error.thoughtTokens : 0
    const facts = { messages: messagesToFold.length, error: formatError(error) }
    leveledLog(logger, 'debug', 'Compaction summary failed, retrying once', facts)
  }
  try {
    return await generateSummary({ ...options, request, thoughtTokens })
  } catch (error) {
    if (isTooLong(error)) return summarizeInParts(options, depth, error)
    throw error
  }
}

async function summarizeInParts(options: RecoveryOptions, depth: number, cause: unknown): Promise<string> {
  const { messagesToFold: messages, logger } = options
  const [first] = messages
  if (depth >= MAX_SPLIT_DEPTH || !first) throw cause
  if (messages.length === 1) {
    const trimmed = trimMessage(first)
    if (!trimmed) throw cause
    leveledLog(logger, 'debug', 'Compaction summary: single message too long, trimmed', { depth })
    return generateSummaryWithRecovery({ ...options, messagesToFold: [trimmed] }, depth + 1)
  }
  leveledLog(logger, 'debug', 'Compaction summary too long, summarizing in parts', { messages: messages.length, depth })
  const half = Math.ceil(messages.length / 2)
  const earlier = await generateSummaryWithRecovery({ ...options, messagesToFold: messages.slice(0, half) }, depth + 1)
  const bridge: ProviderMessage = {
    role: 'user',
    content: `Summary of the earlier part of this conversation (summarized separately because it did not fit in one request):\n\n${earlier}`,
  }
  return generateSummaryWithRecovery({ ...options, bridge, messagesToFold: messages.slice(half) }, depth + 1)
}

/** Keeps both ends of a message. Nothing for one that is not long. */
function trimMessage(message: ProviderMessage): ProviderMessage | undefined {
  const { content } = message
  const text = typeof content === 'string' ? content : safeJsonStringify(withoutImageData(content))
  const removed = text.length - MAX_MESSAGE_CHARS
  if (removed <= 0) return undefined
  const half = MAX_MESSAGE_CHARS / 2
  const marker = `[... ${removed} characters trimmed so the summary request fits ...]`
  return { ...message, content: `${text.slice(0, half)}\n\n${marker}\n\n${text.slice(-half)}` }
}

function isTooLong(error: unknown): boolean {
  return isContextOverflow(formatError(error))
}
