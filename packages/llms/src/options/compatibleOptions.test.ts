/*
 * Checks which generic reasoning options a call gets from `buildCompatibleProviderOptions`, and
 * which thinking config a Gemini model gets. Each table row becomes a request through `testCall`,
 * and the result is compared as a whole, so an option too many fails as well as one too few.
 */
import { expect, test } from 'vitest'
import { createAnthropicRoutingMetadata } from '../reasoning/index.ts'
import { testCall } from '../request/testCall.fixture.ts'
import { buildCompatibleProviderOptions } from './compatibleOptions.ts'
import { buildGeminiThinkingConfig } from './geminiThinking.ts'

const thinking = { enabled: true, effort: 'medium' }
/**
 * Empties the cache routes only. The Claude rows that use it still find a reasoning route.
 */
const routed = { metadata: createAnthropicRoutingMetadata({ promptCacheRoutes: [] }) }
/**
 * The reverse: a cache route that matches and no reasoning route. That makes `holdsBackReasoning`
 * true, so of all the controls only the cache mark is left.
 */
const qwenCache = {
  metadata: createAnthropicRoutingMetadata({
    promptCacheRoutes: [{ matcher: 'model-family', family: 'qwen' }],
    reasoningRoutes: [],
  }),
}

// In the row with the older Claude, the budget of 5000 is half of 10_001, rounded down.
test.each([
  [
    'a plain model gets every generic control',
    {},
    {},
    {
      thinking: { type: 'adaptive' },
      effort: 'medium',
      reasoningEffort: 'medium',
      reasoningSummary: 'auto',
    },
  ],
  ['unless a rule takes them over', {}, { genericThinking: true, genericEffort: true }, {}],
  [
    'an adaptive Claude with a route gets its effort',
    { modelId: 'claude-sonnet-5', provider: routed },
    {},
    {
      thinking: { type: 'adaptive' },
      effort: 'medium',
      reasoningEffort: 'medium',
      reasoning: { enabled: true, effort: 'medium' },
    },
  ],
  [
    'an older Claude with a route gets its budget',
    { modelId: 'claude-haiku-4-5', maxTokens: 10_001, provider: routed },
    {},
    { reasoning: { enabled: true, max_tokens: 5000 } },
  ],
  [
    'a cached Qwen without a route gets no reasoning',
    { family: 'qwen', provider: qwenCache },
    {},
    { cache_control: { type: 'ephemeral' } },
  ],
])('%s', (_name, call, suppressions, expected) => {
  // `reasoning` comes last, so every row asks for the same medium effort.
  const [request, context] = testCall({ ...call, reasoning: thinking })
  const target = 'openai-compatible'
  const options = buildCompatibleProviderOptions({ request, context, target, suppressions })
  // The target adds `strictJsonSchema` whatever the model, so the rows leave it out.
  expect(options).toEqual({ strictJsonSchema: false, ...expected })
})

// The Gemini 3 rows expect levels and the 2.5 rows budgets, so a budget alone gives a 3.1 model no
// config. For 2.5 Flash a budget goes before an effort: 5 wins over "high". Turning thinking off
// still leaves 2.5 Pro 128 tokens, where Flash goes down to 0.
test.each([
  ['gemini-3-flash-preview', { enabled: false, effort: 'high' }, { thinkingLevel: 'minimal', includeThoughts: false }],
  ['gemini-3.1-pro-preview', { enabled: false }, { thinkingLevel: 'low', includeThoughts: false }],
  ['gemini-3.1-pro-preview', { effort: 'high' }, { thinkingLevel: 'high', includeThoughts: true }],
  ['gemini-3.1-pro-preview', { budgetTokens: 5 }, undefined],
  ['gemini-2.5-pro', { enabled: false }, { thinkingBudget: 128, includeThoughts: false }],
  ['gemini-2.5-flash', { enabled: false }, { thinkingBudget: 0, includeThoughts: false }],
  ['gemini-2.5-flash', { budgetTokens: 5, effort: 'high' }, { thinkingBudget: 5, includeThoughts: true }],
  ['gemini-2.5-flash', { effort: 'low' }, { thinkingBudget: 1024, includeThoughts: true }],
  ['gemini-2.5-flash', { effort: 'xhigh' }, undefined],
])('%s with reasoning %o', (modelId, reasoning, expected) => {
  const [request] = testCall({ modelId, reasoning })
  expect(buildGeminiThinkingConfig({ request })).toEqual(expected)
})
