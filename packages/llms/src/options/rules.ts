import type { JSONObject, SharedV3ProviderOptions } from '@ai-sdk/provider'
import { isRecord, withoutUndefined } from '@loomdesk/engine-shared'
import {
  buildCompatiblePatch,
  buildMiniMaxThinkingProviderOptionsPatch,
  buildNativeGlmThinkingProviderOptionsPatch,
  buildProviderAndAliasPatch,
  buildRoutedGlmReasoningProviderOptionsPatch,
  isGlmModel,
  isMiniMaxModel,
  isOpenRouter,
  isOwnHost,
  isProviderBaseOrigin,
  isServiceOf,
  resolveClaudeGeneration,
  resolveModelFamily,
  type AnthropicReasoningRequestPolicy,
} from '../reasoning/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import type { Suppressions } from './compatibleOptions.ts'
import { buildGeminiThinkingConfig } from './geminiThinking.ts'
import type { ProviderOptionsTarget } from './target.ts'

export interface RuleMatchInput {
  request: GatewayRequest
  context: ProviderCallContext
  /** The key that the adapter makes from the provider's id. */
  providerOptionsKey: string
  target: ProviderOptionsTarget
  isAnthropicCompatibleModelId: boolean
  /** Only for Claude models. */
  anthropicReasoningPolicyKind?: AnthropicReasoningRequestPolicy['kind']
}

export interface RuleBuildInput extends RuleMatchInput {
  compatibleOptions: JSONObject
  anthropicOptions: JSONObject
  suppressions: Suppressions
}

/** What one provider or one make of models wants to be told in a way of its own. */
export interface ProviderOptionRule {
  matches(input: RuleMatchInput): boolean
  suppresses?: Suppressions
  build(input: RuleBuildInput): SharedV3ProviderOptions | undefined
}

const openAiCodexRule: ProviderOptionRule = {
  matches: ({ target }) => target === 'openai-codex',
  suppresses: { genericFanout: true },
  build({ request, providerOptionsKey, compatibleOptions }) {
    const { providerId, systemPrompt } = request
    const bucketOptions = {
      ...compatibleOptions,
      // A request without any is refused.
      instructions: systemPrompt || 'Answer the user.',
      store: false,
      strictJsonSchema: false,
      systemMessageMode: 'remove',
    }
    return { openai: bucketOptions, ...buildProviderAndAliasPatch({ providerId, providerOptionsKey, bucketOptions }) }
  },
}

/** Ollama tells of no model whether it thinks by itself, and lets every one be told not to. */
const ollamaReasoningDefaultOnDisableRule: ProviderOptionRule = {
  matches: ({ request, context }) =>
    (context.config.routingProviderId ?? request.providerId) === 'ollama' &&
    context.model.metadata?.reasoningDefaultOn !== false &&
    request.reasoning?.enabled === false,
  build: ({ request, providerOptionsKey }) =>
    buildCompatiblePatch(request.providerId, providerOptionsKey, {
      reasoningEffort: 'none',
      reasoning: { effort: 'none' },
    }),
}

const deepSeekRule: ProviderOptionRule = {
  matches: (input) =>
    input.request.reasoning?.enabled === false &&
    (input.request.providerId === 'deepseek' || isServiceOf(input.context, 'https://api.deepseek.com')),
  build: ({ request, providerOptionsKey }) =>
    buildCompatiblePatch(request.providerId, providerOptionsKey, { thinking: { type: 'disabled' } }),
}

/** vLLM, SGLang and llama.cpp hand this on to the template that writes a model's prompt. */
const ownServerRule: ProviderOptionRule = {
  matches: ({ request, context }) =>
    request.reasoning?.enabled === false &&
    (context.config.routingProviderId ?? request.providerId) === 'openai-compatible' &&
    isOwnHost(context.config.baseUrl) &&
    // What stands there is a proxy of one's own, and the service behind it may refuse what it does not know.
    !/claude|gemini|gpt-\d/i.test(request.modelId),
  build: ({ request, providerOptionsKey }) =>
    buildCompatiblePatch(request.providerId, providerOptionsKey, { chat_template_kwargs: { enable_thinking: false } }),
}

const openRouterRule: ProviderOptionRule = {
  matches: ({ request, context }) => isOpenRouter(request, context),
  suppresses: { genericThinking: true, genericEffort: true },
  build({ request, providerOptionsKey }) {
    const reasoning = buildOpenRouterReasoningOptions(request)
    return reasoning && buildCompatiblePatch(request.providerId, providerOptionsKey, { reasoning })
  },
}

