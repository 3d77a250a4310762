import type { ChannelRequest, SessionMode } from '@loomdesk/ipc'
import type { ProviderCatalogEntry, ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { Refusal } from '../../ipc/index.ts'

/** What a person enters about a provider. */
export interface ProviderFields {
  baseUrl: string
  /** Only a new one: the stored key never comes back to the page. */
  apiKey: string
  name: string
  alias: string
  defaultMode: SessionMode | ''
  /** In billions. Empty for none. */
  monthlyTokenLimitB: string
}

/** Of what the fields are: a service from which a provider shall be made, or a provider with the service behind it. */
export interface ProviderSubject {
  provider?: ProviderSummary
  entry?: ProviderCatalogEntry
}

export function readFields({ provider, entry }: ProviderSubject): ProviderFields {
  return {
    baseUrl: provider ? (provider.baseUrl ?? '') : (entry?.defaultBaseUrl ?? ''),
    apiKey: '',
    name: (provider ?? entry)?.name ?? '',
    alias: provider?.alias ?? '',
    defaultMode: provider?.defaultMode ?? '',
    monthlyTokenLimitB: String(provider?.monthlyTokenLimitB || ''),
  }
}

/** What saving sends. An edit always names the address, since one without it would go back to the service's own. */
export function buildProviderInput(
  fields: ProviderFields,
  { provider, entry }: ProviderSubject,
): ChannelRequest<'provider:upsert'> {
  const baseUrl = trimAddress(fields.baseUrl) || entry?.defaultBaseUrl
  const apiKey = fields.apiKey.trim() || undefined
  const name = fields.name.trim() || entry?.name
  if (!provider) return { catalogId: entry?.id ?? 'openai-compatible', name, baseUrl, apiKey }
  const { id, type, authMode } = provider
  const alias = fields.alias.trim() || undefined
  const monthlyTokenLimitB = Math.max(0, Number(fields.monthlyTokenLimitB.replace(',', '.')) || 0)
  const { defaultMode } = fields
  return { id, type, authMode, name: name || type, alias, baseUrl, apiKey, defaultMode, monthlyTokenLimitB }
}

export type FieldProblem = { field: 'baseUrl'; problem: 'addressInvalid' } | { field: 'apiKey'; problem: 'keyMissing' }

/** What would surely fail, so that nobody has to save a provider to find it out. */
export function findProblem(fields: ProviderFields, subject: ProviderSubject): FieldProblem | undefined {
  if (isSubscription(subject)) return undefined
  const address = trimAddress(fields.baseUrl) || subject.entry?.defaultBaseUrl || ''
  const isWebAddress = /^https?:$/.test(URL.parse(address)?.protocol ?? '')
  if (!isWebAddress) return { field: 'baseUrl', problem: 'addressInvalid' }
  const hasKey = fields.apiKey.trim() !== '' || subject.provider?.hasApiKey
  return needsKey(fields, subject) && !hasKey ? { field: 'apiKey', problem: 'keyMissing' } : undefined
}

/** Whether the person signs in, in place of entering an address and a key. */
export function isSubscription({ provider, entry }: ProviderSubject): boolean {
  return (provider ?? entry)?.authMode === 'oauth-native'
}

/** A service wants a key at its own address. What stands at another one, or on this machine, may do without. */
export function needsKey({ baseUrl }: ProviderFields, { entry }: ProviderSubject): boolean {
  const service = entry?.defaultBaseUrl
  return Boolean(service?.startsWith('https:')) && [service, ''].includes(trimAddress(baseUrl))
}

/** The server that would get the stored key although that was entered for another one. */
export function findNewKeyHolder(
  { baseUrl }: ProviderFields,
  { provider, entry }: ProviderSubject,
): string | undefined {
  if (!provider?.hasApiKey) return undefined
  const current = URL.parse(provider.baseUrl ?? entry?.defaultBaseUrl ?? '')
  const next = URL.parse(baseUrl.trim())
  return next && next.origin !== current?.origin ? next.host : undefined
}

/** Which field a refusal of the main process is about. */
export function findRefusedField(error: unknown): keyof ProviderFields | undefined {
  if (!(error instanceof Refusal)) return undefined
  return (['baseUrl', 'apiKey', 'alias'] as const).find((field) => error.code.startsWith(`providerRefusal.${field}-`))
}

function trimAddress(address: string): string {
  return address.trim().replace(/\/+$/, '')
}
