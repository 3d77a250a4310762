/*
 * Checks how a request's wish for reasoning becomes options for Claude models, from reading the
 * version out of a model id to the finished options. Adaptive models are told an effort and older
 * ones a budget of tokens, and most calls are tried against both kinds. The same request can be
 * written in two forms, one for the Anthropic adapter and one for compatible endpoints, which name
 * the budget differently and treat a budget of zero differently.
 */
import { expect, test } from 'vitest'
import {
  buildAnthropicCompatibleReasoningOptions,
  buildAnthropicProviderOptions,
  createAnthropicRoutingMetadata,
  resolveAnthropicCompatibleReasoningBudget,
  resolveClaudeVersion,
  supportsAnthropicAdaptiveThinkingPolicy,
} from './index.ts'
import { testCall } from '../request/testCall.fixture.ts'

/**
 * Without routes for prompt caching, the exact comparisons below see only what reasoning adds.
 */
const provider = { metadata: createAnthropicRoutingMetadata({ promptCacheRoutes: [] }) }

// A date behind the generation is not taken for a minor version, and a model can be adaptive
// without a readable version. Haiku 4.6 shows that the number alone does not decide.
test.each([
  ['claude-3-7-sonnet-20250219', '3.7', false],
  ['claude-sonnet-4-5-20250929', '4.5', false],
  ['claude-opus-4-1-20250805', '4.1', false],
  ['claude-opus-4-20250514', undefined, false],
  ['anthropic/claude-opus-4.6', '4.6', true],
  ['claude-sonnet-4-6', '4.6', true],
  ['claude-haiku-4-6', '4.6', false],
  ['claude-haiku-5-0', '5.0', true],
  ['claude-sonnet-5', undefined, true],
  ['claude-fable-5-1', undefined, true],
  ['gpt-6-sol', undefined, false],
])('%s is version %s and thinks adaptively: %s', (modelId, expected, isAdaptive) => {
  const version = resolveClaudeVersion(modelId)
  expect(version && `${version.major}.${version.minor}`).toBe(expected)
  expect(supportsAnthropicAdaptiveThinkingPolicy({ modelId })).toBe(isAdaptive)
})

// The ratio applies to one token less than the maximum, capped at 32,000: 11,001 gives 11,000 ×
// 0.8 = 8800, and a million gives 32,000 × 0.8 = 25,600. For "low" with 2000 the result, 399, is
// raised to the minimum of 1024. An explicit budget of 0 counts as none.
test.each([
  [{ explicitBudgetTokens: 77, effort: 'high' }, 77],
  [{ explicitBudgetTokens: 0, effort: 'high', maxTokens: 11_001 }, 8800],
  [{ effort: 'high', maxTokens: 1024 }, 1024],
  [{ effort: 'low', maxTokens: 2000 }, 1024],
  [{ effort: 'high', maxTokens: 1_000_000 }, 25_600],
  [{ effort: 'high' }, 1024],
  [{ maxTokens: 9000 }, 1024],
])('a thinking budget for %o is %i tokens', (options, expected) => {
  expect(resolveAnthropicCompatibleReasoningBudget({ modelId: 'claude-haiku-4-5', ...options })).toBe(expected)
})

test('a model that is not Claude gets only a budget that was asked for', () => {
  expect(resolveAnthropicCompatibleReasoningBudget({ modelId: 'm', effort: 'high' })).toBeUndefined()
  expect(resolveAnthropicCompatibleReasoningBudget({ effort: 'high' })).toBeUndefined()
  // An explicit budget is returned before the model is looked at, so it needs no model id and is
  // not raised to the minimum.
  expect(resolveAnthropicCompatibleReasoningBudget({ explicitBudgetTokens: 5 })).toBe(5)
})

