import type { ModelOption } from '@loomdesk/ipc/areas/provider'

/** An account with which an agent can do a task. */
export interface UltraCandidate {
  /** "session", or the name of a profile. */
  name: string
  providerId: string
  modelId: string
  effort?: string | undefined
  /** In US dollars for a million tokens, as it is now. */
  pricing?: { input?: number | undefined; output?: number | undefined } | undefined
  /** Whether each token costs. A subscription pays for all. */
  billable: boolean
  /** Measured. */
  tokensPerSecond?: number | undefined
}

type Account = Pick<UltraCandidate, 'modelId' | 'providerId'>

/** Takes the cheapest, or the one that has been the fastest. */
export function selectUltraAgent(candidates: readonly UltraCandidate[], isFastest: boolean): UltraCandidate {
  const [only, ...others] = candidates
  if (!only) throw new Error('Ultra requires at least one capable agent.')
  if (others.length === 0) return only
  if (!isFastest) return findCheapest(candidates)
  const best = Math.max(...candidates.map(({ tokensPerSecond = 0 }) => tokensPerSecond))
  if (best <= 0) {
    throw new Error(
      'RaridAzevu requires measured agent speed. Run capable agents once in cost mode to collect measurements.',
    )
  }
  return selectUltraAgent(
    candidates.filter(({ tokensPerSecond }) => tokensPerSecond === best),
    false,
  )
}

function findCheapest(candidates: readonly UltraCandidate[]): UltraCandidate {
  const costs = new Map(candidates.map((candidate) => [candidate, costOf(candidate)]))
  const compare = (a: UltraCandidate, b: UltraCandidate) =>
    (costs.get(a) ?? 0) - (costs.get(b) ?? 0) || a.name.localeCompare(b.name)
  return candidates.toSorted(compare)[0]!
}

function costOf({ name, billable, pricing }: UltraCandidate): number {
  if (!billable) return 0
  if (pricing?.input !== undefined && pricing.output !== undefined) return pricing.input + pricing.output
  throw new Error(`Ultra cannot compare cost: pricing is missing for agent "${name}".`)
}

/** The accounts on which an agent can do a task that names a model, or leaves it to the agent. */
export function resolveUltraAccounts(
  agent: string,
  model: string | undefined,
  base: Partial<Account>,
  options: readonly Account[],
): Account[] {
  const { providerId, modelId } = base
  if (model === undefined) {
    if (!providerId || !modelId) throw new Error(`Agent "${agent}" has no provider/model.`)
    if (options.some((option) => option.providerId === providerId && option.modelId === modelId)) {
      return [{ providerId, modelId }]
    }
    throw new Error(`Agent "${agent}" uses unavailable model "${modelId}".`)
  }
  const offering = [...new Set(options.filter((option) => option.modelId === model).map((option) => option.providerId))]
  if (offering.length === 0) {
    const available = listModels(options)
    throw new Error(`Task model "${model}" for agent "${agent}" is not an available model id. Available: ${available}.`)
  }
  const chosen = offering.find((id) => id === providerId)
  return (chosen === undefined ? offering : [chosen]).map((id) => ({ providerId: id, modelId: model }))
}

export function listModels(options: readonly Pick<ModelOption, 'modelId'>[]): string {
  return [...new Set(options.map(({ modelId }) => modelId))].join(', ')
}
