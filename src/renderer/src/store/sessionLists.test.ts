import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { sessionOf } from '../components/sessions/sessions.fixture.ts'
import { SessionLists } from './index.ts'

interface Item {
  id: string
  title: string
}

test('a change that comes while the list is being read is not lost to the older answer', async () => {
  const answer = Promise.withResolvers<Item[]>()
  const lists = new SessionLists<Item>({
    read: () => answer.promise,
    pick: (event) => (event.kind === 'session-state' ? { id: event.sessionId, title: event.payload.title } : undefined),
    getId: ({ id }) => id,
    getSessionId: () => 's',
  })
  const stop = lists.store.subscribe(() => {})
  lists.of('s')
  for (const payload of [sessionOf('a', { title: 'Newer' }), sessionOf('new', { title: 'Newer' })]) {
    bridge.play({ kind: 'session-state', sessionId: payload.id, payload })
  }
  answer.resolve([
    { id: 'a', title: 'Older' },
    { id: 'b', title: 'Other' },
  ])
  await vi.waitFor(() =>
    expect(lists.of('s').map(({ id, title }) => `${id} ${title}`)).toEqual(['new Newer', 'a Newer', 'b Other']),
  )
  stop()
})
