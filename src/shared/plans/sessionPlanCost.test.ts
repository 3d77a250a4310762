/*
 * Adds up the usage of plan items, in total and by agent, and checks how costs and changed agents
 * are told. A single item without a price makes the sums it belongs to unknown, instead of too
 * low.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { expect, test } from 'vitest'
import { formatPlanCost, planAgentMismatch, sessionPlanCostSummary } from './sessionPlanCost.ts'

const item = (agent: string | undefined, costUsd?: number): PlanItem => ({
  id: `${agent}`,
  title: '',
  status: 'done',
  type: 'task',
  agent,
  usage: { inputTokens: 10, outputTokens: 1, costUsd },
})

test('a cost is known only when each part of it is', () => {
  // Leaves an item without any usage, which is neither counted nor makes the total unknown.
  const { usage, ...unused } = item('zoe')
  expect(usage).toBeDefined()
  const known = [item('zoe', 1), item('ana', 2), unused]
  expect(sessionPlanCostSummary(known)).toEqual({
    itemsWithUsage: 2,
    totalInputTokens: 20,
    totalOutputTokens: 2,
    totalCostUsd: 3,
    byAgent: [
      { agent: 'ana', items: 1, inputTokens: 10, outputTokens: 1, costUsd: 2 },
      { agent: 'zoe', items: 1, inputTokens: 10, outputTokens: 1, costUsd: 1 },
    ],
  })
  const { byAgent, totalCostUsd } = sessionPlanCostSummary([item(undefined, 1), item('zoe'), ...known])
  expect(totalCostUsd).toBeUndefined()
  // The unpriced item takes away the cost of "zoe" and of the total, but not that of "ana". Items
  // without an agent form a group of their own under null.
  expect(byAgent.map(({ agent, items, costUsd }) => [agent, items, costUsd])).toEqual([
    ['ana', 1, 2],
    ['zoe', 2, undefined],
    [null, 1, 1],
  ])
  // `toEqual` would accept a key that holds undefined, so its absence is checked separately.
  expect(sessionPlanCostSummary([unused])).not.toHaveProperty('totalCostUsd')
})

test('small costs are not free, and another agent than the planned one is told', () => {
  expect([0, 0.004, 1.234].map(formatPlanCost)).toEqual(['$0.00', '<$0.01', '$1.23'])
  expect(planAgentMismatch({ ...item('dear'), plannedAgent: 'cheap' })).toEqual({ planned: 'cheap', ran: 'dear' })
  expect(planAgentMismatch({ ...item('dear'), plannedAgent: 'dear' })).toBeUndefined()
})
