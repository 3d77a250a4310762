/*
 * Checks how built-in providers are described and how models added at run time are laid over them.
 * The tests share one registry, because it lives in the module and is never reset, so what one
 * test registers is still there for the next. They therefore work on different providers, and the
 * catalogue test reads the known model before it publishes anything.
 */
import { expect, test } from 'vitest'
import {
  BUILTIN_PROVIDER_MAP,
  BUILTIN_SPECS,
  buildInitialRegistry,
  getImmutableModelContext,
  getModelsForProvider,
  findProviderModel,
  getProviderCollectionSync,
  inferClient,
  inferProtocol,
  registerCatalogModels,
  registerCustomModels,
  registerProvider,
  toManifest,
  toModelCollection,
  toRuntimeCapabilities,
} from './index.ts'

// Each function ignores the field that it would itself infer. In the first row the client "openai"
// decides the protocol, yet `inferClient` looks only at protocol and family and answers
// "anthropic".
test.each([
  [{ family: 'anthropic', client: 'openai' as const }, 'openai-responses', 'anthropic'],
  [{ family: 'anthropic', protocol: 'openai-responses' as const }, 'anthropic', 'openai'],
  [{ family: 'gemini-cli' }, 'gemini', 'ai-sdk-community'],
  [{ family: 'sap-ai-core' }, 'openai-chat', 'ai-sdk-community'],
  [{ family: 'bedrock' }, 'anthropic', 'bedrock'],
  [{ family: 'new' }, 'openai-chat', 'openai-compatible'],
])('%o speaks %s through %s', (spec, protocol, client) => {
  expect([inferProtocol(spec), inferClient(spec)]).toEqual([protocol, client])
})

test('every built-in provider offers its default model', () => {
  for (const { id } of BUILTIN_SPECS) {
    const manifest = BUILTIN_PROVIDER_MAP.get(id)?.manifest
    expect(manifest?.models.map((model) => model.id)).toContain(manifest?.defaultModelId)
    expect(manifest?.models.every((model) => model.providerId === id)).toBe(true)
  }
})

test('a provider without listed models still has one', () => {
  const spec = { id: 'x', name: 'X', family: 'openai-compatible' }
  // With a default model but no listed ones, the collection is filled with fallback data. Without
  // either, only the manifest gets a model.
  expect(toModelCollection({ ...spec, defaultModelId: 'm' }).models).toMatchObject({ m: { contextWindow: 128_000 } })
  expect(toManifest(spec).models).toEqual([{ id: 'default', name: 'default', providerId: 'x', capabilities: ['text'] }])
})

test('people add providers and models without changing the built-in ones', async () => {
  registerCustomModels('anthropic', { 'claude-sonnet-5': { id: 'claude-sonnet-5', name: 'Mine' }, own: { id: 'own' } })
  const models = await getModelsForProvider('anthropic')
  expect(models['claude-sonnet-5']?.name).toBe('Mine')
  // Custom models are spread over the built-in ones, so a replaced id keeps its place and a new
  // one goes to the end.
  expect(Object.keys(models).at(-1)).toBe('own')
  expect(getProviderCollectionSync('anthropic')?.models).not.toHaveProperty('own')

  const provider = { id: 'added', name: 'Added', defaultModelId: 'm', source: 'file' as const }
  registerProvider({ provider, models: { m: { id: 'm' } } })
  expect(await getModelsForProvider('added')).toEqual({ m: { id: 'm' } })
  expect(await getModelsForProvider('unknown')).toEqual({})
  // A plain lookup would find the `constructor` that every ordinary object inherits.
  expect(await getModelsForProvider('constructor')).toEqual({})
  expect(buildInitialRegistry().has('added')).toBe(false)
})

function publish(pricing: object): void {
  registerCatalogModels({
    deepseek: { 'deepseek-flash': { id: 'deepseek-flash', pricing }, next: { id: 'next', contextWindow: 5 } },
    lmstudio: { mine: { id: 'mine' } },
  })
}

test('a published catalogue adds models and prices, and leaves what it does not know', () => {
  const known = findProviderModel('deepseek', 'deepseek-flash')
  expect(known?.pricingWindows).toHaveLength(2)
  // The same input price and no output price: the output is filled in from the known model, so the
  // prices count as unchanged and the windows stay.
  publish({ input: known?.pricing?.input })
  expect(findProviderModel('deepseek', 'deepseek-flash')).toEqual(known)
  expect(findProviderModel('deepseek', 'next')).toEqual({ id: 'next', contextWindow: 5 })
  // The address of this provider begins with "http:", so the catalogue passes it over.
  expect(findProviderModel('lmstudio', 'mine')).toBeUndefined()
  // Completed from the built-in model again, not from the first publication. The new input price
  // drops the windows, while the other known prices remain.
  publish({ input: 7 })
  const { pricing, pricingWindows } = findProviderModel('deepseek', 'deepseek-flash') ?? {}
  expect({ pricing, pricingWindows }).toEqual({ pricing: { ...known?.pricing, input: 7 }, pricingWindows: undefined })
  // Names from outside are no properties of an object.
  expect(findProviderModel('deepseek', 'constructor')).toBeUndefined()
})

test('the window of a model is known without its provider', () => {
  expect(getImmutableModelContext('claude-haiku-4-5')).toEqual({ contextWindow: 200_000 })
  expect(getImmutableModelContext('unknown')).toBeUndefined()
})

test('the runtime hears only of capabilities that it asks about', () => {
  expect(toRuntimeCapabilities(['images', 'tools', 'oauth'])).toEqual(['tools', 'oauth'])
  expect(toRuntimeCapabilities([])).toBeUndefined()
})
