import { CodexModelListError } from '@loomdesk/engine-llms'
import { formatError } from '@loomdesk/engine-shared'
import type { EventEnvelope, EventPayloads } from '@loomdesk/ipc'
import type { Logger } from '../platform/index.ts'
import { enrichContextFromCatalog } from './discovery/catalogModels.ts'
import type { DiscoveredModel, DiscoveryRequest } from './discovery/discoveredModel.ts'
import { type Discovery, discoverModels } from './discovery/discoverModels.ts'
import { explainOutage } from './explainOutage.ts'
import { hasOwnModels } from './modelServices.ts'
import type { ProviderRecord } from './providerRecord.ts'
import type { ProviderStore } from './providerStore.ts'

type RefreshNotice = EventPayloads['provider-models-updated']

interface Needs {
  providers: ProviderStore
  broadcast(event: EventEnvelope<'provider-models-updated'>): void
  log: Pick<Logger, 'warn'>
  /** Milliseconds since the epoch. */
  now(): number
}

interface RefreshResult {
  models: string[]
  refreshedAt: number
}

/** Brings the lists of models up to date. A provider that does not answer keeps the list that it had. */
export class ModelRefresher {
  readonly #needs: Needs
  /** The last refresh of each provider that is being refreshed. It never rejects. */
  readonly #last = new Map<string, Promise<unknown>>()
  /** Gives up what a provider is being asked, by its id. */
  readonly #asking = new Map<string, AbortController>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Asks a provider for its models, and fails with what is wrong with its address or its key. */
  async testConnection(id: string): Promise<{ ok: true; models: number; baseUrl?: string }> {
    const models = await this.#askForModels(id, { isTest: true })
    return { ok: true, models: models.length, baseUrl: this.#needs.providers.requireRecord(id).baseUrl }
  }

  /** Refreshes one provider and tells every interface how it went. */
  refreshProviderModels(id: string): Promise<RefreshResult> {
    return this.#refreshInTurn(id, (notice) => this.#broadcast(notice))
  }

  /** Refreshes a provider that was just saved. Nobody waits any longer for what stood at its earlier address. */
  refreshSavedProvider(id: string): void {
    const asking = this.#asking.get(id)
    if (asking) asking.abort()
    // A failure is reported by an event.
    else this.refreshProviderModels(id).catch(() => {})
  }

  /**
   * Refreshes all providers, one after the other. Belongs behind the window at start-up: nobody may be using the ones
   * that fail, so only the log hears of them.
   */
  refreshAllProviders(signal: AbortSignal): Promise<void> {
    return this.#refreshQuietly(this.#needs.providers.listProviders(), signal)
  }

  /** Refreshes the providers that have never listed any models, which the public catalogue may know by now. */
  refreshUnlistedProviders(signal: AbortSignal): Promise<void> {
    const unlisted = this.#needs.providers.listProviders().filter(({ models }) => !models)
    return this.#refreshQuietly(unlisted, signal)
  }

  async #refreshQuietly(records: readonly ProviderRecord[], signal: AbortSignal): Promise<void> {
    const { log } = this.#needs
    for (const { id, authMode, models = [] } of records) {
      if (signal.aborted) return
      try {
        if (this.#needs.providers.waitsForSignIn(id)) continue
        await this.#refreshInTurn(id, (notice) => notice.ok && this.#broadcast(notice), signal)
      } catch (error) {
        if (signal.aborted) return
        log.warn({ err: error, providerId: id }, 'provider model refresh failed')
        // The sign-in may have ended while the application was closed, and interfaces have asked for it before.
        if (authMode === 'oauth-native') this.#broadcast({ ok: true, providerId: id, models })
      }
    }
  }

  #broadcast(payload: RefreshNotice): void {
    this.#needs.broadcast({ kind: 'provider-models-updated', payload })
  }

