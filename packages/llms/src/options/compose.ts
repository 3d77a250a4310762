import { createHash } from 'node:crypto'
import type { JSONObject, JSONValue, SharedV3ProviderOptions } from '@ai-sdk/provider'
import { isRecord } from '@loomdesk/engine-shared'
import {
  buildAnthropicProviderOptions,
  buildCompatiblePatch,
  isAnthropicCompatibleModel,
  movesPromptCache,
  resolveAnthropicReasoningRequestPolicy,
  resolveModelFamily,
  resolveReasoningRoute,
  toProviderOptionsKey,
} from '../reasoning/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { buildCompatibleProviderOptions } from './compatibleOptions.ts'
import { matchProviderOptionRules, resolveProviderOptionSuppressions, type RuleBuildInput } from './rules.ts'
import { inferProviderOptionsTarget, type ProviderOptionsTarget } from './target.ts'

/**
 * What a request says to the adapters beside its messages. `maxTokens` of the request must be the limit that is really
 * sent, since thinking budgets are a share of it.
 */
export function composeAiSdkProviderOptions(
  request: GatewayRequest,
  context: ProviderCallContext,
  target: ProviderOptionsTarget = resolveTarget(request, context),
): SharedV3ProviderOptions {
  const isClaude = isAnthropicCompatibleModel({ modelId: request.modelId, family: resolveModelFamily(context) })
  const matchInput = {
    request,
    context,
    target,
    providerOptionsKey: toProviderOptionsKey(request.providerId),
    isAnthropicCompatibleModelId: isClaude,
    anthropicReasoningPolicyKind: isClaude ? resolveAnthropicReasoningRequestPolicy(request, context).kind : undefined,
  }
  const rules = matchProviderOptionRules(matchInput)
  const suppressions = resolveProviderOptionSuppressions(rules)
  const buildInput: RuleBuildInput = {
    ...matchInput,
    suppressions,
    compatibleOptions: buildCompatibleProviderOptions({ request, context, target, suppressions }),
    anthropicOptions: buildAnthropicProviderOptions(request, context),
  }
  return mergeProviderOptionPatches([
    buildBaseProviderOptionsPatch(buildInput),
    ...rules.map((rule) => rule.build(buildInput)),
    buildSessionPatch(request, target),
  ])
}

/** People's own providers are known by their adapter, or by the service behind them, not by their id. */
function resolveTarget({ providerId, modelId }: GatewayRequest, context: ProviderCallContext): ProviderOptionsTarget {
  const { client } = context.provider
  const target = inferProviderOptionsTarget(context.config.routingProviderId ?? providerId)
  // Codex uses OpenAI's adapter with options of its own.
  if (target === 'openai-codex') return target
  if (client === 'anthropic' || client === 'openai') return client
  // Google Cloud passes Claude's own API on.
  return target === 'vertex' && isAnthropicCompatibleModel({ modelId }) ? 'anthropic' : target
}

function buildBaseProviderOptionsPatch(input: RuleBuildInput): SharedV3ProviderOptions {
  const { request, target, providerOptionsKey, compatibleOptions, anthropicOptions, suppressions } = input
  if (target === 'anthropic') return { anthropic: anthropicOptions }
  if (target === 'openai') return { openai: compatibleOptions }
  // Its adapter writes what it does not know into the request, and the API refuses that.
  if (target === 'bedrock') return {}
  const options = keepWhatEndpointsKnow(input)
  if (suppressions.genericFanout) return { openaiCompatible: options }
  return buildCompatiblePatch(request.providerId, providerOptionsKey, options)
}

/**
 * The adapter for compatible endpoints writes options that it does not know into the request, and strict endpoints
 * refuse a request with a field that they do not know.
 */
function keepWhatEndpointsKnow(input: RuleBuildInput): JSONObject {
  const { request, context, compatibleOptions, isAnthropicCompatibleModelId } = input
  const unknown = resolveReasoningRoute(request, context) ? [] : ['thinking', 'effort', 'reasoningSummary']
  if (!(isAnthropicCompatibleModelId && movesPromptCache(request, context))) unknown.push('cache_control')
  return Object.fromEntries(Object.entries(compatibleOptions).filter(([name]) => !unknown.includes(name)))
}

function buildSessionPatch(request: GatewayRequest, target: ProviderOptionsTarget): SharedV3ProviderOptions {
  const sessionId = request.metadata?.sessionId
  const cache = typeof sessionId === 'string' ? { promptCacheKey: toPromptCacheKey(sessionId) } : undefined
  if (target === 'openai' && cache) return { openai: cache, [request.providerId]: cache }
  if (target !== 'openai-codex') return {}
  const program: JSONObject = {}
  if (request.fastMode) program.configOverrides = { service_tier: 'fast' }
  if (request.reasoning?.effort) program.effort = request.reasoning.effort
  return {
    openai: { ...cache, ...(request.fastMode && { serviceTier: 'priority' }) },
    'codex-app-server': program,
  }
}

/** OpenAI refuses a request with a longer key, and the sessions of sub-agents have long ids. */
function toPromptCacheKey(sessionId: string): string {
  return sessionId.length <= 64 ? sessionId : createHash('sha256').update(sessionId).digest('hex')
}

/** Joins what stands under the same names, at any depth. Where two differ, the later one counts. */
function mergeProviderOptionPatches(
  patches: readonly (SharedV3ProviderOptions | undefined)[],
): SharedV3ProviderOptions {
  return patches.reduce<JSONObject>((merged, patch) => mergeObjects(merged, patch ?? {}), {}) as SharedV3ProviderOptions
}

function mergeObjects(base: JSONObject, next: JSONObject): JSONObject {
  const merged = { ...base }
  for (const [name, value] of Object.entries(next)) {
    const existing = merged[name]
    merged[name] = isObject(existing) && isObject(value) ? mergeObjects(existing, value) : value
  }
  return merged
}

function isObject(value: JSONValue | undefined): value is JSONObject {
  return isRecord(value)
}
