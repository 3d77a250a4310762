import type { ReasoningHistory } from '../messages/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { isAnthropicCompatibleModel, resolveModelFamily } from './modelFamilies.ts'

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
