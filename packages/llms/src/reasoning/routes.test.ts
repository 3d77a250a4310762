/*
 * Checks how a provider's metadata, adapter and address, together with a model's id, family and
 * capabilities, decide which routes apply. Most tests build a request and context with testCall
 * and pass them to the resolvers; one calls modelRouteMatches directly. For caching, declared
 * routing goes before promptCacheStrategy, and that goes before the adapter.
 */
import { expect, test } from 'vitest'
import type { ModelRoute, ProviderMetadata } from '../request/index.ts'
import {
  createAnthropicRoutingMetadata,
  isProviderBaseOrigin,
  modelRouteMatches,
  providerReasoningRouteMatches,
  resolvePromptCacheRoute,
  resolveReasoningRoute,
} from './index.ts'
import { testCall } from '../request/testCall.fixture.ts'

const claude = { modelId: 'claude-sonnet-5' }
const qwenRoute: ModelRoute = { matcher: 'model-family', family: 'qwen' }
const automatic = { promptCacheStrategy: 'anthropic-automatic' }

// A row without cache or reasoning expects undefined there. In the first row the strategy alone
// would let Claude cache, but the declared list names only Qwen, so nothing matches. A foreign
// format ends the search too, with no way back to the strategy. Qwen is routed by family when it
// has one, otherwise by its id as written.
test.each<{ name: string; metadata?: ProviderMetadata; model: object; cache?: ModelRoute; reasoning?: ModelRoute }>([
  {
    name: 'declared routes count alone',
    metadata: { ...automatic, ...createAnthropicRoutingMetadata({ promptCacheRoutes: [qwenRoute] }) },
    model: claude,
    reasoning: { matcher: 'anthropic-compatible' },
  },
  {
    name: 'another format means neither',
    metadata: {
      ...automatic,
      routing: { promptCache: { format: 'x', routes: [qwenRoute] }, reasoning: { format: 'x', routes: [] } },
    },
    model: claude,
  },
  {
    name: 'a provider like Anthropic serves Claude',
    metadata: automatic,
    model: claude,
    cache: { matcher: 'anthropic-compatible' },
    reasoning: { matcher: 'anthropic-compatible' },
  },
  {
    name: 'and caches Qwen',
    metadata: automatic,
    model: { modelId: 'Qwen-Plus' },
    cache: { matcher: 'model-id', modelId: 'Qwen-Plus' },
  },
  {
    name: 'known by its family',
    metadata: automatic,
    model: { family: 'qwen3' },
    cache: { matcher: 'model-family', family: 'qwen3' },
  },
  { name: 'but nothing else', metadata: automatic, model: { modelId: 'gpt-6-sol' } },
  { name: 'a provider that says nothing gets neither', model: claude },
])('$name', ({ metadata, model, cache, reasoning }) => {
  const call = testCall({ ...model, provider: { metadata } })
  expect(resolvePromptCacheRoute(...call)).toEqual(cache)
  expect(resolveReasoningRoute(...call)).toEqual(reasoning)
})

test("people's own provider with the Anthropic adapter is treated like Anthropic's", () => {
  // No metadata is given, so there is no strategy and the client decides. A strategy with another
  // value would outweigh the client.
  const call = testCall({ ...claude, provider: { client: 'anthropic' } })
  expect(resolvePromptCacheRoute(...call)).toBeDefined()
  expect(resolveReasoningRoute(...call)).toBeDefined()
})

test('a route names its models by family, id and what they can do', () => {
  // Trimmed and in small letters this is 'qwq-32b', which counts as Qwen's lineage; a wanted
  // family other than 'qwen' must be equal.
  expect(modelRouteMatches(qwenRoute, { family: ' QwQ-32B ' })).toBe(true)
  expect(modelRouteMatches(qwenRoute, {})).toBe(false)
  expect(modelRouteMatches({ matcher: 'model-id', modelId: 'M1' }, { modelId: ' m1' })).toBe(true)
  // Blank ids normalize to undefined, and two missing ids must not count as a match.
  expect(modelRouteMatches({ matcher: 'model-id', modelId: '' }, { modelId: '' })).toBe(false)

  // The id alone would match, so only the missing capability can cause the first refusal.
  const demanding: ModelRoute = { matcher: 'anthropic-compatible', requiredCapability: 'reasoning' }
  expect(modelRouteMatches(demanding, { ...claude, capabilities: ['text'] })).toBe(false)
  expect(modelRouteMatches(demanding, { ...claude, capabilities: ['reasoning'] })).toBe(true)
})

test('a provider can declare a reasoning format of its own', () => {
  // No model id is passed, so the first expectation relies on testCall filling in one that matches
  // 'm'.
  const routing = { reasoning: { format: 'own', routes: [{ matcher: 'model-id', modelId: 'm' } as const] } }
  const call = testCall({ provider: { metadata: { routing } } })
  expect(providerReasoningRouteMatches('own', ...call)).toBe(true)
  expect(providerReasoningRouteMatches('anthropic-thinking', ...call)).toBe(false)
})

// Parsing drops the path and the capitals' effect, and undefined falls back to the provider's api.
// The third address begins with the origin's text, but its host is longer, so comparing whole
// origins rejects it. The last cannot be parsed and is compared as text.
test.each([
  ['https://API.anthropic.com/v1/', true],
  [undefined, true],
  ['https://api.anthropic.com.evil.example', false],
  ['not an address', false],
])('requests to %s go to the origin: %s', (baseUrl, expected) => {
  const [, context] = testCall({ baseUrl, provider: { api: 'https://api.anthropic.com' } })
  expect(isProviderBaseOrigin(context, 'https://api.anthropic.com')).toBe(expected)
})
