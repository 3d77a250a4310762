import { type AgentMessagePart, isRecord } from '@loomdesk/engine-shared'
import { markThinkingAccount } from '../config/index.ts'
import type { ReasoningHistory } from '../messages/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { bindsThinkingToConversation, isAnthropicCompatibleModel, resolveModelFamily } from './modelFamilies.ts'

/** Which earlier thoughts the model of a request sees. */
export function resolveReasoningHistory(request: GatewayRequest, context: ProviderCallContext): ReasoningHistory {
  const { client } = context.provider
  if (client === 'anthropic' || client === 'openai' || client === 'bedrock') return client
  if (client === 'vertex' && isAnthropicCompatibleModel(request)) return 'anthropic'
  // These refuse a tool's result, or answer worse, without the thoughts that led to the call. Other endpoints may
  // refuse the field in which plain thoughts travel.
  const names = `${request.modelId} ${resolveModelFamily(context) ?? ''}`
  return /deepseek|kimi|\bglm\b|minimax/i.test(names) ? 'all' : 'openaiCompatible'
}

/**
 * Leaves out what a model would refuse to see again, where its service cannot be told to drop it: thoughts before which the
 * conversation has changed, and those of another account. A conversation changes between turns, and where something newer
 * stands before them, such as a summary.
 */
export function withFittingThoughts(
  request: GatewayRequest,
  { provider, config }: ProviderCallContext,
): GatewayRequest {
  const account = markThinkingAccount(config)
  if (account) return withThoughtsOf(account, request)
  if (provider.client !== 'bedrock' || !bindsThinkingToConversation(request.modelId)) return request
  const turnStart = request.messages.findLastIndex(({ role }) => role === 'user')
  let newest = 0
  const messages = request.messages.map((message, index) => {
    const isOutdated = index < turnStart || message.createdAt < newest
    newest = Math.max(newest, message.createdAt)
    return isOutdated ? { ...message, content: message.content.filter(({ type }) => type !== 'reasoning') } : message
  })
  return { ...request, messages }
}

function withThoughtsOf(account: string, request: GatewayRequest): GatewayRequest {
  const isOfAnother = (part: AgentMessagePart) => {
    const details = part.type === 'reasoning' ? part.metadata?.details : undefined
    const owner = isRecord(details) && isRecord(details.chatGpt) ? details.chatGpt.account : undefined
    return owner !== undefined && owner !== account
  }
  const messages = request.messages.map((message) =>
    message.content.some(isOfAnother)
      ? { ...message, content: message.content.filter((part) => !isOfAnother(part)) }
      : message,
  )
  return { ...request, messages }
}