/** Its adapter knows no other levels, and refuses the request for them. */
const mistralRule: ProviderOptionRule = {
  matches: ({ target }) => target === 'mistral',
  suppresses: { genericThinking: true, genericEffort: true },
  build({ request: { reasoning = {} }, context }) {
    const { enabled, effort } = reasoning
    if (enabled !== false && effort !== 'none') {
      return enabled || effort ? { mistral: { reasoningEffort: 'high' } } : undefined
    }
    // Models that cannot think refuse that, too.
    return context.model.capabilities?.includes('reasoning') ? { mistral: { reasoningEffort: 'none' } } : undefined
  },
}

const bedrockRule: ProviderOptionRule = {
  matches: ({ target }) => target === 'bedrock',
  build({ anthropicOptions: { effort, thinking } }) {
    const { type, budgetTokens, display } = isRecord(thinking) ? thinking : {}
    const reasoningConfig = withoutUndefined({ type, budgetTokens, display, maxReasoningEffort: effort })
    return Object.keys(reasoningConfig).length > 0 ? { bedrock: { reasoningConfig } } : undefined
  },
}

const geminiRule: ProviderOptionRule = {
  matches: ({ target }) => target === 'google' || target === 'vertex',
  suppresses: { genericThinking: true, genericEffort: true },
  build({ request, context, target }) {
    const thinkingConfig = buildGeminiThinkingConfig({ request, family: resolveModelFamily(context) })
    return thinkingConfig && { [target]: { thinkingConfig } }
  },
}

const glmRule: ProviderOptionRule = {
  matches: (input) =>
    isGlmModel(identify(input)) &&
    (isOpenRouter(input.request, input.context) || isServedAt(input, ['https://api.z.ai', 'https://open.bigmodel.cn'])),
  suppresses: { genericThinking: true },
  build(input) {
    const { request, context, providerOptionsKey } = input
    return isOpenRouter(request, context)
      ? buildRoutedGlmReasoningProviderOptionsPatch(request, context, providerOptionsKey)
      : buildNativeGlmThinkingProviderOptionsPatch(request, providerOptionsKey)
  },
}

const miniMaxRule: ProviderOptionRule = {
  matches: (input) =>
    isMiniMaxModel(identify(input)) && isServedAt(input, ['https://api.minimax.io', 'https://api.minimaxi.com']),
  suppresses: { genericThinking: true, genericEffort: true },
  build: ({ request, providerOptionsKey }) => buildMiniMaxThinkingProviderOptionsPatch(request, providerOptionsKey),
}

const PROVIDER_OPTION_RULES: readonly ProviderOptionRule[] = [
  openAiCodexRule,
  ollamaReasoningDefaultOnDisableRule,
  deepSeekRule,
  ownServerRule,
  openRouterRule,
  mistralRule,
  bedrockRule,
  geminiRule,
  glmRule,
  miniMaxRule,
]

/** The rules that apply to a request, in the order in which their options are laid over each other. */
export function matchProviderOptionRules(input: RuleMatchInput): ProviderOptionRule[] {
  return PROVIDER_OPTION_RULES.filter((rule) => rule.matches(input))
}

export function resolveProviderOptionSuppressions(
  matchedRules: readonly Pick<ProviderOptionRule, 'suppresses'>[],
): Suppressions {
  const suppressions: Suppressions = {}
  for (const { suppresses } of matchedRules) {
    if (suppresses?.genericThinking) suppressions.genericThinking = true
    if (suppresses?.genericEffort) suppressions.genericEffort = true
    if (suppresses?.genericFanout) suppressions.genericFanout = true
  }
  return suppressions
}

/** OpenRouter has one form of reasoning for the models of all makers. */
function buildOpenRouterReasoningOptions({ modelId, reasoning }: GatewayRequest): JSONObject | undefined {
  // Some of the newer Claude models refuse not to think at all.
  if (reasoning?.enabled === false) return { effort: resolveClaudeGeneration(modelId) >= 5 ? 'low' : 'none' }
  if (reasoning?.budgetTokens !== undefined) return { max_tokens: reasoning.budgetTokens }
  if (reasoning?.effort) return { effort: reasoning.effort }
  return reasoning?.enabled ? { enabled: true } : undefined
}

function isServedAt({ context }: RuleMatchInput, origins: readonly string[]): boolean {
  return origins.some((origin) => isProviderBaseOrigin(context, origin))
}

function identify({ request, context }: RuleMatchInput) {
  return { modelId: request.modelId, family: resolveModelFamily(context) }
}
