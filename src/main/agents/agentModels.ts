/*
 * Turns the model wanted for an agent into one with a usable connection. A named provider is
 * looked up first, then `resolveAgentModel` makes the choice with two callbacks that search the
 * configured providers and open the connection.
 */
import { type ChosenModel, resolveAgentModel, type WantedModel } from '@loomdesk/engine-core/agents'
import type { ProviderStore } from '../providers/index.ts'

/** Gets a model ready that an agent is about to use, which may take minutes. */
export type ReadyModel = (model: { providerId: string; modelId: string }, signal: AbortSignal) => Promise<void>

interface Needs {
  providers: ProviderStore
  readyModel: ReadyModel
}

/** Finds the way to an agent's model among the person's accounts. Throws where there is none, or more than one. */
export async function resolveModelOfAccounts(
  { providers, readyModel }: Needs,
  parent: { providerId: string; modelId: string },
  wanted: WantedModel,
  signal: AbortSignal,
): Promise<ChosenModel> {
  const { providerId, modelId } = wanted
  // An alias is translated only when provider and model are both named; otherwise the provider
  // passes through as given.
  const account = providerId === undefined || modelId === undefined ? providerId : findAccount(providers, providerId)
  return resolveAgentModel(
    parent,
    { ...wanted, providerId: account },
    {
      resolveModelProvider: ({ modelId: model }) => findOffering(providers, model),
      async resolveProviderConnection(choice) {
        // The connection is built only once the model is ready, and `signal` can end that wait.
        await readyModel(choice, signal)
        const { capabilities, ...connection } = providers.connect(choice)
        return { ...connection, toolContextMetadata: { modelSupportsImages: capabilities.includes('images') } }
      },
    },
  )
}

/** Finds a provider by its id or its alias. */
function findAccount(providers: ProviderStore, wanted: string): string {
  const records = providers.listProviders()
  // An id anywhere in the list wins over an alias, so a provider with the alias "a" cannot hide
  // the one whose id is "a".
  const record = records.find(({ id }) => id === wanted) ?? records.find(({ alias }) => alias === wanted)
  if (!record) throw new Error(`There is no provider with the id "${wanted}".`)
  return record.id
}

function findOffering(providers: ProviderStore, modelId: string): string {
  const records = providers.listProviders()
  // A provider without a list of models counts as offering none.
  const offering = records.filter(({ models = [] }) => models.includes(modelId)).map(({ id }) => id)
  const [only, ...others] = offering
  if (only === undefined) {
    // Several providers may list the same model, so the set names each once.
    const known = [...new Set(providers.listModelOptions().map((option) => option.modelId))].join(', ')
    throw new Error(
      `No configured provider offers subagent model "${modelId}". Select an exact model from the configured catalog. It has: ${known}.`,
    )
  }
  // The order of providers does not break a tie: with two offering the model, the error names
  // both.
  if (others.length > 0) {
    throw new Error(
      `Subagent model "${modelId}" is available from multiple configured providers: ${offering.join(', ')}. Use a profile with an explicit provider.`,
    )
  }
  return only
}
