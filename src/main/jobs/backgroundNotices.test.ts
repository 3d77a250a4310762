/*
 * Counts the turns that BackgroundNotices starts for a session in which every turn fails. The
 * mocked startTurn hands the failure straight back through onTurnAtRest, so each attempt leads to
 * the next, while the clock is moved by hand. One session record, replaced at each update, carries
 * the news from the first instance to the second.
 */
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SessionRecord } from '../sessions/index.ts'
import { BackgroundNotices } from './backgroundNotices.ts'

const HOUR_MS = 60 * 60_000

// Waits of 1, 2, 4 seconds and so on put the turns at 0, 1, 3, 7 up to 2047 seconds. That makes
// twelve, since the next falls at 4095, after the hour. Refusals stop at the fifth.
test.for([
  { kind: 'credit', turns: 5 },
  { kind: undefined, turns: 5 },
  { kind: 'busy', turns: 12 },
  { kind: 'connection', turns: 12 },
] as const)('an agent whose turns fail by "$kind" is given $turns of them in an hour', async ({ kind, turns }) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const failed = { end: 'failed', failure: { kind, message: 'No.' } } as unknown as TurnStamp
  let session = { id: 's', state: 'idle', spentUsd: 0 } as SessionRecord
  const startTurn = vi.fn<() => Promise<void>>(async () => void notices.sessionModule.onTurnAtRest('s', failed))
  const open = () =>
    new BackgroundNotices({
      sessions: {
        delivery: { startTurn },
        startup: { waitUntilReady: async () => {} },
        store: {
          refreshSessionsFromDisk() {},
          records: () => [session],
          rawRecord: () => session,
          requireRecord: () => session,
          update: (_: string, change: (newest: SessionRecord) => object) =>
            (session = { ...session, ...change(session) }),
        },
      },
      onEvent: () => () => {},
      broadcast() {},
    } as never)
  let notices = open()
  const news = { sessionId: 's', payload: '{}', deliveryMode: 'auto', createdAt: 0 } as const
  notices.receive({ ...news, eventId: 'first' })
  await vi.advanceTimersByTimeAsync(HOUR_MS)
  expect(startTurn).toHaveBeenCalledTimes(turns)
  if (turns > 5) return

  // The count of refusals still stands at five, so further news gets one turn and no retry.
  notices.receive({ ...news, eventId: 'second' })
  await vi.advanceTimersByTimeAsync(HOUR_MS)
  expect(startTurn).toHaveBeenCalledTimes(turns + 1)
  // A new instance starts with no count. It stays quiet because the stored news is 'pending' by
  // now.
  notices = open()
  await notices.start()
  await vi.advanceTimersByTimeAsync(HOUR_MS)
  expect(startTurn).toHaveBeenCalledTimes(turns + 1)
  expect(session.pendingBackgroundCompletions).toMatchObject([{ eventId: 'first' }, { eventId: 'second' }])
})
