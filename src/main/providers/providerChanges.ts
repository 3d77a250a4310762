/*
 * Puts a change to a provider into the store first and then lets the rest catch up. Saving and
 * editing end in one shared step, which either announces the models already on record or has the
 * refresher ask for them, and then starts the catalogue loader. Removal broadcasts an empty model
 * list instead.
 */
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import type { ServiceBase } from '../service/index.ts'
import type { CatalogLoader } from './catalogLoader.ts'
import type { ModelRefresher } from './modelRefresher.ts'
import type { ProviderInput } from './providerRecord.ts'
import type { ProviderSignIn } from './providerSignIn.ts'
import type { ProviderEdit, ProviderStore } from './providerStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  providers: ProviderStore
  refresher: ModelRefresher
  catalog: CatalogLoader
  signIn: ProviderSignIn
}

/** Changes providers for people and agents alike, and has their models follow. */
export class ProviderChanges {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async save(input: ProviderInput): Promise<ProviderSummary> {
    return this.#follow(await this.#needs.providers.upsertProvider(input))
  }

  /** What was entered for one server goes to no other one. */
  async edit(id: string, changes: ProviderEdit): Promise<ProviderSummary> {
    return this.#follow(await this.#needs.providers.editProvider(id, changes))
  }

  async remove(id: string): Promise<void> {
    const { providers, signIn } = this.#needs
    // Comes before the deletion, so that a sign-in finishing meanwhile finds its signal aborted.
    signIn.cancel(id)
    await providers.deleteProvider(id)
    this.announce(id, [])
  }

  announce(providerId: string, models: string[]): void {
    this.#needs.broadcast({ kind: 'provider-models-updated', payload: { ok: true, providerId, models } })
  }

  #follow(summary: ProviderSummary): ProviderSummary {
    const { providers, refresher, catalog } = this.#needs
    const { id } = summary
    // A subscription that waits for its sign-in cannot be asked for models, so its recorded list
    // goes out, or an empty one.
    if (providers.waitsForSignIn(id)) this.announce(id, providers.requireRecord(id).models ?? [])
    else refresher.refreshSavedProvider(id)
    catalog.start()
    return summary
  }
}
