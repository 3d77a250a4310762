/*
 * Lets a person and an agent change the same item in turn. The edit of the person pins the fields
 * it sets, the merge for the agent then skips those, and releasing or reopening lifts the pins
 * again.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { expect, test } from 'vitest'
import { applyUserPatch, mergeAgentPatch, pinnedFieldsForUserAdd } from './planPins.ts'

const item: PlanItem = { id: 'a', title: 'Old', status: 'pending', type: 'task' }

test('what a person has written survives an agent, and the rest of its change is taken', () => {
  const edited = applyUserPatch(item, { title: 'Mine', dependsOn: ['x'] })
  const patch = { title: 'Agents', note: 'New', status: 'done', dependsOn: ['x'] } as const
  // The copied `dependsOn` is another array with the same content, so it is compared by its
  // elements and not reported as refused.
  expect(mergeAgentPatch(edited, { ...patch, dependsOn: [...patch.dependsOn] })).toEqual({
    item: {
      ...item,
      title: 'Mine',
      dependsOn: ['x'],
      pinnedFields: ['title', 'dependsOn'],
      note: 'New',
      status: 'done',
    },
    rejected: [{ field: 'title', kept: 'Mine', attempted: 'Agents' }],
  })
})

test('a person gives a field back by releasing it, or an item by opening it again', () => {
  const pinned = applyUserPatch(item, { title: 'Mine', status: 'blocked' })
  expect(mergeAgentPatch(pinned, { status: 'dropped' }).item.status).toBe('blocked')
  // Setting "pending" would otherwise pin the status anew, and agents could not move the item on.
  const reopened = applyUserPatch(pinned, { status: 'pending' })
  expect(reopened.pinnedFields).toEqual(['title'])
  // With the last pin gone, `pinnedFields` disappears too, while the title keeps the person's
  // value.
  expect(applyUserPatch(reopened, {}, ['title'])).toEqual({ ...item, title: 'Mine' })
  expect(() => applyUserPatch(item, { agent: 'a', title: 'b' }, ['title', 'agent'])).toThrow(
    'plan edit: item "a" cannot set and unpin the same field(s): title, agent',
  )
})

test('whoever creates an item fixes its content, not its progress', () => {
  expect(pinnedFieldsForUserAdd({ ...item, note: 'n', order: 1 })).toEqual(['title', 'note', 'type'])
})
