import { type ModelPricing, type PricingWindow, resolvePricingAt } from '@loomdesk/engine-shared'
import { getImmutableModelContext } from '@loomdesk/engine-llms'
import type { ModelContextResolution, ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import { findCatalogModel, lookupStableModelReasoning } from './knownModels.ts'
import type { ProviderRecord } from './providerRecord.ts'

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
  const known = getImmutableModelContext(modelId)?.contextWindow
  const reported =
    valueFor(record.reportedModelContextWindows, modelId) ?? valueFor(record.modelContextWindows, modelId)
  return {
    contextWindow: manual ?? known ?? reported,
    source: manual ? 'manual' : known ? 'registry' : reported ? 'provider' : 'unknown',
    editable: true,
    manualContextWindow: manual,
    reportedContextWindow: reported,
  }
}

/** How a model can be told to think: as its provider reports, else as the person says, else as its family does. */
export function resolveModelReasoning(record: ProviderRecord, modelId: string): ReasoningSupport | undefined {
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

/** What a model costs. A price of the catalogue keeps its own hours, one that the person entered has only theirs. */
export function resolveModelPricing(record: ProviderRecord, modelId: string): ModelPrice {
  const declared = valueFor(record.modelPricing, modelId)
  const listed = findCatalogModel(modelId)
  const windows = declared?.windows?.length ? declared.windows : declared?.pricing ? undefined : listed?.pricingWindows
  return { pricing: declared?.pricing ?? listed?.pricing, pricingWindows: windows }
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
