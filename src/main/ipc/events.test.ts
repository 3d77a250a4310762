/*
 * Checks that createEvents gives events to all listeners in one order, even when a listener throws
 * or broadcasts in its turn.
 */
import { expect, test } from 'vitest'
import { createEvents } from './index.ts'

test('an interface that cannot take an event keeps it from no other', () => {
  const received: string[] = []
  const { broadcast, onEvent } = createEvents({ log: { warn() {} } })
  // Listeners are called in the order they were added, so the one that throws has to come first.
  onEvent(() => {
    throw new Error('the window is gone')
  })
  const leave = onEvent(({ kind }) => void received.push(kind))
  broadcast({ kind: 'folders-updated', payload: { folderPath: '/a' } })
  leave()
  broadcast({ kind: 'folders-updated', payload: { folderPath: '/b' } })
  expect(received).toEqual(['folders-updated'])
})

test('what is sent in answer to an event comes behind it for everybody', () => {
  const received: string[] = []
  const { broadcast, onEvent } = createEvents({ log: { warn() {} } })
  const send = (folderPath: string) => broadcast({ kind: 'folders-updated', payload: { folderPath } })
  // "/b" is sent while "/a" is still being delivered. Without the queue, the second listener would
  // get "/b" first.
  onEvent(({ kind, payload }) => {
    if (kind === 'folders-updated' && payload.folderPath === '/a') send('/b')
  })
  onEvent(({ kind, payload }) => kind === 'folders-updated' && received.push(payload.folderPath))
  send('/a')
  send('/c')
  expect(received).toEqual(['/a', '/b', '/c'])
})
