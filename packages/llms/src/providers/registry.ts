import type { ModelMap } from '../catalog/index.ts'
import { BUILTIN_PROVIDER_COLLECTION_LIST } from './builtinProviders.ts'
import type { ModelCollection } from './providerSpec.ts'

/** The providers of this process: the built-in ones and those that people's settings add. */
const registry = buildInitialRegistry()

/** Models that people added to a provider without describing the provider itself. */
const CUSTOM_MODELS = new Map<string, ModelMap>()

/** By model. Where several providers list a model, the first one counts. */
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
}

export function getProviderCollectionSync(providerId: string): ModelCollection | undefined {
  return registry.get(providerId)
}

/** Models registered again take the place of those with the same ids. */
export function registerCustomModels(providerId: string, models: Readonly<ModelMap>): void {
  CUSTOM_MODELS.set(providerId, { ...CUSTOM_MODELS.get(providerId), ...models })
}

/** Built-in and custom models by their ids. Callers must not change the answer. */
export async function getModelsForProvider(providerId: string): Promise<Readonly<ModelMap>> {
  const models = registry.get(providerId)?.models ?? {}
  const customModels = CUSTOM_MODELS.get(providerId)
  return customModels ? { ...models, ...customModels } : models
}

/** The models of every built-in provider, by provider. */
export function getBuiltinProviderModels(): Readonly<Record<string, Readonly<ModelMap>>> {
  return Object.fromEntries(BUILTIN_PROVIDER_COLLECTION_LIST.map(({ provider, models }) => [provider.id, models]))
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
