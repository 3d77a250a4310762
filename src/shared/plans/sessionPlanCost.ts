import type { PlanItem, PlanItemUsage } from '@loomdesk/ipc/areas/plan'

/** Stands for the agent of items that do not say who ran them. */
const PLAN_AGENT_UNKNOWN = null

interface PlanAgentCost extends PlanItemUsage {
  agent: string | typeof PLAN_AGENT_UNKNOWN
  items: number
}

export interface PlanCostSummary {
  itemsWithUsage: number
  totalInputTokens: number
  totalOutputTokens: number
  /** Known only when the cost of every item is: part of it would pass for the whole. */
  totalCostUsd?: number
  byAgent: PlanAgentCost[]
}

export function sessionPlanCostSummary(items: readonly PlanItem[]): PlanCostSummary {
  const used = items.flatMap(({ agent, usage }) => (usage ? [{ agent: agent ?? PLAN_AGENT_UNKNOWN, usage }] : []))
  const total = sumUsage(used.map(({ usage }) => usage))
  const byAgent = [...Map.groupBy(used, ({ agent }) => agent)].map(([agent, group]) => ({
    agent,
    items: group.length,
    ...sumUsage(group.map(({ usage }) => usage)),
  }))
  return {
    itemsWithUsage: used.length,
    totalInputTokens: total.inputTokens,
    totalOutputTokens: total.outputTokens,
    ...(used.length > 0 && total.costUsd !== undefined && { totalCostUsd: total.costUsd }),
    byAgent: byAgent.toSorted(({ agent: a }, { agent: b }) => {
      if (a === PLAN_AGENT_UNKNOWN) return 1
      return b === PLAN_AGENT_UNKNOWN ? -1 : a.localeCompare(b)
    }),
  }
}

function sumUsage(usages: readonly PlanItemUsage[]): PlanItemUsage {
  const sum = (read: (usage: PlanItemUsage) => number) => usages.reduce((total, usage) => total + read(usage), 0)
  const isKnown = usages.every(({ costUsd }) => costUsd !== undefined)
  return {
    inputTokens: sum(({ inputTokens }) => inputTokens),
    outputTokens: sum(({ outputTokens }) => outputTokens),
    ...(isKnown && { costUsd: sum(({ costUsd = 0 }) => costUsd) }),
  }
}

/** What was planned and what ran, where the two differ. */
export function planAgentMismatch({ agent, plannedAgent }: PlanItem): { planned: string; ran: string } | undefined {
  if (!agent || !plannedAgent || agent === plannedAgent) return undefined
  return { planned: plannedAgent, ran: agent }
}

/** A real expense never reads as free. */
export function formatPlanCost(costUsd: number): string {
  return costUsd > 0 && costUsd < 0.01 ? '<$0.01' : `$${costUsd.toFixed(2)}`
}
