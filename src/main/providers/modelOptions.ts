import type { ModelOption, ProviderModelCache } from '@loomdesk/ipc/areas/provider'
import { describePriceAt, resolveModelContext, resolveModelReasoning, valueFor, withoutUltra } from './modelFacts.ts'
import type { ProviderRecord } from './providerRecord.ts'

/** Every model of every provider, in the order of the providers' own lists. */
export function buildModelOptions(
  records: readonly ProviderRecord[],
  { includeHidden, at }: { includeHidden: boolean; at: Date },
): ModelOption[] {
  return records.flatMap((record) => {
    const hidden = new Set(record.hiddenModels)
    const models = record.models ?? []
    const offered = includeHidden ? models : models.filter((modelId) => !hidden.has(modelId))
    return offered.map((modelId) => ({
      providerId: record.id,
      providerName: record.name,
      alias: record.alias,
      modelId,
      contextWindow: resolveModelContext(record, modelId).contextWindow,
      label: `${record.alias}-${nameModel(record, modelId)}`,
      defaultMode: record.defaultMode,
      hidden: hidden.has(modelId) || undefined,
      reasoning: resolveModelReasoning(record, modelId),
      ...describePriceAt(record, modelId, at),
    }))
  })
}

/** What the settings show of a provider's models. */
export function describeModelCache(record: ProviderRecord): ProviderModelCache {
  const { models = [], modelsRefreshedAt, hiddenModels, modelAliases, modelDisplayNames } = record
  const reported = Object.entries(record.reportedModelReasoning ?? {})
  return {
    models,
    refreshedAt: modelsRefreshedAt,
    hidden: hiddenModels ?? [],
    aliases: modelAliases ?? {},
    displayNames: modelDisplayNames ?? {},
    reported: Object.fromEntries(reported.map(([modelId, support]) => [modelId, withoutUltra(support)])),
    contexts: Object.fromEntries(models.map((modelId) => [modelId, resolveModelContext(record, modelId)])),
  }
}

function nameModel({ modelAliases, modelDisplayNames }: ProviderRecord, modelId: string): string {
  return valueFor(modelAliases, modelId) ?? valueFor(modelDisplayNames, modelId) ?? modelId
}
