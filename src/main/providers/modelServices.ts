import { BUILTIN_SPECS, getProviderAuthHandler, isOwnHost } from '@loomdesk/engine-llms'
import { ProviderType } from '@loomdesk/ipc/areas/provider'
import type { ProviderRecord } from './providerRecord.ts'

type ServiceFields = Pick<ProviderRecord, 'type' | 'baseUrl' | 'catalogId'>

/** Types of which everybody has servers of their own. */
const LOCAL_SERVERS = new Set<ProviderType>(['ollama', 'lmstudio'])

/**
 * The services, by the type of provider that is made from them. Their addresses are parsed once, as each model needs
 * them.
 */
const SERVICES = Map.groupBy(
  BUILTIN_SPECS.map(({ id, family, defaults }) => ({ id, family, origin: readOrigin(defaults?.baseUrl) })),
  typeOfService,
)

/** The type of a provider made from a service, or nothing when this application cannot run it. */
export function typeOfService({ id, family }: { id: string; family: string }): ProviderType | undefined {
  if (id === 'openai-native') return 'openai'
  if (id === 'openai-codex') return 'openai-codex-oauth'
  // People sign in to the others with programs of their own.
  if (getProviderAuthHandler(id)) return undefined
  const sameName = ProviderType.options.find((type) => type === id)
  if (sameName) return sameName
  return ['openai-compatible', 'openai'].includes(family) ? 'openai-compatible' : undefined
}

/** What the engine calls a provider of this type. */
export function engineIdForRecord({ type }: Pick<ProviderRecord, 'type'>): string {
  return type === 'openai-codex-oauth' ? 'openai-codex' : type
}

/** Answers where the engine finds a service for which nobody set an address. */
export function getDefaultBaseUrl(service: string): string | undefined {
  return BUILTIN_SPECS.find(({ id }) => id === service)?.defaults?.baseUrl
}

/** The service behind a provider: the one that has its address, else the one from which it was made. */
export function findService({ type, baseUrl, catalogId }: ServiceFields): string | undefined {
  const services = SERVICES.get(type) ?? []
  const origin = readOrigin(baseUrl)
  const byAddress = services.find((service) => origin !== undefined && service.origin === origin)
  return (byAddress ?? services.find(({ id }) => id === catalogId))?.id
}

/**
 * Names the service behind a provider. At an unknown address, the provider counts as the service whose protocol it
 * speaks.
 */
export function nameService(record: ServiceFields): string {
  return findService(record) ?? (record.type === 'openai' ? 'openai-native' : engineIdForRecord(record))
}

/** Which server gets a provider's key, as "https://api.openai.com". */
export function findServer(record: ServiceFields): string | undefined {
  return readOrigin(record.baseUrl ?? getDefaultBaseUrl(nameService(record)))
}

/** Whether a person runs the models of a provider themselves, and no service sends a bill. */
export function isOwnServer(record: ServiceFields): boolean {
  const { type, baseUrl } = record
  if (LOCAL_SERVERS.has(type)) return true
  return type === 'openai-compatible' && nameService(record) === type && isOwnHost(baseUrl)
}

/** Whether only the server itself knows which models it has. */
export function hasOwnModels({ type, baseUrl }: ServiceFields): boolean {
  return LOCAL_SERVERS.has(type) || isLocalEndpoint(baseUrl)
}

/** Whether an address leads to this computer. */
export function isLocalEndpoint(baseUrl: string | undefined): boolean {
  return ['localhost', '127.0.0.1', '[::1]'].includes(readHost(baseUrl))
}

function readOrigin(address: string | undefined): string | undefined {
  return address === undefined ? undefined : URL.parse(address)?.origin
}

function readHost(address = ''): string {
  return URL.parse(address)?.hostname ?? ''
}
