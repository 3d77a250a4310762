import type { JSONObject, SharedV3ProviderOptions } from '@ai-sdk/provider'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { isGlmModel, resolveModelFamily } from './modelFamilies.ts'
import { buildCompatiblePatch } from './providerBuckets.ts'

/** Switches the thinking of a GLM model on or off at its maker's own endpoint. */
export function buildNativeGlmThinkingProviderOptionsPatch(
  request: GatewayRequest,
  providerOptionsKey: string,
): SharedV3ProviderOptions | undefined {
  const options = buildThinkingSwitch(request)
  return options && buildCompatiblePatch(request.providerId, providerOptionsKey, options)
}

/** Switches the thinking of a GLM model on or off behind a router. */
export function buildRoutedGlmReasoningProviderOptionsPatch(
  request: GatewayRequest,
  context: ProviderCallContext,
  providerOptionsKey: string,
  { includeProviderBuckets = true }: { includeProviderBuckets?: boolean } = {},
): SharedV3ProviderOptions | undefined {
  const enabled = wantsThinking(request)
  if (enabled === undefined || !isGlmModel({ modelId: request.modelId, family: resolveModelFamily(context) })) {
    return undefined
  }
  const options = { reasoning: { enabled } }
  if (!includeProviderBuckets) return { openaiCompatible: options }
  return buildCompatiblePatch(request.providerId, providerOptionsKey, options)
}

/** Switches the thinking of a MiniMax model on or off at its maker's own endpoint. */
export function buildMiniMaxThinkingProviderOptionsPatch(
  request: GatewayRequest,
  providerOptionsKey: string,
): SharedV3ProviderOptions | undefined {
  const options = buildThinkingSwitch(request)
  return options && buildCompatiblePatch(request.providerId, providerOptionsKey, options)
}

function buildThinkingSwitch(request: GatewayRequest): JSONObject | undefined {
  const enabled = wantsThinking(request)
  return enabled === undefined ? undefined : { thinking: { type: enabled ? 'enabled' : 'disabled' } }
}

function wantsThinking({ reasoning }: GatewayRequest): boolean | undefined {
  if (reasoning?.enabled !== undefined) return reasoning.enabled
  return reasoning?.effort ? reasoning.effort !== 'none' : undefined
}
