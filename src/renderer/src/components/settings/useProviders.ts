import type { ChannelRequest } from '@loomdesk/ipc'
import type { ProviderCatalogEntry, ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { providerList, reloadModelOptions } from '../providers/index.ts'

/** The services that the application knows. */
const services = new SharedReading<readonly ProviderCatalogEntry[]>({
  read: () => invoke('provider:catalog'),
})

const noProviders: readonly ProviderSummary[] = []
const noServices: readonly ProviderCatalogEntry[] = []

/** The configured providers and the services from which more can be made. Each action fails as its request does. */
export function useProviders() {
  const providers = useStore(providerList)
  const catalog = useStore(services)
  return {
    providers: providers.value ?? noProviders,
    loaded: [providers, catalog].every(({ value, error }) => value !== undefined || error !== null),
    catalog: catalog.value ?? noServices,
    ...providerActions,
  }
}

/** Why the providers could not be read. */
export function useProvidersError(): string | null {
  return useStore(providerList, ({ error }) => error)
}

const providerActions = {
  async refresh(): Promise<void> {
    await Promise.all([providerList.reload(), services.reload()])
  },
  /** `onSaved` runs before the lists know of it. */
  async upsert(
    input: ChannelRequest<'provider:upsert'>,
    onSaved?: (saved: ProviderSummary) => void,
  ): Promise<ProviderSummary> {
    const saved = await invoke('provider:upsert', input)
    onSaved?.(saved)
    await refreshAll()
    return saved
  },
  async remove(id: string): Promise<void> {
    await invoke('provider:delete', { id })
    await refreshAll()
  },
  test: (id: string) => invoke('provider:test', { id }),
}

/** The pickers name models after their provider, and no longer offer those of one that is gone. */
async function refreshAll(): Promise<void> {
  await Promise.all([providerList.reload(), reloadModelOptions()])
}
