import { BUILTIN_SPECS } from '@loomdesk/engine-llms'
import type { ProviderCatalogEntry, ProviderCatalogPick } from '@loomdesk/ipc/areas/provider'
import { hasOwnModels, typeOfService } from './modelServices.ts'
import { PROVIDER_PROFILES } from './providerProfiles.ts'
import type { ProviderInput } from './providerRecord.ts'

/** The services that the engine knows and from which a provider can be made. */
export function providerCatalog(): ProviderCatalogEntry[] {
  return BUILTIN_SPECS.flatMap((spec) => {
    const type = typeOfService(spec)
    if (!type) return []
    const { id, name, description = '', family, defaults, defaultModelId } = spec
    const { authMode } = PROVIDER_PROFILES[type]
    return [{ id, name, description, family, authMode, defaultBaseUrl: defaults?.baseUrl, defaultModelId }]
  })
}

/** What a pick from the catalogue saves. */
export function catalogEntryToUpsert({ catalogId, id, name, baseUrl, apiKey }: ProviderCatalogPick): ProviderInput {
  const entry = providerCatalog().find((offered) => offered.id === catalogId)
  const type = entry && typeOfService(entry)
  if (!type) throw new Error(`Unknown catalog provider "${catalogId}".`)
  const address = baseUrl?.trim() || entry.defaultBaseUrl
  return {
    id,
    type,
    name: name?.trim() || entry.name,
    authMode: entry.authMode,
    baseUrl: address,
    apiKey,
    // What a server of one's own offers has nothing to do with the catalogue.
    catalogId: hasOwnModels({ type, baseUrl: address }) ? undefined : catalogId,
  }
}
