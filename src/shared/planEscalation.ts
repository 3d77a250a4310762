import type { AgentProfile } from '@loomdesk/ipc/areas/profile'
import { rankEffort } from './effortScale.ts'

type RankedProfile = Pick<AgentProfile, 'models' | 'name' | 'reasoningEffort'>

/** Profiles from the cheapest to the most capable, by their names. */
export interface EscalationOrder {
  source: 'manual' | 'derived'
  order: string[]
  excluded: { name: string; reason: 'effort-unknown' | 'model-not-comparable' | 'tied' | 'unknown-profile' }[]
}

/** The order that the person has made, else the one that follows from the profiles. */
export function resolveEscalationOrder(
  profiles: readonly RankedProfile[],
  manual: readonly string[] | null,
): EscalationOrder {
  if (!manual?.length) return deriveOrder(profiles)
  const isKnown = (name: string) => profiles.some((profile) => profile.name === name)
  const names = [...new Set(manual)]
  return {
    source: 'manual',
    order: names.filter(isKnown),
    // A deleted profile leaves a gap that people see.
    excluded: names.filter((name) => !isKnown(name)).map((name) => ({ name, reason: 'unknown-profile' })),
  }
}

/** Only profiles on the same model can be compared: by how hard they think. Where that leaves a doubt, there is no order. */
function deriveOrder(profiles: readonly RankedProfile[]): EscalationOrder {
  const excluded: EscalationOrder['excluded'] = []
  const exclude = (left: readonly RankedProfile[], reason: EscalationOrder['excluded'][number]['reason']) => {
    excluded.push(...left.map(({ name }) => ({ name, reason })))
  }
  const byModel = Map.groupBy(profiles, nameModels)
  const [largest = [], second = [], ...smaller] = [...byModel.values()].toSorted((a, b) => b.length - a.length)
  const isTied = largest.length === second.length
  exclude(isTied ? profiles : [second, ...smaller].flat(), 'model-not-comparable')

  const comparable = isTied ? [] : largest
  exclude(
    comparable.filter((profile) => rankOf(profile) < 0),
    'effort-unknown',
  )
  const byEffort = Map.groupBy(
    comparable.filter((profile) => rankOf(profile) >= 0),
    rankOf,
  )
  const order: RankedProfile[] = []
  for (const [, equals] of [...byEffort].toSorted(([a], [b]) => a - b)) {
    if (equals.length === 1) order.push(...equals)
    else exclude(equals, 'tied')
  }
  if (order.length < 2) exclude(order.splice(0), 'tied')
  return { source: 'derived', order: order.map(({ name }) => name), excluded }
}

/** A key for the models that a profile names. Profiles that name none share one, since they run on the same model. */
function nameModels({ models }: RankedProfile): string {
  return JSON.stringify(models.map(({ providerId, modelId }) => [providerId, modelId]))
}

/** A profile with models says of each how hard it thinks. */
function rankOf({ models, reasoningEffort = models[0]?.reasoningEffort }: RankedProfile): number {
  return rankEffort(reasoningEffort ?? '')
}

export type EscalationDecision =
  | { kind: 'retry'; from: string; to: string }
  | { kind: 'stop'; reason: 'already-escalated' | 'disabled' | 'no-order' | 'top-of-order' | 'unknown-agent' }

interface FailedAttempt {
  /** The session's own switch. */
  enabled: boolean
  order: readonly string[]
  /** Absent when nobody can tell who has failed. */
  failedAgent?: string | undefined
  /** The task was tried again before, which happens once. */
  alreadyEscalated: boolean
}

/** Whether a task that an agent has failed is tried again, and by whom. */
export function decideEscalation(attempt: FailedAttempt): EscalationDecision {
  const { enabled, order, failedAgent, alreadyEscalated } = attempt
  if (!enabled) return { kind: 'stop', reason: 'disabled' }
  if (alreadyEscalated) return { kind: 'stop', reason: 'already-escalated' }
  if (order.length < 2) return { kind: 'stop', reason: 'no-order' }
  const rung = failedAgent === undefined ? -1 : order.indexOf(failedAgent)
  if (failedAgent === undefined || rung === -1) return { kind: 'stop', reason: 'unknown-agent' }
  const to = order[rung + 1]
  return to === undefined ? { kind: 'stop', reason: 'top-of-order' } : { kind: 'retry', from: failedAgent, to }
}

interface Usage {
  inputTokens: number
  outputTokens: number
  costUsd?: number
}

interface EscalatedItem {
  /** The usage of both attempts together. */
  usage?: Usage
  escalation?: { failedAgent: string; retriedAgent: string; failedUsage?: Usage }
}

/** What each attempt at a task has used, where that is known. Nothing for a task that was never tried again. */
export function escalationAttemptCosts({ usage, escalation }: EscalatedItem) {
  if (!escalation) return undefined
  const { failedAgent, retriedAgent, failedUsage } = escalation
  const failed = failedUsage && { ...failedUsage }
  return {
    failedAgent,
    retriedAgent,
    ...(failed && { failed }),
    ...(failed && usage && { retried: subtract(usage, failed) }),
  }
}

function subtract(total: Usage, part: Usage): Usage {
  const hasCosts = total.costUsd !== undefined && part.costUsd !== undefined
  return {
    inputTokens: total.inputTokens - part.inputTokens,
    outputTokens: total.outputTokens - part.outputTokens,
    ...(hasCosts && { costUsd: total.costUsd! - part.costUsd! }),
  }
}
