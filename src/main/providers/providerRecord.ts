import { isRecord } from '@loomdesk/engine-shared'
import { setting } from '@loomdesk/ipc'
import {
  type ModelPricingDeclaration,
  type ProviderSummary,
  ProviderType,
  type ProviderUpsertInput,
  type ReasoningSupport,
} from '@loomdesk/ipc/areas/provider'
import { z } from 'zod'
import { suggestProviderAlias } from './providerAlias.ts'
import { PROVIDER_PROFILES } from './providerProfiles.ts'

/** A configured account of a model service, as it stands in the setting "providers". Its key is kept elsewhere. */
export interface ProviderRecord extends Omit<ProviderSummary, 'hasApiKey'> {
  /** Sent with every request. */
  headers?: Record<string, string>

  // What the provider last reported. All maps are by model id.
  models?: string[]
  /** Milliseconds since the epoch. */
  modelsRefreshedAt?: number
  modelDisplayNames?: Record<string, string>
  reportedModelContextWindows?: Record<string, number>
  /** Where older records keep the reported windows. */
  modelContextWindows?: Record<string, number>
  reportedModelReasoning?: Record<string, ReasoningSupport>
  reportedModelCapabilities?: Record<string, string[]>
  /** The hosts of models that their server does not run itself. */
  reportedModelHosts?: Record<string, string>

  /** What its server gives a model of its window, as it was loaded last. */
  servedModelContextWindows?: Record<string, number>

  // What the person said about the models. A refresh leaves it alone.
  hiddenModels?: string[]
  modelAliases?: Record<string, string>
  manualModelContextWindows?: Record<string, number>
  /** "optional" where thinking can be switched off. */
  modelThinking?: Record<string, string>
  /** The levels joined by hyphens, as "low-high-max". */
  modelEffortScales?: Record<string, string>
  modelPricing?: Record<string, ModelPricingDeclaration>
  modelVision?: Record<string, 'yes' | 'no'>
  /** How many sub-agents a model may run at once, from 0 to 32. */
  modelMaxSubagents?: Record<string, number>
}

/** What is saved of a provider: what a person enters, and from where in the catalogue it comes. */
export type ProviderInput = ProviderUpsertInput & Pick<ProviderRecord, 'catalogId'>

type StoredProvider = Omit<ProviderRecord, 'authMode' | 'alias'> & Partial<ProviderRecord>

/** Holds what `parseProviders` reads. */
export const storedProviders = setting('providers', { schema: z.array(z.unknown()), default: [], changedBy: 'service' })

/** Reads the setting. A provider of a type that this build does not know is left out. */
export function parseProviders(stored: readonly unknown[]): ProviderRecord[] {
  const aliases = listAliases(stored)
  return stored.filter(isKnownProvider).map((provider) => {
    const alias = readAlias(provider) || suggestProviderAlias(provider.name, aliases)
    aliases.push(alias)
    return { ...provider, ...settleAccess(provider), alias }
  })
}

/**
 * What the type of a provider decides about its access, whatever else is stored or entered. A subscription has no address of
 * its own, so that its sign-in goes nowhere else.
 */
export function settleAccess({ type, baseUrl }: Pick<StoredProvider, 'type' | 'baseUrl'>) {
  const { authMode } = PROVIDER_PROFILES[type]
  return { authMode, baseUrl: authMode === 'oauth-native' ? undefined : baseUrl }
}

/** The aliases of all stored providers, including those that only a newer version shows. */
export function listAliases(stored: readonly unknown[]): string[] {
  return stored.flatMap((provider) => (isRecord(provider) ? readAlias(provider) || [] : []))
}

/** Whoever edits the file by hand may write an alias of digits as a number. */
function readAlias({ alias }: { alias?: unknown }): string {
  return typeof alias === 'string' || typeof alias === 'number' ? String(alias).trim() : ''
}

export function isKnownProvider(value: unknown): value is StoredProvider {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.name === 'string' &&
    ProviderType.options.some((type) => type === value.type)
  )
}
