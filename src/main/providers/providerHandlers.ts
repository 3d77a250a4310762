/*
 * Binds the provider and model channels to the services that do the work. Reads come from the
 * store or are worked out from one of its records, while saving and deleting go through the change
 * service, which sees to the follow-up itself. The setters for single model settings write through
 * the store directly, so a local wrapper announces the resulting models for them.
 */
import { modelChannels, providerChannels, type ProviderModelCache } from '@loomdesk/ipc/areas/provider'
import { serve } from '../ipc/index.ts'
import { resolveProviderCapabilities } from './adapterCapabilities.ts'
import { describeModelCache } from './modelOptions.ts'
import type { ModelRefresher } from './modelRefresher.ts'
import { engineIdForRecord } from './modelServices.ts'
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
import type { ProviderChanges } from './providerChanges.ts'
import type { ProviderSignIn } from './providerSignIn.ts'
import type { ProviderStore } from './providerStore.ts'

interface ProviderHandlerNeeds {
  providers: ProviderStore
  refresher: ModelRefresher
  changes: ProviderChanges
  signIn: ProviderSignIn
  /**
   * The key has to be passed even where there is nothing to call, so leaving it out is a type
   * error.
   */
  onModelsHidden: (() => Promise<void>) | undefined
}

/**
 * An upsert comes in two shapes. Input that has the key `catalogId` is a pick from the catalogue
 * and is turned into ordinary provider input first; an unknown catalogue id throws there, before
 * anything is saved.
 */
export function buildProviderHandlers(needs: ProviderHandlerNeeds) {
  const { providers, refresher, changes, signIn, onModelsHidden } = needs
  // Takes work that has already begun and announces the models of the cache it yields. If the work
  // fails, the error reaches the caller and nothing is announced.
  const change = async (providerId: string, work: Promise<ProviderModelCache>) => {
    const cache = await work
    changes.announce(providerId, cache.models)
    return cache
  }
  return serve(
    { ...providerChannels, ...modelChannels },
    {
      'provider:list': () => providers.listProviders().map((record) => providers.summarize(record)),
      'provider:catalog': () => providerCatalog(),
      'provider:upsert': (input) => changes.save('catalogId' in input ? catalogEntryToUpsert(input) : input),
      'provider:delete': ({ id }) => changes.remove(id),
      'provider:test': ({ id }) => refresher.testConnection(id),
      'provider:refreshModels': ({ id }) => refresher.refreshProviderModels(id),
      'provider:oauthStatus': ({ id }) => signIn.getAccount(id),
      'provider:oauthLogin': ({ id }) => signIn.oauthLogin(id),
      'provider:deviceAuthStart': ({ id }) => signIn.deviceAuthStart(id),
      'provider:deviceAuthPoll': ({ id, loginId }) => signIn.deviceAuthPoll(id, loginId),
      'provider:deviceAuthCancel': ({ id, loginId }) => signIn.cancel(id, loginId),
      'provider:capabilities': ({ providerId }) =>
        resolveProviderCapabilities(engineIdForRecord(providers.requireRecord(providerId))),
      'provider:cachedModels': ({ id }) => describeModelCache(providers.requireRecord(id)),
      'provider:modelOptions': () => providers.listModelOptions(),
      'provider:allModelOptions': () => providers.listModelOptions({ includeHidden: true }),
      'provider:setHiddenModels': async ({ id, hidden }) => {
        const cache = await change(id, setHiddenModels(providers, id, hidden))
        // Runs after the hidden list is stored and announced. It is not awaited, so the answer
        // does not wait for it.
        void onModelsHidden?.()
        return cache
      },
      'provider:setModelAlias': (input) => change(input.id, setModelAlias(providers, input)),
      'provider:setModelContext': (input) => change(input.id, setModelContext(providers, input)),
      'provider:setModelThinking': (input) => change(input.id, setModelThinking(providers, input)),
      'provider:setModelPricing': (input) => change(input.id, setModelPricing(providers, input)),
      'provider:setModelVision': (input) => change(input.id, setModelVision(providers, input)),
      'provider:setModelMaxSubagents': (input) => change(input.id, setModelMaxSubagents(providers, input)),
      'model:capabilities': ({ modelId, providerId = '' }) => providers.resolveModelCapabilities(providerId, modelId),
    },
  )
}
