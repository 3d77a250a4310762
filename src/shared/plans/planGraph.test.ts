/*
 * Runs the functions on plans small enough to trace by hand: reading order, faulty dependencies,
 * what is ready, what waits for what, and which item a turn has changed. Circles and unknown ids
 * appear throughout, since each walk has to end and lose no item because of them.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { expect, test } from 'vitest'
import {
  attributeTransition,
  droppedDependencyOrphans,
  nextReadyItems,
  planDependencyErrorMessage,
  planTree,
  unblockingWeight,
  unmetDependencies,
  validatePlanDependencies,
} from './planGraph.ts'

/**
 * Without an `order`, an item sorts behind its siblings that have one, and equal ones keep their
 * place in the list.
 */
const item = (id: string, fields: Partial<PlanItem> = {}): PlanItem => ({
  id,
  title: id.toUpperCase(),
  status: 'pending',
  type: 'task',
  ...fields,
})

test('the tree follows the order of the plan, and what is done sinks with all that is below it', () => {
  const items = [
    item('a', { status: 'done', order: 0 }),
    item('a1', { parentId: 'a' }),
    item('b', { order: 1 }),
    item('b-done', { parentId: 'b', status: 'done' }),
    item('b-open', { parentId: 'b' }),
    item('last', { parentId: '' }),
    item('c', { order: 2, status: 'dropped' }),
    item('ghost', { parentId: 'gone', order: 3 }),
    // Each stands below the other.
    item('x', { parentId: 'y' }),
    item('y', { parentId: 'x' }),
  ]
  // An empty or unknown parent makes a root, so "last" and "ghost" stand at depth 0. Only done
  // items sink, which is why the dropped "c" keeps its place. No root leads to "x" and "y", so
  // they are added at the end, beginning with the one listed first.
  expect(planTree(items).map((node) => `${node.depth} ${node.item.id}`)).toEqual([
    '0 b',
    '1 b-open',
    '1 b-done',
    '0 c',
    '0 ghost',
    '0 last',
    '0 a',
    '1 a1',
    '0 x',
    '1 y',
  ])
})

test('unknown and circular dependencies are named once each, however long the chain', () => {
  const items = [
    item('a', { dependsOn: ['b', 'gone'] }),
    item('b', { dependsOn: ['a'] }),
    item('self', { dependsOn: ['self'] }),
    item('c', { dependsOn: ['b'] }),
  ]
  // "c" leads into the circle of "a" and "b" without being part of it, so it is not named.
  expect(validatePlanDependencies(items)).toEqual([
    { kind: 'missing', itemId: 'a', missingIds: ['gone'] },
    { kind: 'cycle', itemIds: ['a', 'b'] },
    { kind: 'cycle', itemIds: ['self'] },
  ])
  expect(planDependencyErrorMessage(items)).toBe(
    '"A" depends on unknown task(s): gone; dependency cycle: A → B → A; dependency cycle: SELF → SELF',
  )
  // Reversed, the list begins with the item at the far end of the chain, so the first walk is
  // 20,000 steps deep.
  const chain = Array.from({ length: 20_000 }, (_, at) => item(`${at}`, { dependsOn: at > 0 ? [`${at - 1}`] : [] }))
  expect(planDependencyErrorMessage(chain.toReversed())).toBeUndefined()
})

test('a dropped dependency blocks for good, and an unknown one does not', () => {
  const items = [
    item('dropped', { status: 'dropped' }),
    item('stranded', { dependsOn: ['dropped'] }),
    item('free', { dependsOn: ['gone'], order: 1 }),
    item('mark', { type: 'milestone' }),
    item('next', { order: 0 }),
    item('begun', { status: 'in_progress', order: 9 }),
  ]
  expect([...unmetDependencies(items)]).toEqual([['stranded', [items[0]]]])
  expect(droppedDependencyOrphans(items)).toEqual([{ item: items[1], droppedDeps: [items[0]] }])
  // "begun" comes first despite its order of 9, and the milestone is no work to pick up.
  expect(nextReadyItems(items).map(({ id }) => id)).toEqual(['begun', 'next', 'free'])
  expect(nextReadyItems(items.slice(0, 2))).toEqual([])
})

const weigh = (items: PlanItem[]) => Object.fromEntries(unblockingWeight(items))

test('weighs an item by the open ones that wait for it, also in a circle', () => {
  const done = item('d', { dependsOn: ['a'], status: 'done' })
  // "c" reaches "a" by way of "b", which makes 2. The finished "d" waits for nothing any more and
  // is not counted.
  expect(weigh([item('a'), item('b', { dependsOn: ['a'] }), item('c', { dependsOn: ['b'] }), done])).toEqual({
    a: 2,
    b: 1,
    c: 0,
    d: 0,
  })
  // An item never counts itself, so the circle gives 1 each.
  expect(weigh([item('a', { dependsOn: ['b'] }), item('b', { dependsOn: ['a'] })])).toEqual({ a: 1, b: 1 })
})

test('a turn that has blocked one item is told from one that has blocked several', () => {
  const before = new Map([['old', 'blocked'] as const, ['a', 'pending'] as const])
  const blocked = (id: string, fields?: Partial<PlanItem>) => item(id, { status: 'blocked', ...fields })
  const items = [blocked('old'), blocked('mark', { type: 'milestone' }), item('b')]
  // "old" was blocked before, "mark" is a milestone, and "b" is still pending.
  expect(attributeTransition(before, items, 'blocked')).toEqual({ kind: 'none' })
  expect(attributeTransition(before, [...items, blocked('a')], 'blocked')).toEqual({ kind: 'item', itemId: 'a' })
  // "new" is absent from the earlier statuses, which counts as a change.
  expect(attributeTransition(before, [...items, blocked('a'), blocked('new')], 'blocked')).toEqual({
    kind: 'ambiguous',
    itemIds: ['a', 'new'],
  })
})
