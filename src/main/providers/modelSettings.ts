/*
 * Writes what a person decides about a provider's models into the provider's record. Settings of a
 * single model go through `declare`, which checks inside the store's update that the model is
 * listed and then merges in the maps that the setter returns. `withValue` builds those maps, and
 * null removes an entry, so a missing entry means that the person has said nothing. Each change
 * resolves with the description of the updated record.
 */
import type { ChannelRequest } from '@loomdesk/ipc'
import type { ModelPricingDeclaration, ProviderModelCache } from '@loomdesk/ipc/areas/provider'
import { describeModelCache } from './modelOptions.ts'
import type { ProviderRecord } from './providerRecord.ts'
import type { ProviderStore } from './providerStore.ts'

/** Leaves exactly these models out of the pickers. One that the provider no longer lists may stay hidden. */
export async function setHiddenModels(
  providers: ProviderStore,
  id: string,
  hidden: readonly string[],
): Promise<ProviderModelCache> {
  // The check and the change share one callback, so both judge the same state of the record.
  const record = await providers.updateRecord(id, ({ name, models = [], hiddenModels = [] }) => {
    // With models "a" and hidden "b", asking for "b" is accepted and "c" is refused. Once "b" is
    // shown again without being listed, it can no longer be hidden.
    const known = new Set([...models, ...hiddenModels])
    const unknown = hidden.filter((modelId) => !known.has(modelId))
    if (unknown.length > 0) {
      throw new Error(`Provider "${name}" never reported these models, so they cannot be hidden: ${unknown.join(', ')}`)
    }
    // Replaces the earlier choice instead of adding to it. Duplicates collapse, and an empty list
    // shows every model again.
    return { hiddenModels: [...new Set(hidden)] }
  })
  return describeModelCache(record)
}

/** Gives a model a short name in the pickers; empty text takes it away. */
export function setModelAlias(
  providers: ProviderStore,
  { alias, ...model }: ChannelRequest<'provider:setModelAlias'>,
): Promise<ProviderModelCache> {
  // Blanks around the alias are dropped, so " Best " is stored as "Best" and blanks alone remove
  // the alias.
  return declare(providers, model, 'so it cannot be renamed', ({ modelAliases }) => ({
    modelAliases: withValue(modelAliases, model.modelId, alias.trim() || null),
  }))
}

/** Corrects how many tokens fit into a model; null goes back to what is known of it. */
export async function setModelContext(
  providers: ProviderStore,
  { contextWindow, ...model }: ChannelRequest<'provider:setModelContext'>,
): Promise<ProviderModelCache> {
  // Turns away zero, negative numbers, fractions and NaN before the record is touched.
  if (contextWindow !== null && !(Number.isSafeInteger(contextWindow) && contextWindow > 0)) {
    throw new Error('Context must be a positive safe integer of tokens.')
  }
  // Kept apart from the reported sizes, which each successful refresh replaces, so a correction
  // outlives it.
  return declare(providers, model, 'so its context cannot be edited', ({ manualModelContextWindows }) => ({
    manualModelContextWindows: withValue(manualModelContextWindows, model.modelId, contextWindow),
  }))
}

/**
 * "auto" is stored as no entry at all. For the scale, undefined leaves the stored one as it is,
 * while "none" removes it.
 */
export function setModelThinking(
  providers: ProviderStore,
  { mode, effortScale, ...model }: ChannelRequest<'provider:setModelThinking'>,
): Promise<ProviderModelCache> {
  return declare(providers, model, 'so its thinking cannot be declared', ({ modelThinking, modelEffortScales }) => ({
    modelThinking: withValue<string>(modelThinking, model.modelId, mode === 'auto' ? null : mode),
    modelEffortScales:
      effortScale === undefined
        ? modelEffortScales
        : withValue<string>(modelEffortScales, model.modelId, effortScale === 'none' ? null : effortScale),
  }))
}

export function setModelPricing(
  providers: ProviderStore,
  { declaration, ...model }: ChannelRequest<'provider:setModelPricing'>,
): Promise<ProviderModelCache> {
  // A null declaration passes straight through and removes the entry, as does one with neither a
  // price nor a window.
  return declare(providers, model, 'so its pricing cannot be declared', ({ modelPricing }) => ({
    modelPricing: withValue(modelPricing, model.modelId, declaration && withoutEmptyParts(declaration)),
  }))
}

export function setModelVision(
  providers: ProviderStore,
  { mode, ...model }: ChannelRequest<'provider:setModelVision'>,
): Promise<ProviderModelCache> {
  // "auto" removes the entry, so the map holds only explicit choices.
  return declare(providers, model, 'so its vision support cannot be declared', ({ modelVision }) => ({
    modelVision: withValue(modelVision, model.modelId, mode === 'auto' ? null : mode),
  }))
}

export function setModelMaxSubagents(
  providers: ProviderStore,
  { maxSubagents, ...model }: ChannelRequest<'provider:setModelMaxSubagents'>,
): Promise<ProviderModelCache> {
  // Null takes the model's limit away.
  return declare(providers, model, 'so its subagent limit cannot be configured', ({ modelMaxSubagents }) => ({
    modelMaxSubagents: withValue(modelMaxSubagents, model.modelId, maxSubagents),
  }))
}

/** Stores what a person says about a model. It has to be one that the provider has. */
async function declare(
  providers: ProviderStore,
  { id, modelId }: { id: string; modelId: string },
  consequence: string,
  change: (record: ProviderRecord) => Partial<ProviderRecord>,
): Promise<ProviderModelCache> {
  const record = await providers.updateRecord(id, (current) => {
    const { name, models = [] } = current
    // A provider that has not listed anything counts as having no models, so every setting is
    // refused until a refresh has succeeded. Unlike hiding, an earlier entry for the model does
    // not help.
    if (!models.includes(modelId)) {
      throw new Error(`Provider "${name}" never reported a model called "${modelId}", ${consequence}`)
    }
    // The change sees the whole current record, because it must carry over the entries of other
    // models in the maps it returns.
    return change(current)
  })
  return describeModelCache(record)
}

/** Null when nothing is left. */
function withoutEmptyParts({ pricing = {}, windows = [] }: ModelPricingDeclaration): ModelPricingDeclaration | null {
  // A price of 0 counts as a price; only undefined means that none was given.
  const hasPrice = Object.values(pricing).some((price) => price !== undefined)
  if (!hasPrice && windows.length === 0) return null
  // Spreading false adds nothing, so an empty part is left out instead of being stored as an empty
  // object or list.
  return { ...(hasPrice && { pricing }), ...(windows.length > 0 && { windows }) }
}

function withValue<Value>(
  map: Readonly<Record<string, Value>> | undefined,
  modelId: string,
  value: Value | null,
): Record<string, Value> {
  // Works on a copy, so the map in the current record stays unchanged.
  const values = new Map(Object.entries(map ?? {}))
  if (value === null) values.delete(modelId)
  else values.set(modelId, value)
  return Object.fromEntries(values)
}
