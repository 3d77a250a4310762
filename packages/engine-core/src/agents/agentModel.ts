import type { ModelChange } from '@loomdesk/engine-agents'

/** What somebody wants an agent to run on. What it leaves open is as with the agent that starts it. */
export interface WantedModel {
  /** The id of an account. */
  providerId?: string | undefined
  modelId?: string | undefined
  reasoningEffort?: string | undefined
}

type Awaitable<T> = T | Promise<T>

/** How agents get to other models than that of their session. Without it, they cannot. */
export interface AgentModelSource {
  /** Whatever an agent asks for, those that it starts have its own model. */
  useOwnModel?: boolean
  /** Finds the account that offers a model. */
  resolveModelProvider?: (wanted: { modelId: string }) => Awaitable<string>
  resolveProviderConnection?: (wanted: { providerId: string; modelId: string }) => Awaitable<Partial<ModelChange>>
}

export interface ChosenModel {
  providerId: string
  modelId: string
  /** What the agent's configuration has to say of it. Empty on the parent's own model. */
  connection: Partial<ModelChange>
}

/** Finds the way to an agent's model. Throws where there is none. */
export async function resolveAgentModel(
  parent: { providerId: string; modelId: string },
  { providerId, modelId, reasoningEffort }: WantedModel,
  { useOwnModel, resolveModelProvider, resolveProviderConnection }: AgentModelSource,
): Promise<ChosenModel> {
  const effort = reasoningEffort === undefined ? {} : { reasoningEffort }
  if (modelId === undefined && providerId !== undefined) {
    throw new Error('Subagent provider requires an explicit model.')
  }
  if (useOwnModel || modelId === undefined) return { ...parent, connection: effort }
  const model = modelId.trim()
  if (model === '') throw new Error('Subagent model must not be empty.')
  if (model === parent.modelId && (providerId === undefined || providerId === parent.providerId)) {
    return { ...parent, connection: effort }
  }
  if (providerId === undefined && !resolveModelProvider) {
    throw new Error(`Cannot resolve subagent model "${model}": no configured-model provider resolver.`)
  }
  if (!resolveProviderConnection) {
    throw new Error(`Cannot resolve subagent model "${model}": no provider-connection resolver.`)
  }
  const provider = (providerId ?? (await resolveModelProvider?.({ modelId: model })) ?? '').trim()
  if (provider === '') throw new Error(`No configured provider for subagent model "${model}".`)
  const connection = await resolveProviderConnection({ providerId: provider, modelId: model })
  if (!connection.providerId?.trim()) throw new Error('Subagent provider resolver returned no engine providerId.')
  return {
    providerId: provider,
    modelId: model,
    connection: {
      knownModels: undefined,
      // A key is for its own provider alone.
      apiKey: undefined,
      apiKeyResolver: undefined,
      ...connection,
      modelId: model,
      // The settings for thinking were chosen for another model.
      thinking: undefined,
      thinkingBudgetTokens: undefined,
      reasoningEffort: undefined,
      fastMode: undefined,
      temperature: undefined,
      maxTokensPerTurn: undefined,
      ...effort,
    },
  }
}