test('an adaptive model is told the effort, an older one its budget', () => {
  const reasoning = { enabled: true, effort: 'high' }
  const adaptive = testCall({ modelId: 'claude-sonnet-5', reasoning, provider })
  const adaptiveThinking = { type: 'adaptive', display: 'summarized' }
  expect(buildAnthropicProviderOptions(...adaptive)).toEqual({ effort: 'high', thinking: adaptiveThinking })
  expect(buildAnthropicCompatibleReasoningOptions(...adaptive)).toEqual({ enabled: true, effort: 'high' })

  // One token below the maximum leaves 10,000, of which "high" takes 0.8, hence 8000 in both
  // forms.
  const manual = testCall({ modelId: 'claude-haiku-4-5', maxTokens: 10_001, reasoning, provider })
  expect(buildAnthropicProviderOptions(...manual)).toEqual({ thinking: { type: 'enabled', budgetTokens: 8000 } })
  expect(buildAnthropicCompatibleReasoningOptions(...manual)).toEqual({ enabled: true, max_tokens: 8000 })

  // An effort counts as a wish to think, whatever else was chosen.
  const withEffort = testCall({ modelId: 'claude-sonnet-5', reasoning: { ...reasoning, enabled: false }, provider })
  expect(buildAnthropicProviderOptions(...withEffort)).toEqual({ effort: 'high', thinking: adaptiveThinking })

  // Zero is no wish to think for the adapter, but the compatible form asks only whether a budget
  // was given and writes the zero out.
  const withoutBudget = testCall({ modelId: 'claude-haiku-4-5', reasoning: { budgetTokens: 0 }, provider })
  expect(buildAnthropicProviderOptions(...withoutBudget)).toEqual({})
  expect(buildAnthropicCompatibleReasoningOptions(...withoutBudget)).toEqual({ max_tokens: 0 })
})

test.each([undefined, { enabled: false }, { effort: 'none' }, { enabled: false, effort: '' }])(
  'reasoning %o asks Claude for no thinking',
  (reasoning) => {
    // One adaptive and one manual model. Both are older than generation 5, so switching reasoning
    // off does not add the lowest effort either.
    for (const modelId of ['claude-sonnet-4-6', 'claude-haiku-4-5']) {
      expect(buildAnthropicProviderOptions(...testCall({ modelId, reasoning, provider }))).toEqual({})
    }
  },
)

test('a Claude that always thinks does so as little as it can when it shall not', () => {
  const call = testCall({ modelId: 'claude-sonnet-5', reasoning: { enabled: false }, provider })
  expect(buildAnthropicProviderOptions(...call)).toEqual({ effort: 'low' })
})

// An effort that the model does not accept is left out, not replaced by a neighbour: "xhigh" is
// dropped for 4.6 but kept for Sonnet 5, and "minimal" is not in the list at all.
test.each([
  ['claude-sonnet-4-6', 'xhigh', undefined],
  ['claude-sonnet-4-6', 'max', 'max'],
  ['claude-sonnet-5', 'xhigh', 'xhigh'],
  ['claude-sonnet-5', 'minimal', undefined],
])('%s asked for effort %s is told %s', (modelId, effort, expected) => {
  expect(buildAnthropicProviderOptions(...testCall({ modelId, reasoning: { effort }, provider })).effort).toBe(expected)
})

test('a shortened conversation does not fail on thoughts that no longer fit', () => {
  for (const modelId of ['claude-opus-5-5', 'claude-haiku-5-5']) {
    const options = buildAnthropicProviderOptions(...testCall({ modelId, provider }))
    // The binding is sent although no reasoning was asked for, and without a `type`, so it does
    // not itself request thinking.
    expect(options).toEqual({ thinking: { blockBinding: { prefixMismatchBehavior: 'drop_block' } } })
  }
})

test("only Anthropic's own API is asked to cache by itself", () => {
  const cached = { client: 'anthropic', api: 'https://api.anthropic.com' }
  const call = { modelId: 'claude-haiku-4-5', provider: cached }
  expect(buildAnthropicProviderOptions(...testCall(call))).toEqual({ cacheControl: { type: 'ephemeral' } })
  // The request's own address differs from the provider's, and that alone removes the cache mark.
  const proxied = testCall({ ...call, baseUrl: 'https://proxy.example' })
  expect(buildAnthropicProviderOptions(...proxied)).toEqual({})
})
