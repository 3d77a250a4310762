import type { JSONObject } from '@ai-sdk/provider'
import { toAiSdkMessages } from '../messages/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import {
  bindsThinkingToConversation,
  isAnthropicCompatibleModel,
  resolveClaudeGeneration,
  resolveClaudeVersion,
  resolveModelFamily,
  supportsAnthropicAdaptiveThinkingPolicy,
  type ModelIdentity,
} from './modelFamilies.ts'
import { createEphemeralCacheControl } from './promptCache.ts'
import { resolveReasoningHistory } from './reasoningHistory.ts'
import { movesPromptCache, resolveReasoningRoute, shouldApplyPromptCache } from './routes.ts'

/** The least that the API accepts, and what a model gets when nothing says more. */
const ANTHROPIC_DEFAULT_THINKING_BUDGET_TOKENS = 1024
/** Above this an answer can take so long that connections break. */
const ANTHROPIC_MAX_THINKING_BUDGET_TOKENS = 32_000
/** The share of an answer's tokens that may go into thinking. */
const ANTHROPIC_REASONING_EFFORT_BUDGET_RATIOS: Readonly<Record<string, number>> = {
  low: 0.2,
  medium: 0.5,
  high: 0.8,
  xhigh: 0.95,
  max: 1,
}

const ANTHROPIC_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max']

export interface AnthropicReasoningRequestPolicy {
  kind: 'none' | 'anthropic-adaptive' | 'anthropic-manual'
}

/** How a request may ask for thinking: not at all, with an effort, or with a budget of tokens. */
export function resolveAnthropicReasoningRequestPolicy(
  request: GatewayRequest,
  context: ProviderCallContext,
): AnthropicReasoningRequestPolicy {
  if (!resolveReasoningRoute(request, context)) return { kind: 'none' }
  const isAdaptive = supportsAnthropicAdaptiveThinkingPolicy(identify(request, context))
  return { kind: isAdaptive ? 'anthropic-adaptive' : 'anthropic-manual' }
}

/** How many tokens a model may think, or nothing for a model without such a budget. */
export function resolveAnthropicCompatibleReasoningBudget({
  modelId,
  family,
  effort,
  maxTokens,
  explicitBudgetTokens,
}: ModelIdentity & { effort?: string; maxTokens?: number; explicitBudgetTokens?: number }): number | undefined {
  if (explicitBudgetTokens !== undefined && explicitBudgetTokens > 0) return explicitBudgetTokens
  if (!isAnthropicCompatibleModel({ modelId, family })) return undefined

  const ratio = ANTHROPIC_REASONING_EFFORT_BUDGET_RATIOS[effort ?? '']
  if (!ratio || maxTokens === undefined || maxTokens <= ANTHROPIC_DEFAULT_THINKING_BUDGET_TOKENS) {
    return ANTHROPIC_DEFAULT_THINKING_BUDGET_TOKENS
  }
  const ceiling = Math.min(maxTokens - 1, ANTHROPIC_MAX_THINKING_BUDGET_TOKENS)
  return Math.max(ANTHROPIC_DEFAULT_THINKING_BUDGET_TOKENS, Math.floor(ceiling * ratio))
}

/** What the Anthropic adapter is told beside the messages. */
export function buildAnthropicProviderOptions(request: GatewayRequest, context: ProviderCallContext): JSONObject {
  const { kind } = resolveAnthropicReasoningRequestPolicy(request, context)
  const { enabled, effort, budgetTokens = 0 } = request.reasoning ?? {}
  const asksForThinking = enabled === true || (Boolean(effort) && effort !== 'none') || budgetTokens > 0

  const options: JSONObject = {}
  if (kind === 'anthropic-adaptive') {
    const wanted = effort ?? (enabled === false ? leastEffort(request.modelId) : undefined)
    if (wanted && acceptsEffort(request.modelId, wanted)) options.effort = wanted
    const thinking: JSONObject = {
      // Without this the newest models think, but answer their thoughts as empty text.
      ...(asksForThinking && { type: 'adaptive', display: 'summarized' }),
      // Long conversations are shortened on their way, which must not end them.
      ...(bindsThinkingToConversation(request.modelId) && {
        blockBinding: { prefixMismatchBehavior: 'drop_block' },
      }),
    }
    if (Object.keys(thinking).length > 0) options.thinking = thinking
  }
  if (kind === 'anthropic-manual' && asksForThinking && beginsWithThoughts(request, context)) {
    options.thinking = { type: 'enabled', budgetTokens: resolveBudget(request, context) }
  }
  if (shouldApplyAnthropicCacheBucket(request, context)) {
    options.cacheControl = createEphemeralCacheControl().cache_control
  }
  return options
}

