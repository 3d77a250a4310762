import type { PlanItem, PlanItemUsage } from '@loomdesk/ipc/areas/plan'
import { isWork } from '../../shared/plans/planGraph.ts'

/** What a turn has done for an item. */
export interface PlanExecution {
  id: string
  usage: PlanItemUsage
  /** The agent profile that has done the work, if there was one. */
  ran?: Required<Pick<PlanItem, 'agent'>> & Pick<PlanItem, 'effort' | 'model'>
  /** Set when the profile `from` has failed at the item and `to` is to try next. */
  retry?: { from: string; to: string }
}

export type PlanStatuses = ReadonlyMap<string, PlanItem['status']>

/** The items that a turn has worked on: those that it has finished or blocked, and those still in progress. */
export function listWorkedItems(items: readonly PlanItem[], before: PlanStatuses | undefined): PlanItem[] {
  return items.filter((item) => {
    const { id, status } = item
    if (!isWork(item)) return false
    return status === 'in_progress' || (before && isEnd(status) && before.get(id) !== status)
  })
}

/** Divides what a turn has used evenly among its items, since nobody can tell which of them has taken how much. */
export function divideUsage({ inputTokens, outputTokens, costUsd }: PlanItemUsage, count: number): PlanItemUsage[] {
  const share = (total: number, index: number) => Math.floor(total / count) + (index < total % count ? 1 : 0)
  return Array.from({ length: count }, (_, index) => ({
    inputTokens: share(inputTokens, index),
    outputTokens: share(outputTokens, index),
    ...(costUsd !== undefined && { costUsd: costUsd / count }),
  }))
}

/** A cost of which a part is not known is not known. */
export function mergeItemUsage(previous: PlanItemUsage | undefined, next: PlanItemUsage): PlanItemUsage {
  if (!previous) return next
  const hasCosts = previous.costUsd !== undefined && next.costUsd !== undefined
  return {
    inputTokens: previous.inputTokens + next.inputTokens,
    outputTokens: previous.outputTokens + next.outputTokens,
    ...(hasCosts && { costUsd: previous.costUsd! + next.costUsd! }),
  }
}

export function recordExecutions(items: readonly PlanItem[], executions: readonly PlanExecution[]): PlanItem[] {
  const byId = new Map(executions.map((execution) => [execution.id, execution]))
  return items.map((item) => {
    const execution = byId.get(item.id)
    return execution ? recordExecution(item, execution) : item
  })
}

function recordExecution(item: PlanItem, { usage, ran, retry }: PlanExecution): PlanItem {
  const { agent, plannedAgent = agent, pinnedFields = [] } = item
  const executed: PlanItem = {
    ...item,
    usage: mergeItemUsage(item.usage, usage),
    ...(ran && !pinnedFields.includes('agent') && { agent: ran.agent, plannedAgent }),
    ...(ran && !pinnedFields.includes('model') && { model: ran.model }),
    ...(ran && !pinnedFields.includes('effort') && { effort: ran.effort }),
  }
  // Meanwhile, a person may have decided about it.
  if (!retry || item.status !== 'blocked') return executed
  return {
    ...executed,
    status: 'pending',
    agent: retry.to,
    ...(!pinnedFields.includes('model') && { model: undefined }),
    ...(!pinnedFields.includes('effort') && { effort: undefined }),
    escalation: { failedAgent: retry.from, retriedAgent: retry.to, failedUsage: executed.usage },
  }
}

function isEnd(status: PlanItem['status']): boolean {
  return status === 'done' || status === 'blocked'
}
