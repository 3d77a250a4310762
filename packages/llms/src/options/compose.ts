import type { SharedV3ProviderOptions } from '@ai-sdk/provider'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { inferProviderOptionsTarget, type ProviderOptionsTarget } from './target.ts'

/**
 * What a request says to the adapters beside its messages. `maxTokens` of the request must be the limit that is really
 * sent, since thinking budgets are a share of it.
 */
export function composeAiSdkProviderOptions(
  request: GatewayRequest,
  _context: ProviderCallContext,
  _target: ProviderOptionsTarget = inferProviderOptionsTarget(request.providerId),
): SharedV3ProviderOptions {
  return {}
}
