import type { SharedV3ProviderOptions } from '@ai-sdk/provider'
import type { ModelMessage } from 'ai'
import { toAiSdkMessages } from '../messages/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { isAnthropicCompatibleModel, resolveModelFamily } from './modelFamilies.ts'
import { toProviderOptionsKey } from './providerBuckets.ts'
import { resolveReasoningHistory, withFittingThoughts } from './reasoningHistory.ts'
import { movesPromptCache, shouldApplyPromptCache } from './routes.ts'

/** The mark at which a provider's prompt cache ends. Both kinds of adapters know it by this name. */
export function createEphemeralCacheControl() {
  return { cache_control: { type: 'ephemeral' } }
}

/** The messages of a request, the system prompt first, marked for the prompt cache where the model has one to mark. */
export function buildRequestMessages(request: GatewayRequest, context: ProviderCallContext): ModelMessage[] {
  return shouldApplyPromptCache(request, context)
    ? buildCachedAiSdkMessages(request, context)
    : convertMessages(request, context)
}

/**
 * Marks the system prompt and the newest words of the user. In a long turn, most of a conversation stands behind these, so
 * the newest result of a tool is marked as well where the service does not move the mark by itself.
 */
function buildCachedAiSdkMessages(request: GatewayRequest, context: ProviderCallContext): ModelMessage[] {
  const messages = convertMessages(request, context)
  const { providerId, modelId } = request
  const includeAnthropic = isAnthropicCompatibleModel({ modelId, family: resolveModelFamily(context) })
  const system = messages[0]?.role === 'system' ? messages[0] : undefined
  applyPromptCacheToLastTextPart(system, providerId, includeAnthropic)
  const newestUserMessage = messages.findLast((message) => message.role === 'user')
  applyPromptCacheToLastTextPart(newestUserMessage, providerId, includeAnthropic)
  const newest = messages.at(-1)
  if (newest?.role === 'tool' && includeAnthropic && !movesPromptCache(request, context)) {
    const last = newest.content.length - 1
    const providerOptions = createPromptCacheProviderOptions(providerId, includeAnthropic)
    newest.content = newest.content.map((part, index) => (index === last ? { ...part, providerOptions } : part))
  }
  return messages
}

/** Changes the message in place. */
export function applyPromptCacheToLastTextPart(
  message: ModelMessage | undefined,
  providerId: string,
  includeAnthropic: boolean,
): void {
  const providerOptions = createPromptCacheProviderOptions(providerId, includeAnthropic)
  // The library takes a system prompt only as plain text, with the mark beside it.
  if (message?.role === 'system') message.providerOptions = providerOptions
  if (message?.role !== 'user') return

  const content = typeof message.content === 'string' ? [textPart(message.content)] : [...message.content]
  const index = content.findLastIndex((part) => part.type === 'text')
  const part = content[index]
  if (!part) return
  content[index] = { ...part, providerOptions }
  // The adapter for compatible endpoints writes a message of one text without parts, so there would be none to mark.
  const isOnlyText = content.filter(({ type }) => type === 'text').length === 1
  if (isOnlyText && !includeAnthropic) content.push(textPart(' '))
  message.content = content
}

function createPromptCacheProviderOptions(providerId: string, includeAnthropic: boolean): SharedV3ProviderOptions {
  const buckets = ['openaiCompatible', providerId, toProviderOptionsKey(providerId)]
  if (includeAnthropic) buckets.push('anthropic')
  const marks = Object.fromEntries(buckets.map((bucket) => [bucket, createEphemeralCacheControl()]))
  return includeAnthropic ? { ...marks, bedrock: { cachePoint: { type: 'default' } } } : marks
}

function convertMessages(request: GatewayRequest, context: ProviderCallContext): ModelMessage[] {
  return toAiSdkMessages(withFittingThoughts(request, context), resolveReasoningHistory(request, context))
}

function textPart(text: string): { type: 'text'; text: string } {
  return { type: 'text', text }
}
