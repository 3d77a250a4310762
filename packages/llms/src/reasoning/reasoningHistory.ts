import type { ReasoningHistory } from '../messages/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { resolveModelFamily } from './modelFamilies.ts'

/** How much a model sees of what was thought before. */
export function resolveReasoningHistory(request: GatewayRequest, context: ProviderCallContext): ReasoningHistory {
  const { client } = context.provider
  if (client === 'anthropic' || client === 'openai') return 'signed'
  // These refuse a tool's result, or answer worse, without the thoughts that led to the call. Others may refuse the
  // field in which the thoughts travel.
  const names = `${request.modelId} ${resolveModelFamily(context) ?? ''}`
  return /deepseek|kimi|\bglm\b|minimax/i.test(names) ? 'all' : 'none'
}
