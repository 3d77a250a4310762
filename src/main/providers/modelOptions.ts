/*
 * Turns stored provider records into the two views that the interface reads: a flat list of
 * options for the pickers, and one provider's models for the settings. Both walk the record's own
 * list of models and ask the resolvers of modelFacts.ts about each id, so the order is kept and
 * leftovers in the per-model maps add no options. Prices depend on the moment passed in, and
 * nothing here changes a record.
 */
import type { ModelOption, ModelPriceView, ProviderModelCache } from '@loomdesk/ipc/areas/provider'
import { resolveProviderCapabilities } from './adapterCapabilities.ts'
import {
  describePriceAt,
  lookupCatalogPricing,
  resolveModelContext,
  resolveModelReasoning,
  valueFor,
  withoutUltra,
} from './modelFacts.ts'
import { engineIdForRecord } from './modelServices.ts'
import type { ProviderRecord } from './providerRecord.ts'

/** Every model of every provider, in the order of the providers' own lists. */
export function buildModelOptions(
  records: readonly ProviderRecord[],
  { includeHidden, at }: { includeHidden: boolean; at: Date },
): ModelOption[] {
  return records.flatMap((record) => {
    // A record without hidden models gives an empty set. Hidden ids that the provider no longer
    // lists have no effect, because only listed models are filtered.
    const hidden = new Set(record.hiddenModels)
    const models = record.models ?? []
    const hasFastMode = resolveProviderCapabilities(engineIdForRecord(record)).fastMode || undefined
    const offered = includeHidden ? models : models.filter((modelId) => !hidden.has(modelId))
    return offered.map((modelId) => ({
      providerId: record.id,
      providerName: record.name,
      alias: record.alias,
      modelId,
      contextWindow: resolveModelContext(record, modelId).contextWindow,
      servedContextWindow: valueFor(record.servedModelContextWindows, modelId),
      label: `${record.alias}-${nameModel(record, modelId)}`,
      defaultMode: record.defaultMode,
      hidden: hidden.has(modelId) || undefined,
      lacksTools: lacksTools(record, modelId) || undefined,
      remoteHost: valueFor(record.reportedModelHosts, modelId),
      reasoning: resolveModelReasoning(record, modelId),
      hasFastMode,
      ...describePriceAt(record, modelId, at),
    }))
  })
}

/** What the settings show of a provider's models. */
export function describeModelCache(record: ProviderRecord, at = new Date()): ProviderModelCache {
  const { models = [], modelsRefreshedAt, hiddenModels, modelAliases, modelDisplayNames } = record
  const { modelThinking, modelEffortScales, modelVision, modelMaxSubagents } = record
  // These are the provider's own statements, not the resolved reasoning, so they may include
  // levels that no request can express.
  const reported = Object.entries(record.reportedModelReasoning ?? {})
  return {
    models,
    refreshedAt: modelsRefreshedAt,
    hidden: hiddenModels ?? [],
    aliases: modelAliases ?? {},
    displayNames: modelDisplayNames ?? {},
    reported: Object.fromEntries(reported.map(([modelId, support]) => [modelId, withoutUltra(support)])),
    contexts: Object.fromEntries(models.map((modelId) => [modelId, resolveModelContext(record, modelId)])),
    pricing: Object.fromEntries(models.map((modelId) => [modelId, describePrice(record, modelId, at)])),
    thinking: modelThinking ?? {},
    effortScales: modelEffortScales ?? {},
    vision: modelVision ?? {},
    maxSubagents: modelMaxSubagents ?? {},
  }
}

/**
 * Keeps the catalogue's price and the person's beside the effective one, which is merged from both
 * and holds for the given moment.
 */
function describePrice(record: ProviderRecord, modelId: string, at: Date): ModelPriceView {
  const { pricing: effective, peak, pricingChangesAt: changesAt } = describePriceAt(record, modelId, at)
  const catalog = lookupCatalogPricing(record, modelId)?.pricing
  return { catalog, declared: valueFor(record.modelPricing, modelId), effective, peak, changesAt }
}

/** Other services leave tools out of what they report, and take them all the same. */
function lacksTools({ type, reportedModelCapabilities }: ProviderRecord, modelId: string): boolean {
  // The comparison with false matters: a model without a report gives undefined and is not marked,
  // while an empty report is.
  return type === 'ollama' && valueFor(reportedModelCapabilities, modelId)?.includes('tools') === false
}

function nameModel({ modelAliases, modelDisplayNames }: ProviderRecord, modelId: string): string {
  // With the alias "Best" and the display name "Model A", "Best" wins.
  return valueFor(modelAliases, modelId) ?? valueFor(modelDisplayNames, modelId) ?? modelId
}
