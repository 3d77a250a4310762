import { modelChannels, providerChannels } from '@loomdesk/ipc/areas/provider'
import { serve } from '../ipc/index.ts'
import { resolveProviderCapabilities } from './adapterCapabilities.ts'
import type { CatalogLoader } from './catalogLoader.ts'
import { describeModelCache } from './modelOptions.ts'
import type { ModelRefresher } from './modelRefresher.ts'
import {
  setHiddenModels,
  setModelAlias,
  setModelContext,
  setModelMaxSubagents,
  setModelPricing,
  setModelThinking,
  setModelVision,
} from './modelSettings.ts'
import { catalogEntryToUpsert, providerCatalog } from './providerCatalog.ts'
import type { ProviderStore } from './providerStore.ts'

interface ProviderHandlerNeeds {
  providers: ProviderStore
  refresher: ModelRefresher
  catalog: CatalogLoader
}

export function buildProviderHandlers({ providers, refresher, catalog }: ProviderHandlerNeeds) {
  return serve(
    { ...providerChannels, ...modelChannels },
    {
      'provider:list': () => providers.listProviders().map((record) => providers.summarize(record)),
      'provider:catalog': () => providerCatalog(),
      'provider:upsert': async (input) => {
        const summary = await providers.upsertProvider('catalogId' in input ? catalogEntryToUpsert(input) : input)
        refresher.refreshSavedProvider(summary.id)
        catalog.start()
        return summary
      },
      'provider:delete': ({ id }) => providers.deleteProvider(id),
      'provider:test': ({ id }) => refresher.testConnection(id),
      'provider:refreshModels': ({ id }) => refresher.refreshProviderModels(id),
      'provider:capabilities': ({ providerId }) =>
        resolveProviderCapabilities(providers.requireRecord(providerId).type),
      'provider:cachedModels': ({ id }) => describeModelCache(providers.requireRecord(id)),
      'provider:modelOptions': () => providers.listModelOptions(),
      'provider:allModelOptions': () => providers.listModelOptions({ includeHidden: true }),
      'provider:setHiddenModels': ({ id, hidden }) => setHiddenModels(providers, id, hidden),
      'provider:setModelAlias': (input) => setModelAlias(providers, input),
      'provider:setModelContext': (input) => setModelContext(providers, input),
      'provider:setModelThinking': (input) => setModelThinking(providers, input),
      'provider:setModelPricing': (input) => setModelPricing(providers, input),
      'provider:setModelVision': (input) => setModelVision(providers, input),
      'provider:setModelMaxSubagents': (input) => setModelMaxSubagents(providers, input),
      'model:capabilities': ({ modelId, providerId = '' }) => providers.resolveModelCapabilities(providerId, modelId),
    },
  )
}
