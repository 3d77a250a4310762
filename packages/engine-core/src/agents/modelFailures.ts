import type { WantedModel } from './agentModel.ts'

/** After so many failures in one turn of the conversation, a model is not tried again before the next one. */
export const PROFILE_MODEL_FAILURE_LIMIT = 2

const REMEMBERED_RUNS = 20

/** Knows which models of profiles have failed lately, by the run of the agent that hands out the work. */
export class ModelFailures {
  readonly #runs = new Map<string, Map<string, number>>()

  isRetired(runId: string, model: WantedModel): boolean {
    return (this.#runs.get(runId)?.get(nameModel(model)) ?? 0) >= PROFILE_MODEL_FAILURE_LIMIT
  }

  record(runId: string, model: WantedModel): void {
    const counts = this.#runs.get(runId) ?? new Map<string, number>()
    this.#runs.set(runId, counts)
    counts.set(nameModel(model), (counts.get(nameModel(model)) ?? 0) + 1)
    for (const oldest of [...this.#runs.keys()].slice(0, -REMEMBERED_RUNS)) this.#runs.delete(oldest)
  }
}

/** Names a model for people and agents. */
export function nameModel({ providerId, modelId = "the session's model" }: WantedModel): string {
  return providerId === undefined ? modelId : `${providerId}/${modelId}`
}
