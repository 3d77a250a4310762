/*
 * Builds the parts that manage Ollama models once and lets sessions, agent tools and IPC channels
 * share them. A download that an agent starts is therefore the same one that the channels report
 * and cancel. Whichever part changes the models of a server calls `modelsChanged`, which
 * broadcasts the change and has the provider asked anew. Opening does not resume earlier
 * downloads: the caller does that with `start`, and ends everything with `dispose`.
 */
import { hubUrl, ollamaChannels, registryHost } from '@loomdesk/ipc/areas/ollama'
import { serve } from '../ipc/index.ts'
import type { World } from '../world/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { ModelReadiness } from './modelReadiness.ts'
import { huggingFaceQuantizations, modelExists, searchHuggingFace } from './modelSources.ts'
import { OllamaCatalogStore } from './ollamaCatalogStore.ts'
import { createOllamaPullStore } from './ollamaPullStore.ts'
import { resolveOllamaEndpoint } from './ollamaRequests.ts'
import { createOllamaService } from './ollamaService.ts'
import { OllamaSourceStore, unknownSource } from './ollamaSourceStore.ts'
import { createOllamaTools } from './ollamaTools.ts'
import { createOllamaUploadService } from './ollamaUploadService.ts'

interface Needs extends World {
  /** Asks a provider anew for its models. */
  refreshProviderModels(providerId: string): Promise<unknown>
}

/** Opens what manages the models of the person's Ollama servers. */
export function openOllama({ refreshProviderModels, ...world }: Needs) {
  const { broadcast, config, log, providers } = world
  // Looks the endpoint up at each call, so that no part holds on to one that has since changed.
  const resolveEndpoint = (providerId: string) => resolveOllamaEndpoint(providers, providerId)
  // Broadcasts at once and does not wait for the refresh. The models have already changed on the
  // server by then, so a failed refresh is only logged and does not fail the pull, upload or
  // removal behind it.
  const modelsChanged = (payload: { providerId: string }) => {
    broadcast({ kind: 'ollama-models-changed', payload })
    refreshProviderModels(payload.providerId).catch((error: unknown) => {
      log.warn({ err: error, ...payload }, 'Ollama provider model refresh failed')
    })
  }
  const service = createOllamaService({
    resolveEndpoint,
    modelsChanged,
    broadcast: (payload) => broadcast({ kind: 'ollama-pull', payload }),
    pullStore: createOllamaPullStore(world),
    log,
  })
  const uploads = createOllamaUploadService({
    resolveEndpoint,
    modelsChanged,
    broadcast: (payload) => broadcast({ kind: 'ollama-upload', payload }),
  })
  // Takes the same service as the tools and channels, and reports its changes in the same way.
  const readiness = new ModelReadiness({ ...world, service, modelsChanged })
  const sources = new OllamaSourceStore(world)
  const catalog = new OllamaCatalogStore(world)
  // Reads the address of the hub at each search, so a changed setting counts without a restart.
  // The agent tool and the channel both search through this.
  const search = (query: string) => searchHuggingFace(query, config.get(hubUrl))

  const sessionModule: SessionModule = {
    // Stopping and closing a session both end the wait for its model, so that no loading goes on
    // for a session that is gone.
    readyModel: (sessionId) => readiness.ready(sessionId),
    beforeStop: (sessionId) => readiness.stop(sessionId),
    close: (sessionId) => readiness.stop(sessionId),
    extensions: (sessionId) => [
      {
        name: 'local-models',
        hooks: {
          // Agents that it delegates to may use other models.
          beforeModel: async ({ snapshot, request }) =>
            snapshot.parentAgentId ? undefined : readiness.checkRequest(sessionId, request),
        },
      },
    ],
    // Each call builds new tools, but over the one service, so a session also sees the downloads
    // that another has started. The arrow function keeps `providers` as the `this` of the method.
    tools: () => createOllamaTools({ service, listProviders: () => providers.listProviders(), searchCatalog: search }),
  }
  const channels = serve(ollamaChannels, {
    'ollama:status': ({ providerId }) => service.status(providerId),
    'ollama:list': ({ providerId }) => service.list(providerId),
    'ollama:show': ({ providerId, model }) => service.show(providerId, model),
    'ollama:load': ({ providerId, model }) => service.load(providerId, model),
    'ollama:unload': ({ providerId, model }) => service.unload(providerId, model),
    'ollama:remove': ({ providerId, model }) => service.remove(providerId, model),
    'ollama:pull': ({ providerId, model }) => service.pull(providerId, model),
    'ollama:cancelPull': ({ providerId, model }) => service.cancelPull(providerId, model),
    'ollama:pulls': () => service.activePulls(),
    'ollama:exists': ({ sourceId, model }) => {
      // An unknown source fails here, before a registry is asked.
      const source = sources.get(sourceId)
      if (!source) throw unknownSource(sourceId)
      return modelExists(source, model, config.get(registryHost))
    },
    'ollama:search': ({ query }) => search(query),
    'ollama:quantizations': ({ repo }) => huggingFaceQuantizations(repo, config.get(hubUrl)),
    'ollama:sources': () => sources.list(),
    'ollama:saveSource': async (source) => {
      // The change is awaited before the list is read, since the answer must already show it. The
      // caller can then replace its whole list, as after hiding or deleting a source.
      await sources.save(source)
      return sources.list()
    },
    'ollama:hideSource': async ({ id, hidden }) => {
      await sources.setHidden(id, hidden)
      return sources.list()
    },
    'ollama:deleteSource': async ({ id }) => {
      await sources.delete(id)
      return sources.list()
    },
    'ollama:catalog': () => catalog.list(),
    'ollama:catalogAdd': (entry) => catalog.add(entry),
    'ollama:catalogRemove': ({ name }) => catalog.remove(name),
    'ollama:catalogReorder': ({ names }) => catalog.reorder(names),
    'ollama:upload': (upload) => uploads.upload(upload),
    'ollama:cancelUpload': ({ providerId, model }) => uploads.cancel(providerId, model),
    'ollama:uploads': () => uploads.active(),
    'ollama:loading': ({ sessionId }) => readiness.find(sessionId),
  })
  return {
    settings: [registryHost, hubUrl],
    channels,
    sessionModule,
    /** Has a model in memory before an agent uses it, which tells how much of a conversation it can read. */
    readyModel: (choice: { providerId: string; modelId: string }, signal: AbortSignal) =>
      readiness.readyModel(choice, signal),
    // Takes up the downloads that an earlier run left unfinished.
    start: () => service.resumePending(),
    dispose() {
      // Goes before the service, which it uses.
      readiness.dispose()
      uploads.dispose()
      service.dispose()
    },
  }
}
