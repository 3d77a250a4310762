import { type ModelInfo, withoutUndefined } from '@loomdesk/engine-shared'
import { type ModelMap, resolveProviderModelCatalogKeys } from '../catalog/index.ts'
import { BUILTIN_PROVIDER_COLLECTION_LIST, BUILTIN_PROVIDER_MAP } from './builtinProviders.ts'
import type { ModelCollection } from './providerSpec.ts'

/** The providers of this process: the built-in ones and those that people's settings add. */
const registry = buildInitialRegistry()

/** Models that were added to a provider without describing the provider itself. */
const CUSTOM_MODELS = new Map<string, ModelMap>()

/** The models of every provider, built anew after a change. */
let knownModels: Readonly<Record<string, Readonly<ModelMap>>> | undefined

/** The context windows of the built-in models. Where several providers list a model, the first one counts. */
const contextWindows = new Map(
  BUILTIN_PROVIDER_COLLECTION_LIST.toReversed().flatMap(({ models }) =>
    Object.entries(models).flatMap(([id, { contextWindow }]) =>
      contextWindow === undefined ? [] : [[id, contextWindow]],
    ),
  ),
)

/** Copies, so that no later change reaches the built-in tables. */
export function buildInitialRegistry(): Map<string, ModelCollection> {
  return new Map(
    BUILTIN_PROVIDER_COLLECTION_LIST.map(({ provider, models }) => [
      provider.id,
      {
        provider: { ...provider },
        models: Object.fromEntries(Object.entries(models).map(([id, info]) => [id, { ...info }])),
      },
    ]),
  )
}

export function registerProvider(collection: ModelCollection): void {
  registry.set(collection.provider.id, collection)
  knownModels = undefined
}

export function getProviderCollectionSync(providerId: string): ModelCollection | undefined {
  return registry.get(providerId)
}

export function isBuiltInProviderId(providerId: string): boolean {
  return BUILTIN_PROVIDER_MAP.has(providerId)
}

/** Models registered again take the place of those with the same ids. */
export function registerCustomModels(providerId: string, models: Readonly<ModelMap>): void {
  CUSTOM_MODELS.set(providerId, { ...CUSTOM_MODELS.get(providerId), ...models })
  knownModels = undefined
}

/** Adds the models of a public catalogue to the built-in providers. What it leaves open stays as it was known. */
export function registerCatalogModels(catalog: Readonly<Record<string, ModelMap>>): void {
  for (const { provider, models } of BUILTIN_PROVIDER_COLLECTION_LIST) {
    // The catalogue knows nothing about local servers.
    if (provider.baseUrl?.startsWith('http:')) continue
    const published = resolveProviderModelCatalogKeys(provider.id)
      .map((key) => catalog[key])
      .find(Boolean)
    if (!published) continue
    const completed = Object.entries(published).map(([id, info]) => [id, complete(info, findOwn(models, id))])
    registerCustomModels(provider.id, Object.fromEntries(completed))
  }
}

/** Built-in and custom models by their ids. Callers must not change the answer. */
export async function getModelsForProvider(providerId: string): Promise<Readonly<ModelMap>> {
  return findOwn(getKnownModels(), providerId) ?? {}
}

/** The models of every provider, built-in and custom. The same object as long as nothing has changed. */
export function getKnownModels(): Readonly<Record<string, Readonly<ModelMap>>> {
  knownModels ??= joinModels()
  return knownModels
}

function joinModels() {
  const providerIds = new Set([...registry.keys(), ...CUSTOM_MODELS.keys()])
  return Object.fromEntries(
    [...providerIds].map((id) => [id, { ...registry.get(id)?.models, ...CUSTOM_MODELS.get(id) }]),
  )
}

export function findProviderModel(providerId: string, modelId: string): ModelInfo | undefined {
  return findOwn(findOwn(getKnownModels(), providerId), modelId)
}

/** The context window of a model that a built-in provider lists. Cheap enough to be asked for thousands of models. */
export function getImmutableModelContext(modelId: string): { contextWindow: number } | undefined {
  const contextWindow = contextWindows.get(modelId)
  return contextWindow === undefined ? undefined : { contextWindow }
}

/** The provider capabilities that the runtime asks about, or nothing when there are none. */
export function toRuntimeCapabilities(capabilities: readonly string[] = []): string[] | undefined {
  const known = capabilities.filter((capability) =>
    ['reasoning', 'prompt-cache', 'tools', 'oauth'].includes(capability),
  )
  return known.length > 0 ? known : undefined
}

function complete(published: ModelInfo, known: ModelInfo | undefined): ModelInfo {
  const pricing = published.pricing || known?.pricing ? { ...known?.pricing, ...published.pricing } : undefined
  const hasSamePrice = pricing?.input === known?.pricing?.input && pricing?.output === known?.pricing?.output
  // The hours of an earlier price hold no longer.
  const pricingWindows = hasSamePrice ? known?.pricingWindows : undefined
  return withoutUndefined({ ...known, ...published, pricing, pricingWindows })
}

/** Ids come from outside, and "constructor" may be one. */
function findOwn<Value>(map: Readonly<Record<string, Value>> | undefined, id: string): Value | undefined {
  return map && Object.hasOwn(map, id) ? map[id] : undefined
}
