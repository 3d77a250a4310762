import { expect, test } from 'vitest'
import { createEvents } from './index.ts'

test('an interface that cannot take an event keeps it from no other', () => {
  const received: string[] = []
  const { broadcast, onEvent } = createEvents({ log: { warn() {} } })
  onEvent(() => {
    throw new Error('the window is gone')
  })
  const leave = onEvent(({ kind }) => void received.push(kind))
  broadcast({ kind: 'folders-updated', payload: { folderPath: '/a' } })
  leave()
  broadcast({ kind: 'folders-updated', payload: { folderPath: '/b' } })
  expect(received).toEqual(['folders-updated'])
})
