/*
 * Checks how a provider id and its configuration lead to an adapter, a manifest and defaults, and
 * how configured models, metadata and capabilities are merged with known ones. Own providers,
 * aliases and built-in ones each take a different path through the registration.
 */
import { expect, test } from 'vitest'
import { registerProvider } from '../providers/index.ts'
import { mergeModels, mergeProviderMetadata } from './manifests.ts'
import { createAnthropicProvider } from './modules/anthropic.ts'
import { resolveFactory } from './modules/index.ts'
import { createOpenAIProvider } from './modules/openAi.ts'
import { createOpenAICompatibleProvider } from './modules/openAiCompatible.ts'
import { resolveProviderRegistrationSync, toGatewayCapabilities } from './registration.ts'

// A client or protocol named in the transport outranks the id, as the first two rows show. The
// last row uses names that every plain object inherits: a lookup that found those would return a
// function that is no adapter, so the general one is expected.
test.each([
  { id: 'anthropic', transport: { client: 'openai' }, factory: createOpenAIProvider },
  { id: 'anthropic', transport: { protocol: 'openai-responses' }, factory: createOpenAIProvider },
  { id: 'mine', transport: { client: 'anthropic' }, factory: createAnthropicProvider },
  { id: 'minimax', transport: { client: 'ai-sdk-community' }, factory: createAnthropicProvider },
  { id: 'openai', transport: undefined, factory: createOpenAIProvider },
  { id: 'constructor', transport: { client: 'toString' }, factory: createOpenAICompatibleProvider },
])('$id with $transport is spoken to by $factory.name', ({ id, transport, factory }) => {
  expect(resolveFactory(id, transport)).toBe(factory)
})

test("a person's own provider is registered with its address, its models and its adapter", () => {
  const provider = {
    id: 'mine',
    name: 'Mine',
    defaultModelId: 'm',
    baseUrl: 'https://mine.example/v1',
    client: 'anthropic',
  }
  // Has to come before the lookup below, which finds the provider through its registered
  // collection. The model's maxTokens comes back as maxOutputTokens.
  registerProvider({
    provider: { ...provider, client: 'anthropic', source: 'file' },
    models: { m: { id: 'm', maxTokens: 9 } },
  })
  expect(resolveProviderRegistrationSync({ providerId: 'mine' })).toMatchObject({
    manifest: { id: 'mine', client: 'anthropic', models: [{ id: 'm', providerId: 'mine', maxOutputTokens: 9 }] },
    defaults: { baseUrl: 'https://mine.example/v1' },
    createProvider: createAnthropicProvider,
  })
})

test('an alias is served by the built-in provider that it names, and built-in ones need nothing', () => {
  const alias = resolveProviderRegistrationSync({ providerId: 'work', routingProviderId: 'anthropic' })
  expect(alias).toMatchObject({
    manifest: { id: 'work', client: 'anthropic', metadata: { routing: {} } },
    defaults: { baseUrl: 'https://api.anthropic.com' },
    createProvider: createAnthropicProvider,
  })
  // The set has a single entry only if every model was moved from the built-in id to the alias.
  expect(new Set(alias?.manifest.models.map(({ providerId }) => providerId))).toEqual(new Set(['work']))
  // Undefined has two reasons here: the built-in provider needs no further registration, and for
  // the unknown id there is nothing to register.
  expect(resolveProviderRegistrationSync({ providerId: 'anthropic' })).toBeUndefined()
  expect(resolveProviderRegistrationSync({ providerId: 'unheard-of' })).toBeUndefined()
})

test('what was configured is laid over what is known', () => {
  const [a, b] = [
    { id: 'a', name: 'A', providerId: 'p' },
    { id: 'b', name: 'B', providerId: 'p' },
  ]
  const manifest = { id: 'p', name: 'P', defaultModelId: 'a', models: [a, b] }
  const models = [
    { id: 'a', name: 'My A' },
    { id: 'c', name: 'C' },
  ]
  // A configured model changes only the fields it names, so "a" keeps its providerId. Known models
  // stay in their places, and a new one is added at the end with the provider id of the manifest.
  expect(mergeModels(manifest, { models })).toEqual([
    { ...a, name: 'My A' },
    b,
    { id: 'c', name: 'C', providerId: 'p' },
  ])

  const promptCache = { format: 'x', routes: [] }
  const reasoning = { format: 'y', routes: [] }
  // The routing entries are merged one level down. Laying one metadata object flatly over the
  // other would lose promptCache.
  expect(mergeProviderMetadata({ routing: { promptCache } }, { routing: { reasoning } })).toEqual({
    routing: { promptCache, reasoning },
  })
  expect(mergeProviderMetadata(undefined, undefined)).toBeUndefined()
})

// Names that the gateway does not know turn into "text", which explains its first place in the
// first row. Elsewhere it is added at the end.
test.each([
  { capabilities: ['streaming', 'tools'], expected: ['text', 'tools'] },
  { capabilities: ['tools', 'audio'], expected: ['tools', 'audio', 'text'] },
  { capabilities: ['structured_output'], expected: ['structured-output', 'text'] },
  { capabilities: [], expected: undefined },
])('the gateway knows $capabilities as $expected', ({ capabilities, expected }) => {
  expect(toGatewayCapabilities(capabilities)).toEqual(expected)
})
