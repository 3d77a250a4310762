import type { ProviderModelCache } from '@loomdesk/ipc/areas/provider'
import { describeModelCache } from './modelOptions.ts'
import type { ProviderRecord } from './providerRecord.ts'
import type { ProviderStore } from './providerStore.ts'

/** Leaves exactly these models out of the pickers. One that the provider no longer lists may stay hidden. */
export async function setHiddenModels(
  providers: ProviderStore,
  id: string,
  hidden: readonly string[],
): Promise<ProviderModelCache> {
  const record = await providers.updateRecord(id, ({ name, models = [], hiddenModels = [] }) => {
    const known = new Set([...models, ...hiddenModels])
    const unknown = hidden.filter((modelId) => !known.has(modelId))
    if (unknown.length > 0) {
      throw new Error(`Provider "${name}" never reported these models, so they cannot be hidden: ${unknown.join(', ')}`)
    }
    return { hiddenModels: [...new Set(hidden)] }
  })
  return describeModelCache(record)
}

/** Gives a model a short name in the pickers; empty text takes it away. */
export async function setModelAlias(
  providers: ProviderStore,
  id: string,
  modelId: string,
  alias: string,
): Promise<ProviderModelCache> {
  const record = await providers.updateRecord(id, (current) => {
    requireModel(current, modelId, 'so it cannot be renamed')
    return { modelAliases: withValue(current.modelAliases, modelId, alias.trim() || null) }
  })
  return describeModelCache(record)
}

/** Corrects how many tokens fit into a model; null goes back to what is known of it. */
export async function setModelContext(
  providers: ProviderStore,
  id: string,
  modelId: string,
  contextWindow: number | null,
): Promise<ProviderModelCache> {
  if (contextWindow !== null && !(Number.isSafeInteger(contextWindow) && contextWindow > 0)) {
    throw new Error('Context must be a positive safe integer of tokens.')
  }
  const record = await providers.updateRecord(id, (current) => {
    requireModel(current, modelId, 'so its context cannot be edited')
    return { manualModelContextWindows: withValue(current.manualModelContextWindows, modelId, contextWindow) }
  })
  return describeModelCache(record)
}

function requireModel({ name, models = [] }: ProviderRecord, modelId: string, consequence: string): void {
  if (!models.includes(modelId)) {
    throw new Error(`Provider "${name}" never reported a model called "${modelId}", ${consequence}`)
  }
}

function withValue<Value>(
  map: Readonly<Record<string, Value>> | undefined,
  modelId: string,
  value: Value | null,
): Record<string, Value> {
  const values = new Map(Object.entries(map ?? {}))
  if (value === null) values.delete(modelId)
  else values.set(modelId, value)
  return Object.fromEntries(values)
}
