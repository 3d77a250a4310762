/*
 * Checks the notes on a session's work at two levels. Events made by hand go straight through the
 * functions that describe and link them, and a whole application with a pretend model shows notes,
 * counts and read markers working together, also across a restart. The expected headlines are
 * Spanish, as the code writes them in that language only.
 */
import type { SessionStreamEvent } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { activityFromAgentEvent } from './activity.ts'
import { headline, uniqueLinks } from './awaySummary.ts'

const place = { eventId: '1', sessionId: 's', cursor: 1, revision: 1, occurredAt: 0 }
/**
 * `as const` keeps the literal types, without which the spread events would not fit the union of
 * stream events.
 */
const tool = { type: 'content_start', contentType: 'tool', toolCallId: 'c', input: {} } as const
const notice = { type: 'notice', noticeType: 'status' } as const

test.each<[SessionStreamEvent, object]>([
  [
    { ...tool, toolName: 'apply_patch' },
    { kind: 'tool_started', mutation: true },
  ],
  [
    { ...tool, toolName: 'read_files' },
    { kind: 'tool_started', mutation: false },
  ],
  [
    { ...notice, message: 'Approval needed' },
    { kind: 'waiting', waitReason: 'provider' },
  ],
  [
    { ...notice, message: 'It failed', reason: 'api_error' },
    { kind: 'error', errorCode: 'api_error' },
  ],
])('of the event %j it is noted that %j', (event, noted) => {
  const activity = activityFromAgentEvent({ ...place, event: { ...event, conversationId: 't1' } })!
  expect(activity).toMatchObject({ ...noted, links: [{ kind: 'turn', id: 't1' }] })
  // Both events link to turn `t1`, which is kept once, and the artifact adds the second link.
  expect(uniqueLinks([activity, { ...activity, artifactId: 'a' }])).toHaveLength(2)
})

test('pieces of an answer are not worth a note', () => {
  const event = { type: 'content_start', contentType: 'text', text: 'Hi' } as const
  expect(activityFromAgentEvent({ ...place, event })).toBe(undefined)
})

test('a session tells each device what is new, and a failed turn is not called finished', async () => {
  const { ask, create, invoke, restart, server } = await openAgentWorld()
  // `editor` contains `edit`, so this call counts as a change.
  const write = { call: 'editor', input: { path: 'a.txt', new_text: 'Hi' } }
  server.play({ Write: [write, 'Written.'], Fail: [{ fail: 400, message: 'No.' }] })
  const sessionId = await create()
  // Marks what it returns as read, so each call moves the marker of the device forward.
  const read = async () => (await invoke('away:summary', { sessionId, markRead: true })).summary
  // Nothing has been noted yet, and a session without events is idle.
  expect(await read()).toMatchObject({ status: 'idle' })
  await ask(sessionId, 'Write')
  expect(await read()).toMatchObject({
    status: 'completed',
    headline: 'La sesión terminó mientras no la mirabas',
    counts: { errors: 0, changes: 1, tools: 1 },
  })
  // The marker from the last read stands at the newest event, so nothing is unread.
  expect(await invoke('away:summary', { sessionId })).toMatchObject({ read: true, surface: 'desktop' })
  // From here on, notes and markers can only come from the file.
  await restart()
  await invoke('session:send', { sessionId, text: 'Fail' })
  // Sending does not wait for the end of the turn, so the test polls for the failed state.
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('error')
  // Only the events behind the marker are summed up, so the written file no longer counts. The
  // failed turn gives one error, even where both an error and the end of the turn report it.
  expect(await invoke('away:summary', { sessionId })).toMatchObject({
    read: false,
    summary: { status: 'failed', headline: 'La sesión terminó con 1 error' },
  })
})

test('the line counts what went wrong in whole words', () => {
  const counts = { errors: 1, changes: 0, tools: 0 }
  expect(headline('failed', counts)).toBe('La sesión terminó con 1 error')
  expect(headline('failed', { ...counts, errors: 2 })).toBe('La sesión terminó con 2 errores')
})
