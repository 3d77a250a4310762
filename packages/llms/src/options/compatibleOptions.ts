import type { JSONObject } from '@ai-sdk/provider'
import type { ReasoningRequest } from '@loomdesk/engine-shared'
import {
  buildAnthropicCompatibleReasoningOptions,
  createEphemeralCacheControl,
  isAnthropicCompatibleModel,
  EFFORT_FORMAT,
  isQwenModel,
  providerReasoningRouteMatches,
  resolveAnthropicReasoningRequestPolicy,
  resolveClaudeGeneration,
  resolveModelFamily,
  resolveReasoningRoute,
  shouldApplyPromptCache,
  type AnthropicReasoningRequestPolicy,
} from '../reasoning/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import type { ProviderOptionsTarget } from './target.ts'

/** From the least thinking to the most. */
const EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max']
/** The levels that every service knows. */
const COMMON_EFFORTS = ['low', 'medium', 'high']

/** What a rule takes over from the options that every provider gets. */
export interface Suppressions {
  genericThinking?: boolean
  genericEffort?: boolean
  /** The options then stand only where all adapters for compatible endpoints look. */
  genericFanout?: boolean
}

interface CompatibleInput {
  request: GatewayRequest
  context: ProviderCallContext
  suppressions: Suppressions
}

/** What any provider may be told, each in the words of all adapters: they take what they know. */
export function buildCompatibleProviderOptions({
  request,
  context,
  target,
  suppressions,
}: CompatibleInput & { target: ProviderOptionsTarget }): JSONObject {
  const reasoning = buildAnthropicCompatibleReasoningOptions(request, context)
  return {
    ...(target === 'openai-compatible' && { strictJsonSchema: false }),
    ...buildCompatibleThinkingOptions({ request, context, suppressions }),
    ...buildCompatibleEffortOptions({
      reasoning: request.reasoning,
      effortLevels: context.model.metadata?.effortLevels,
      usesAnthropicReasoningRoute: resolveReasoningRoute(request, context) !== undefined,
      suppressEffortOptions: holdsBackReasoning(request, context),
      suppressions,
      anthropicReasoningPolicyKind: resolveAnthropicReasoningRequestPolicy(request, context).kind,
    }),
    ...(reasoning && { reasoning }),
    ...(shouldApplyPromptCache(request, context) && createEphemeralCacheControl()),
    ...buildOpenAINativeProviderOptions(target),
  }
}

function buildCompatibleThinkingOptions({ request, context, suppressions }: CompatibleInput): JSONObject {
  if (suppressions.genericThinking || request.reasoning?.enabled !== true) return {}
  if (holdsBackReasoning(request, context)) return {}
  const hasRoute = resolveReasoningRoute(request, context) !== undefined
  const { kind } = resolveAnthropicReasoningRequestPolicy(request, context)
  return hasRoute && kind !== 'anthropic-adaptive' ? {} : { thinking: { type: 'adaptive' } }
}

function buildCompatibleEffortOptions({
  reasoning,
  effortLevels = [],
  usesAnthropicReasoningRoute,
  suppressEffortOptions,
  suppressions,
  anthropicReasoningPolicyKind,
}: {
  reasoning: ReasoningRequest | undefined
  effortLevels: readonly string[] | undefined
  usesAnthropicReasoningRoute: boolean
  suppressEffortOptions: boolean
  suppressions: Suppressions
  anthropicReasoningPolicyKind: AnthropicReasoningRequestPolicy['kind'] | undefined
}): JSONObject {
  if (!reasoning || suppressEffortOptions || suppressions.genericEffort) return {}
  const { enabled, effort } = reasoning
  if (enabled === false) {
    // Which one is the lowest differs from model to model, and another one fails the request.
    const least = EFFORTS.find((level) => effortLevels.includes(level))
    return least === undefined ? {} : { reasoningEffort: least }
  }
  if (!effort) return {}
  if (!usesAnthropicReasoningRoute) return { effort, reasoningEffort: effort, reasoningSummary: 'auto' }
  return anthropicReasoningPolicyKind === 'anthropic-adaptive' ? { effort, reasoningEffort: effort } : {}
}

/** Claude and Qwen models know other controls, so without a route for those they get none. */
function holdsBackReasoning(request: GatewayRequest, context: ProviderCallContext): boolean {
  if (resolveReasoningRoute(request, context)) return false
  if (providerReasoningRouteMatches(EFFORT_FORMAT, request, context)) {
    const { enabled, effort = '' } = request.reasoning ?? {}
    // Older ones would begin to think.
    return enabled === false ? resolveClaudeGeneration(request.modelId) < 5 : !COMMON_EFFORTS.includes(effort)
  }
  const model = { modelId: request.modelId, family: resolveModelFamily(context) }
  return shouldApplyPromptCache(request, context) || isAnthropicCompatibleModel(model) || isQwenModel(model)
}

/** Conversations are not left with OpenAI: the model's thoughts come back encrypted instead, to be sent again. */
function buildOpenAINativeProviderOptions(target: ProviderOptionsTarget): JSONObject {
  return target === 'openai' ? { store: false } : {}
}
