/*
 * Checks how the flat list of a plan becomes visible rows, how its progress is counted, and which
 * new order a move gives. Tasks are written as short ids, so that the expected rows and orders can
 * be read as plain text.
 */
import { expect, test } from 'vitest'
import { taskOf } from './plans.fixture.ts'
import { arrangePlan, moveTask, planProgress } from './planRows.ts'

const milestone = { type: 'milestone' } as const

test('a task hides what is below it until it is open, and a milestone hides nothing', () => {
  const items = [
    taskOf('parent'),
    taskOf('child', { parentId: 'parent', status: 'done' }),
    taskOf('grandchild', { parentId: 'child' }),
    taskOf('M', milestone),
    taskOf('below M', { parentId: 'M' }),
    taskOf('dropped', { status: 'dropped' }),
    taskOf('left', { parentId: 'dropped' }),
  ]
  const show = (...openIds: string[]) =>
    arrangePlan(items, new Set(openIds)).map(({ item, depth }) => `${depth} ${item.id}`)
  // What is below a milestone stands at its own depth, and a task whose parent was dropped moves
  // up to the top.
  expect(show()).toEqual(['0 parent', '0 M', '0 below M', '0 left'])
  expect(show('parent')).toEqual(['0 parent', '1 child', '0 M', '0 below M', '0 left'])
  // Opening the child shows nothing while its parent is still closed.
  expect(show('child')).toEqual(show())
  expect(arrangePlan(items, new Set())[0]).toMatchObject({ children: 1, childrenDone: 1 })
  // Neither the milestone nor the dropped task counts, which leaves five of the seven.
  expect(planProgress(items)).toEqual({ done: 1, total: 5 })
})

test.each([
  { level: 'a b c', moved: 'b', target: 'a', result: 'b a c' },
  { level: 'a M b', moved: 'a', target: 'b', result: 'b M a' },
  { level: 'a b M c', moved: 'c', target: 'a', result: 'c a M b' },
  { level: 'a M b', moved: 'a', target: 'M', result: undefined },
  { level: 'a b', moved: 'x', target: 'a', result: undefined },
])('in "$level", $moved takes the place of $target', ({ level, moved, target, result }) => {
  const items = level
    .split(' ')
    // A parent that is gone, none, and an empty one are the same.
    .map((id, order) => taskOf(id, { order, ...(id === 'M' && milestone), ...(id === 'b' && { parentId: 'gone' }) }))
  // The extra x lies below a, so it shares no parent with a target and cannot take its place.
  const places = moveTask([...items, taskOf('x', { parentId: 'a' })], moved, target)
  expect(places?.map(({ id }) => id).join(' ')).toBe(result)
  // The places come in their new order, numbered from 0. A refused move has none and passes.
  expect(places?.every(({ order }, index) => order === index) ?? true).toBe(true)
})
