import { BUILTIN_SPECS } from '@loomdesk/engine-llms'
import { type ProviderCatalogEntry, type ProviderCatalogPick, ProviderType } from '@loomdesk/ipc/areas/provider'
import type { ProviderInput, ProviderRecord } from './providerRecord.ts'

/** The services that the engine knows and from which a provider can be made. */
export function providerCatalog(): ProviderCatalogEntry[] {
  return BUILTIN_SPECS.filter(catalogTypeFor).map(
    ({ id, name, description = '', family, defaults, defaultModelId }) => ({
      id,
      name,
      description,
      family,
      authMode: 'api-key',
      defaultBaseUrl: defaults?.baseUrl,
      defaultModelId,
    }),
  )
}

/** Where the engine finds a service for which nobody set an address. */
export function getDefaultBaseUrl(catalogId: string): string | undefined {
  return BUILTIN_SPECS.find(({ id }) => id === catalogId)?.defaults?.baseUrl
}

/** The service behind a provider: the one that has its address, else the one from which it was made. */
export function findService({ type, baseUrl, catalogId }: Pick<ProviderRecord, 'type' | 'baseUrl' | 'catalogId'>) {
  const services = BUILTIN_SPECS.filter((spec) => catalogTypeFor(spec) === type)
  const origin = readOrigin(baseUrl)
  const byAddress = services.find(({ defaults }) => origin !== undefined && readOrigin(defaults?.baseUrl) === origin)
  return (byAddress ?? services.find(({ id }) => id === catalogId))?.id
}

/** What a pick from the catalogue saves. */
export function catalogEntryToUpsert({ catalogId, id, name, baseUrl, apiKey }: ProviderCatalogPick): ProviderInput {
  const entry = providerCatalog().find((offered) => offered.id === catalogId)
  const type = entry && catalogTypeFor(entry)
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
    catalogId: ['ollama', 'lmstudio'].includes(type) || isLocalEndpoint(address) ? undefined : catalogId,
  }
}

/** The type of a provider made from an entry, or nothing when this application cannot run it. */
function catalogTypeFor({ id, family }: { id: string; family: string }): ProviderType | undefined {
  if (id === 'openai-native') return 'openai'
  const sameName = ProviderType.options.find((type) => type === id)
  if (sameName) return sameName
  return ['openai-compatible', 'openai'].includes(family) ? 'openai-compatible' : undefined
}

function readOrigin(address: string | undefined): string | undefined {
  return address === undefined ? undefined : URL.parse(address)?.origin
}

/** Whether an address leads to this computer. */
export function isLocalEndpoint(baseUrl: string | undefined): boolean {
  const url = baseUrl === undefined ? null : URL.parse(baseUrl)
  return url !== null && /^https?:$/.test(url.protocol) && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname)
}
