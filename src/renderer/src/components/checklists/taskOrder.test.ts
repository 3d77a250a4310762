/*
 * Runs moveTask on one small checklist and compares the order it gives, written as a single
 * string, with the expected one.
 */
import { expect, test } from 'vitest'
import { PretendChecklist, taskOf } from './checklists.fixture.ts'
import { groupTasks, moveTask, type TaskTarget } from './taskOrder.ts'

const { checklist } = new PretendChecklist(
  [taskOf('a'), taskOf('b'), taskOf('c', { categoryId: 'One' }), taskOf('d', { categoryId: 'One' })],
  ['One', 'Two'],
)

/**
 * In an order, a task in a category has the category in front: "b a One:c" puts b and a outside of
 * all categories and c in One.
 */
const cases: [moved: string, target: TaskTarget, order: string | undefined][] = [
  ['a', { itemId: 'b', side: 'after' }, 'b a One:c One:d'],
  ['b', { itemId: 'a', side: 'before' }, 'b a One:c One:d'],
  ['a', { itemId: 'd', side: 'before' }, 'b One:c One:a One:d'],
  ['d', { itemId: 'b', side: 'after' }, 'a b d One:c'],
  ['c', { categoryId: 'Two' }, 'a b One:d Two:c'],
  ['d', { categoryId: null }, 'a b d One:c'],
  // Nothing to save.
  ['a', { itemId: 'a', side: 'after' }, undefined],
  ['a', { itemId: 'b', side: 'before' }, undefined],
  ['d', { categoryId: 'One' }, undefined],
]
test.each(cases)('moves %s to %j', (moved, target, order) => {
  const places = moveTask(groupTasks(checklist), moved, target)
  // The optional chain lets an undefined result through, so "nothing changes" differs from an
  // order.
  expect(places?.map(({ itemId, categoryId }) => (categoryId ? `${categoryId}:${itemId}` : itemId)).join(' ')).toBe(
    order,
  )
})
