/*
 * Checks where withNotices puts notices among rows by their times, and when it blanks the label of
 * a turn.
 */
import { expect, test } from 'vitest'
import type { ChatEvent } from './chatEvent.ts'
import { withNotices } from './timeline.ts'

test('what has ended stands before the first message that came later, and takes the place of the reason for a turn', () => {
  const rows: ChatEvent[] = [
    { kind: 'user', id: 'build', text: 'build', sentAt: 10 },
    { kind: 'assistant', id: 'started', markdown: 'Started.' },
    { kind: 'user', id: 'by itself', text: '', label: 'jobs.agentWentOn', sentAt: 20 },
    { kind: 'assistant', id: 'seen', markdown: 'I have seen it.' },
  ]
  // The times 15 and 16 are below 20, so both stand before 'by itself'; 25 is later than every
  // sentAt and goes to the end.
  const notices = [15, 16, 25].map((at) => ({ eventId: `at ${at}`, at, message: '' }))
  const placed = withNotices(rows, notices)
  expect(placed.map(({ id }) => id)).toEqual(['build', 'started', 'at 15', 'at 16', 'by itself', 'seen', 'at 25'])
  expect(placed[4]).toMatchObject({ label: '' })
  // This label has labelValues, so it stays although all three notices are earlier than 30.
  const heading = { kind: 'user', id: 'step', text: '', label: 'workflows.step', labelValues: {}, sentAt: 30 } as const
  expect(withNotices([heading], notices).at(-1)).toEqual(heading)
  expect(withNotices(rows, [])).toEqual(rows)
})
