/*
 * Checks that a sink which throws neither stops the broadcast nor keeps later sinks from their
 * event.
 */
import { expect, test } from 'vitest'
import { addEventSink, broadcastEvent } from './index.ts'

test('an interface that cannot take an event keeps it from no other', () => {
  const received: string[] = []
  // The failing sink is added first, so the second one is reached only if its error is caught.
  const removers = [
    addEventSink(() => {
      throw new Error('the window is gone')
    }),
    addEventSink(({ kind }) => void received.push(kind)),
  ]
  broadcastEvent({ kind: 'folders-updated', payload: { folderPath: '/a' } })
  for (const remove of removers) remove()
  // Nobody listens any more, so this second event must not appear in the list.
  broadcastEvent({ kind: 'folders-updated', payload: { folderPath: '/b' } })
  expect(received).toEqual(['folders-updated'])
})