  /** Refreshes of one provider follow one another, so that a slow early answer never replaces a later one. */
  #refreshInTurn(id: string, notify: (notice: RefreshNotice) => void, signal?: AbortSignal): Promise<RefreshResult> {
    const refresh = (this.#last.get(id) ?? Promise.resolve()).then(() => this.#refresh(id, notify, signal))
    const end = refresh
      .catch(() => {})
      .finally(() => {
        if (this.#last.get(id) === end) this.#last.delete(id)
      })
    this.#last.set(id, end)
    return refresh
  }

  async #refresh(id: string, notify: (notice: RefreshNotice) => void, signal?: AbortSignal): Promise<RefreshResult> {
    const asking = new AbortController()
    this.#asking.set(id, asking)
    try {
      const result = await this.#readModels(id, signal ? AbortSignal.any([signal, asking.signal]) : asking.signal)
      asking.signal.throwIfAborted()
      notify({ ok: true, providerId: id, models: result.models })
      return result
    } catch (error) {
      // The provider was saved meanwhile, and whoever did that is to hear how it went.
      if (asking.signal.aborted) return this.#refresh(id, (notice) => this.#broadcast(notice), signal)
      // Failures of a deleted provider are not reported.
      if (this.#needs.providers.getProviderRecord(id)) notify({ ok: false, providerId: id, error: formatError(error) })
      throw error
    } finally {
      if (this.#asking.get(id) === asking) this.#asking.delete(id)
    }
  }

  async #readModels(id: string, signal: AbortSignal): Promise<RefreshResult> {
    const { providers, now } = this.#needs
    const listed = await this.#askForModels(id, { signal })
    const { type, catalogId } = providers.requireRecord(id)
    // How much fits into a model on a server of one's own, only that can tell.
    const models = hasOwnModels({ type }) ? listed : await enrichContextFromCatalog(listed, catalogId)
    const report = describeReport(models, now())
    signal.throwIfAborted()
    await providers.updateRecord(id, () => report)
    return { models: report.models, refreshedAt: report.modelsRefreshedAt }
  }

  /** Sessions talk to the address under which the models were found, so it takes the place of the entered one. */
  async #askForModels(id: string, options: Pick<DiscoveryRequest, 'isTest' | 'signal'>): Promise<DiscoveredModel[]> {
    const { providers } = this.#needs
    const record = providers.requireRecord(id)
    const discover = async (refusedKey?: string): Promise<Discovery> => {
      const apiKey = await providers.resolveApiKey(id, refusedKey)
      return discoverModels({ ...options, record, apiKey }).catch((error: unknown) => {
        // The sign-in to a subscription may have another key, or the person hears that it has ended.
        if (refusedKey || !(error instanceof CodexModelListError && error.status === 401)) throw error
        return discover(apiKey)
      })
    }
    const { models, otherAddress } = await discover().catch((error: unknown) => {
      throw explainOutage(error)
    })
    options.signal?.throwIfAborted()
    if (otherAddress) {
      await providers.updateRecord(id, ({ baseUrl }) => (baseUrl === record.baseUrl ? { baseUrl: otherAddress } : {}))
    }
    return models
  }
}

/** What a refresh replaces in a record. */
function describeReport(discovered: readonly DiscoveredModel[], modelsRefreshedAt: number) {
  const collect = <Value>(read: (model: DiscoveredModel) => Value | undefined): Record<string, Value> =>
    Object.fromEntries(
      discovered.flatMap((model) => {
        const value = read(model)
        return value === undefined ? [] : [[model.id, value]]
      }),
    )
  return {
    models: discovered.map(({ id }) => id),
    modelsRefreshedAt,
    modelDisplayNames: collect(({ displayName }) => displayName),
    reportedModelContextWindows: collect(({ contextLength }) => contextLength),
    reportedModelReasoning: collect(
      ({ reasoning, reasoningEfforts }) =>
        reasoning ?? (reasoningEfforts && { effortLevels: reasoningEfforts, canDisableThinking: false }),
    ),
    reportedModelCapabilities: collect(({ capabilities }) => capabilities),
    reportedModelHosts: collect(({ remoteHost }) => remoteHost),
  } satisfies Partial<ProviderRecord>
}
