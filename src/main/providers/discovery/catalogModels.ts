import { BUILTIN_SPECS, getModelsForProvider } from '@loomdesk/engine-llms'
import type { DiscoveredModel } from './discoveredModel.ts'

/** The models that the engine knows of a provider, for one that cannot be asked. */
export async function discoverFromCatalog(engineProviderId: string): Promise<DiscoveredModel[]> {
  const models = Object.values(await getModelsForProvider(engineProviderId))
  if (models.length === 0) {
    throw new Error(
      `The engine has no catalog models for provider "${engineProviderId}". This is a wiring bug, not a transient failure.`,
    )
  }
  return models.map(({ id, name, contextWindow }) => ({ id, displayName: name, contextLength: contextWindow }))
}

/** Fills in the context windows that a provider does not publish, as far as any provider of the catalogue knows them. */
export async function enrichContextFromCatalog(
  models: readonly DiscoveredModel[],
  preferredProviderId?: string,
): Promise<DiscoveredModel[]> {
  const others = BUILTIN_SPECS.map(({ id }) => id).filter((id) => id !== preferredProviderId)
  const providerIds = preferredProviderId === undefined ? others : [preferredProviderId, ...others]
  const known = new Map<string, number>()
  for (const listed of await Promise.all(providerIds.map(getModelsForProvider))) {
    for (const [id, { contextWindow }] of Object.entries(listed)) {
      if (contextWindow && !known.has(id)) known.set(id, contextWindow)
    }
  }
  return models.map((model) => ({ ...model, contextLength: model.contextLength ?? known.get(model.id) }))
}
