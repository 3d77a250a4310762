/*
 * Holds back the answer of a list while two events arrive, then checks that the events win over
 * the older items.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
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
  // The store follows events only while it has a listener, so this must come before they are
  // played.
  const stop = lists.store.subscribe(() => {})
  lists.of('s')
  for (const sessionId of ['a', 'new']) {
    const payload = { id: sessionId, title: 'Newer' } as SessionSummary
    bridge.play({ kind: 'session-state', sessionId, payload })
  }
  // 'a' is replaced in its place, while 'new' is unknown to the answer and goes to the front.
  answer.resolve([
    { id: 'a', title: 'Older' },
    { id: 'b', title: 'Other' },
  ])
  await vi.waitFor(() =>
    expect(lists.of('s').map(({ id, title }) => `${id} ${title}`)).toEqual(['new Newer', 'a Newer', 'b Other']),
  )
  stop()
})