/** Writes a request's reasoning in the form that compatible endpoints understand for their Claude models. */
export function buildAnthropicCompatibleReasoningOptions(
  request: GatewayRequest,
  context: ProviderCallContext,
): JSONObject | undefined {
  const { kind } = resolveAnthropicReasoningRequestPolicy(request, context)
  const { enabled, effort, budgetTokens } = request.reasoning ?? {}
  if (kind === 'none' || (enabled !== true && !effort && budgetTokens === undefined)) return undefined

  const budget = budgetTokens ?? (kind === 'anthropic-manual' ? resolveBudget(request, context) : undefined)
  const reasoning: JSONObject = {}
  if (enabled) reasoning.enabled = true
  if (effort && kind === 'anthropic-adaptive') reasoning.effort = effort
  if (budget !== undefined) reasoning.max_tokens = budget
  return Object.keys(reasoning).length > 0 ? reasoning : undefined
}

function shouldApplyAnthropicCacheBucket(request: GatewayRequest, context: ProviderCallContext): boolean {
  return (
    shouldApplyPromptCache(request, context) &&
    isAnthropicCompatibleModel(identify(request, context)) &&
    movesPromptCache(request, context)
  )
}

/** From Claude 5 on, models think unless they are told not to, and some refuse to be told. All of them take this level. */
function leastEffort(modelId: string): string | undefined {
  return resolveClaudeGeneration(modelId) >= 5 ? 'low' : undefined
}

/**
 * Whether the running turn is one with thoughts. With a budget, the API refuses an answer behind a person's message that
 * does not begin with them, such as one from the middle of a turn whose beginning was summed up.
 */
function beginsWithThoughts({ messages, ...request }: GatewayRequest, context: ProviderCallContext): boolean {
  // What a person says between two tool calls may belong to the turn before it.
  const start = messages.findLastIndex(({ role }, index) => role === 'user' && messages[index - 1]?.role !== 'tool')
  return messages.every((message, index) => {
    if (index <= start || message.role !== 'assistant' || messages[index - 1]?.role !== 'user') return true
    // Thoughts of another model, or without a signature, are not sent.
    const [sent] = toAiSdkMessages(
      { ...request, systemPrompt: undefined, messages: [message] },
      resolveReasoningHistory({ messages, ...request }, context),
    )
    return typeof sent?.content !== 'string' && sent?.content[0]?.type === 'reasoning'
  })
}

/** A level that the model does not know would fail the request. Without one it thinks as much as it usually does. */
function acceptsEffort(modelId: string, effort: string): boolean {
  const version = resolveClaudeVersion(modelId)
  const isFirstAdaptive = version?.major === 4 && version.minor === 6
  return ANTHROPIC_EFFORTS.includes(effort) && !(isFirstAdaptive && effort === 'xhigh')
}

function resolveBudget(request: GatewayRequest, context: ProviderCallContext): number | undefined {
  return resolveAnthropicCompatibleReasoningBudget({
    ...identify(request, context),
    effort: request.reasoning?.effort,
    maxTokens: request.maxTokens,
    explicitBudgetTokens: request.reasoning?.budgetTokens,
  })
}

function identify({ modelId }: GatewayRequest, context: ProviderCallContext): ModelIdentity {
  return { modelId, family: resolveModelFamily(context) }
}
