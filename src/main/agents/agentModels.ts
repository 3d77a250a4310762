import type { SessionConfig } from '@loomdesk/engine-core'
import type { ProviderStore } from '../providers/index.ts'

/** What somebody wants an agent to run on. What it leaves open is as with the agent that starts it. */
export interface WantedModel {
  /** The id of an account, or the short name that the person knows it by. */
  providerId?: string | undefined
  modelId?: string | undefined
  reasoningEffort?: string | undefined
}

export interface ChosenModel {
  providerId: string
  modelId: string
  /** What the agent's configuration has to say of it. Empty on the parent's own model. */
  connection: Partial<SessionConfig>
}

/** Finds the way to an agent's model. Throws where there is none, or more than one. */
export function resolveAgentModel(
  providers: ProviderStore,
  parent: { providerId: string; modelId: string },
  wanted: WantedModel,
): ChosenModel {
  const { providerId, modelId, reasoningEffort } = wanted
  const effort = reasoningEffort === undefined ? {} : { reasoningEffort }
  if (modelId === undefined) {
    if (providerId !== undefined) throw new Error('Subagent provider requires an explicit model.')
    return { ...parent, connection: effort }
  }
  const model = modelId.trim()
  if (model === '') throw new Error('Subagent model must not be empty.')
  const provider = findProvider(providers, parent, model, providerId)
  if (model === parent.modelId && provider === parent.providerId) return { ...parent, connection: effort }
  const { capabilities, ...connection } = providers.connect({ providerId: provider, modelId: model })
  return {
    providerId: provider,
    modelId: model,
    connection: {
      ...connection,
      // These were chosen for another model.
      thinking: undefined,
      thinkingBudgetTokens: undefined,
      reasoningEffort: undefined,
      fastMode: undefined,
      temperature: undefined,
      maxTokensPerTurn: undefined,
      toolContextMetadata: { modelSupportsImages: capabilities.includes('images') },
      ...effort,
    },
  }
}

function findProvider(
  providers: ProviderStore,
  parent: { providerId: string; modelId: string },
  modelId: string,
  wanted: string | undefined,
): string {
  const records = providers.listProviders()
  if (wanted !== undefined) {
    const record = records.find(({ id }) => id === wanted) ?? records.find(({ alias }) => alias === wanted)
    if (!record) throw new Error(`There is no provider with the id "${wanted}".`)
    return record.id
  }
  if (modelId === parent.modelId) return parent.providerId
  const offering = records.filter(({ models = [] }) => models.includes(modelId)).map(({ id }) => id)
  const [only, ...others] = offering
  if (only === undefined) {
    const known = [...new Set(providers.listModelOptions().map((option) => option.modelId))].join(', ')
    throw new Error(
      `No configured provider offers subagent model "${modelId}". Select an exact model from the configured catalog. It has: ${known}.`,
    )
  }
  if (others.length > 0) {
    throw new Error(
      `Subagent model "${modelId}" is available from multiple configured providers: ${offering.join(', ')}. Use a profile with an explicit provider.`,
    )
  }
  return only
}
