import { type ModelPricing, type PricingWindow, resolvePricingAt } from '@loomdesk/engine-shared'
import { findSayableReasoning, getImmutableModelContext } from '@loomdesk/engine-llms'
import type { ModelCapabilities, ModelContextResolution, ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import { findCatalogModel, findCatalogPrice, lookupStableModelReasoning } from './knownModels.ts'
import { engineIdForRecord, findService, isOwnServer, nameService } from './modelServices.ts'
import type { ProviderRecord } from './providerRecord.ts'
import { costApplies } from './turnCost.ts'

export interface ModelPrice {
  pricing?: ModelPricing
  pricingWindows?: PricingWindow[]
}

/** The value of a model in one of a record's maps. Model ids come from outside, and "constructor" may be one. */
export function valueFor<Value>(map: Readonly<Record<string, Value>> | undefined, modelId: string): Value | undefined {
  return map && Object.hasOwn(map, modelId) ? map[modelId] : undefined
}

/** How many tokens fit into a model. What the person says counts first, and nothing is guessed. */
export function resolveModelContext(record: ProviderRecord, modelId: string): ModelContextResolution {
  const manual = valueFor(record.manualModelContextWindows, modelId)
  const reported =
    valueFor(record.reportedModelContextWindows, modelId) ?? valueFor(record.modelContextWindows, modelId)
  const fixed = getImmutableModelContext(modelId)?.contextWindow
  const known =
    // A plan gives people less of a window than the same model has for those who pay by the token.
    (reported && record.authMode === 'oauth-native' ? undefined : fixed) ??
    // The catalogue may have come to know the model after the provider has listed it. On a server of one's own, less fits
    // into it than at a service.
    (reported || isOwnServer(record) ? undefined : findCatalogModel(modelId, nameService(record))?.contextWindow)
  const contextWindow = manual ?? known ?? reported
  const served = valueFor(record.servedModelContextWindows, modelId)
  return {
    contextWindow: served === undefined ? contextWindow : Math.min(served, contextWindow ?? served),
    source: manual ? 'manual' : known ? 'registry' : reported ? 'provider' : 'unknown',
    editable: true,
    manualContextWindow: manual,
    reportedContextWindow: reported,
  }
}

/**
 * How a model can be told to think: as its provider reports, else as the person says, else as its family does. What no
 * request can say is not offered.
 */
export function resolveModelReasoning(record: ProviderRecord, modelId: string): ReasoningSupport | undefined {
  const support = findReasoning(record, modelId)
  if (!support) return undefined
  const { baseUrl } = record
  const providerId = engineIdForRecord(record)
  const sayable = findSayableReasoning(
    { providerId, routingProviderId: findService(record), baseUrl, modelId },
    support,
  )
  // Older Claude models think only when they are asked to, so there is nothing to say.
  const canDisableThinking = providerId === 'anthropic' ? support.canDisableThinking : sayable.canDisableThinking
  return sayable.effortLevels.length > 0 || canDisableThinking ? { ...sayable, canDisableThinking } : undefined
}

function findReasoning(record: ProviderRecord, modelId: string): ReasoningSupport | undefined {
  const family = lookupStableModelReasoning(modelId)
  const reported = valueFor(record.reportedModelReasoning, modelId)
  if (reported) {
    const levels = reported.effortLevels.filter((level) => !/^(?:\s*ultra\s*$|default)/i.test(level))
    return {
      effortLevels: levels.length > 0 ? levels : (family?.effortLevels ?? []),
      canDisableThinking: reported.canDisableThinking || family?.canDisableThinking === true,
    }
  }
  const thinking = valueFor(record.modelThinking, modelId)
  const scale = valueFor(record.modelEffortScales, modelId)
  if (!thinking && !scale) return family
  return { effortLevels: scale?.split('-') ?? [], canDisableThinking: thinking === 'optional' }
}

/** "ultra" is no effort of a single agent. */
export function withoutUltra({ effortLevels, canDisableThinking }: ReasoningSupport): ReasoningSupport {
  return { effortLevels: effortLevels.filter((level) => !/^\s*ultra\s*$/i.test(level)), canDisableThinking }
}

/**
 * What a model costs. A price that the person has left open stays that of the catalogue, and in a window that of the other
 * hours. The catalogue's own hours hold only for its own price.
 */
export function resolveModelPricing(record: ProviderRecord, modelId: string): ModelPrice {
  const { pricing: declared, windows = [] } = valueFor(record.modelPricing, modelId) ?? {}
  const listed = lookupCatalogPricing(record, modelId)
  if (!declared && windows.length === 0) return { pricing: listed?.pricing, pricingWindows: listed?.pricingWindows }
  const pricing = { ...listed?.pricing, ...declared }
  const pricingWindows = windows.map((window) => ({ ...window, pricing: { ...pricing, ...window.pricing } }))
  return { pricing, pricingWindows: pricingWindows.length > 0 ? pricingWindows : undefined }
}

/** Nothing for what costs nobody anything by itself: a server of one's own, and a plan that is paid by the month. */
export function lookupCatalogPricing(record: ProviderRecord, modelId: string): ModelPrice | undefined {
  let service = payingServices.get(record)
  if (service === undefined) {
    const name = nameService(record)
    service = isOwnServer(record) || !costApplies(name) ? '' : name
    payingServices.set(record, service)
  }
  return service === '' ? undefined : findCatalogPrice(modelId, service)
}

/** Who charges for a record's models, or an empty text. A record never changes, and may have thousands. */
const payingServices = new WeakMap<ProviderRecord, string>()

/** What a model can do. What its provider reports counts before the catalogue, and what the person says before both. */
export function resolveModelCapabilities(record: ProviderRecord | undefined, modelId: string): ModelCapabilities {
  const id = modelId.trim()
  const reported = valueFor(record?.reportedModelCapabilities, modelId)
  const vision = valueFor(record?.modelVision, modelId)
  const listed = reported?.length ? reported : findCatalogModel(id, record && nameService(record))?.capabilities
  const capabilities = new Set(listed)
  if (vision === 'yes') capabilities.add('images')
  if (vision === 'no') capabilities.delete('images')
  return {
    known: listed !== undefined || vision !== undefined,
    capabilities: [...capabilities],
    ...getImmutableModelContext(id),
    ...lookupStableModelReasoning(id),
  }
}

/** The price at a moment, in the fields of a model option. */
export function describePriceAt(record: ProviderRecord, modelId: string, at: Date) {
  const { pricing, pricingWindows } = resolveModelPricing(record, modelId)
  const now = resolvePricingAt(pricing, pricingWindows, at)
  return {
    pricing: Object.keys(now.pricing).length > 0 ? now.pricing : undefined,
    peak: now.isPeak || undefined,
    pricingChangesAt: now.changesAt?.toISOString(),
  }
}
