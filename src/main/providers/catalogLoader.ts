import { setTimeout as delay } from 'node:timers/promises'
import { loadModelCatalog, MODEL_CATALOG_URL, registerCatalogModels } from '@loomdesk/engine-llms'
import type { EventEnvelope } from '@loomdesk/ipc'
import { modelCatalogUrl } from '@loomdesk/ipc/areas/provider'
import type { ConfigStore, Logger } from '../platform/index.ts'
import type { ModelRefresher } from './modelRefresher.ts'
import type { ProviderStore } from './providerStore.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

interface Needs {
  config: ConfigStore
  providers: ProviderStore
  refresher: Pick<ModelRefresher, 'refreshUnlistedProviders'>
  broadcast(event: EventEnvelope<'provider-models-updated'>): void
  log: Pick<Logger, 'info'>
  /** Resolves after so many milliseconds. */
  wait?(milliseconds: number, signal: AbortSignal): Promise<void>
}

/**
 * Keeps what is known of models current from the public catalogue. Nobody waits for it: until then, and without a network,
 * the built-in table serves.
 */
export class CatalogLoader {
  readonly #needs: Needs
  readonly #stopping = new AbortController()
  #isStarted = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Does nothing as long as there are no providers, so that nobody is asked for nothing. */
  start(): void {
    if (this.#isStarted || this.#needs.providers.listProviders().length === 0) return
    this.#isStarted = true
    void this.#run()
  }

  dispose(): void {
    this.#stopping.abort()
  }

  async #run(): Promise<void> {
    const { wait = sleep } = this.#needs
    const { signal } = this.#stopping
    for (let failures = 0; !signal.aborted;) {
      // oxlint-disable-next-line no-await-in-loop -- one load after the other
      failures = (await this.#load()) ? 0 : failures + 1
      // oxlint-disable-next-line no-await-in-loop
      await wait(failures === 0 ? 24 * HOUR : Math.min(HOUR, MINUTE * 2 ** (failures - 1)), signal)
    }
  }

  async #load(): Promise<boolean> {
    const { config, providers, refresher, broadcast, log } = this.#needs
    const { signal } = this.#stopping
    try {
      registerCatalogModels(await loadModelCatalog(config.get(modelCatalogUrl) ?? MODEL_CATALOG_URL, { signal }))
      if (signal.aborted) return false
      // Their windows and prices may be known only now.
      for (const { id: providerId, models } of providers.listProviders()) {
        if (models) broadcast({ kind: 'provider-models-updated', payload: { ok: true, providerId, models } })
      }
      void refresher.refreshUnlistedProviders(signal)
      return true
    } catch (error) {
      if (!signal.aborted) log.info({ err: error }, 'the model catalogue could not be loaded')
      return false
    }
  }
}

async function sleep(milliseconds: number, signal: AbortSignal): Promise<void> {
  await delay(milliseconds, undefined, { signal, ref: false }).catch(() => {})
}
