/*
 * Drives the folding of a conversation with tiny events whose id doubles as their text, so that a
 * whole timeline fits on one line. Builders make the events, `groupTimelineActivity` folds them,
 * and `draw` turns the result into a string that is compared with the expected one. The other
 * tests take such events to the helpers that read a block, find a row in it, keep unchanged rows
 * as the same objects, or count calls.
 */
import { expect, test } from 'vitest'
import {
  activityNarration,
  stabilizeLine,
  groupTimelineActivity,
  summarizeTranscript,
  timelineIndexOfEvent,
} from './activity.ts'
import type { ActivityEvent, ChatEvent, ToolEvent, ToolState } from './chatEvent.ts'
import { summarizeWork } from './workResult.ts'

const say = (id: string, markdown = id): ChatEvent => ({ kind: 'assistant', id, markdown })
const ask = (id: string): ChatEvent => ({ kind: 'user', id, text: id })
const work = (id: string, state: ToolState = 'ok'): ChatEvent => ({
  kind: 'tool-bash',
  id,
  toolCallId: id,
  command: id,
  output: '',
  state,
  category: 'command',
})
const agent = (id: string, state: ToolState = 'ok'): ChatEvent => ({
  kind: 'subagent',
  id,
  toolCallId: id,
  title: id,
  input: '',
  state,
})
const think = (id: string): ChatEvent => ({ kind: 'reasoning', id, summary: id, text: id })
/**
 * The id becomes the duration, which is what `draw` prints: `stamp('1s')` behind an answer `A`
 * shows up as `A(1s)`.
 */
const stamp = (id: string): ChatEvent => ({ kind: 'turn-stamp', id, endedAt: 1, duration: id, tokens: '1' })
const error: ChatEvent = { kind: 'error', id: 'error', failure: { message: 'no' } }

/** Blocks in brackets, a running one with "…", and stamps behind what carries them. */
const draw = (rows: readonly ChatEvent[]): string =>
  rows
    .map((row) => {
      if (row.kind === 'activity') return `[${draw(row.events)}${row.active ? ' …' : ''}]`
      return 'turnStamp' in row && row.turnStamp ? `${row.id}(${row.turnStamp.duration})` : row.id
    })
    .join(' ')

// A stamp does not close a block. In the case with two stamps, `b`, `n` and `c` join the block of
// `a`, no answer stands in the timeline yet, and so `2s` replaces `1s` on the prompt `u`. The `A`
// that comes after both gets none.
test.each([
  [[ask('u'), work('a'), error, agent('b')], true, 'u [a] error [b …]'],
  [[work('a'), ask('u'), work('b')], false, '[a] u [b]'],
  [[ask('u'), say('A'), stamp('1s')], false, 'u A(1s)'],
  [[ask('u'), work('a', 'cancelled'), stamp('1s'), ask('v')], false, 'u(1s) [a] v'],
  [[ask('u'), say('n'), work('a'), say('A'), stamp('1s')], false, 'u [n a] A(1s)'],
  [[work('a'), say('A')], true, '[a] A'],
  [
    [ask('u'), work('a'), stamp('1s'), work('b'), say('n'), work('c'), stamp('2s'), say('A')],
    false,
    'u(2s) [a b n c] A',
  ],
  [[work('a'), say('A'), stamp('1s'), work('b')], true, '[a] A(1s) [b …]'],
  [[stamp('1s'), ask('u')], false, 'u'],
  [[ask('u'), think('t'), say('A')], false, 'u t A'],
  [[ask('u'), think('t'), work('a'), think('s'), say('A')], false, 'u [t a s] A'],
])('folds work into blocks (%#)', (rows, busy, expected) => {
  // The stamp has to go on a copy of the message. Were it written on the row itself, the caller's
  // events would change, and the comparison with this clone would fail.
  const before = structuredClone(rows)
  expect(draw(groupTimelineActivity(rows, busy))).toBe(expected)
  expect(rows).toEqual(before)
})

test('a block tells what the agent said last, and is found by what it holds', () => {
  const timeline = groupTimelineActivity(
    [ask('u'), say('n', '\n1. **Leer** cómo `rellena`\n\nmás'), work('a'), say('A')],
    false,
  )
  // The empty first line is passed over. From the next one, the list number, the asterisks and the
  // backticks are taken away, and `más` is never reached.
  expect(activityNarration(timeline[1] as ActivityEvent)).toBe('Leer cómo rellena')
  expect([timelineIndexOfEvent(timeline, 'n'), timelineIndexOfEvent(timeline, 'A')]).toEqual([1, 2])
  expect(timelineIndexOfEvent(timeline, 'gone')).toBe(-1)
})

test.each([
  [['ok', 'error', 'ok'], undefined],
  [['ok', 'ok', 'error'], 'failed'],
  [['error', 'rejected'], 'denied'],
  [['ok', 'orphaned'], 'stopped'],
] satisfies [ToolState[], string | undefined][])('work that ended %j counts as %s', (states, ending) => {
  const calls = states.map((state, index) => work(`${index}`, state) as ToolEvent)
  // Calls that were rejected or orphaned do not count as commands: `error` and `rejected` make
  // one. An error that a success follows leaves no ending.
  expect(summarizeWork(calls)).toMatchObject({
    commands: states.filter((state) => /ok|error/.test(state)).length,
    ending,
  })
})

test('only what changed is a new object', () => {
  // One map serves all three passes, as each pass compares its rows with what the one before left
  // there.
  const known = new Map<string, ChatEvent>()
  const [first, second, third] = ['one', 'one', 'two'].map((last) =>
    stabilizeLine(known, groupTimelineActivity([ask('u'), work('a'), agent('b'), say('A', last)], false)),
  )
  // The block is built anew on each pass. It still counts as unchanged, because its events are
  // exchanged for the known ones before the block itself is compared.
  expect(second?.every((row, index) => row === first?.[index])).toBe(true)
  expect(third?.map((row, index) => row === first?.[index])).toEqual([true, true, false])
  // Events inside a block are remembered beside the block, under their own ids.
  expect([...known.keys()].toSorted()).toEqual(['A', 'a', 'activity-a', 'b', 'u'])
})

test('a summary counts calls and failures, and tells the last prompt', () => {
  const rows = [ask('u'), work('a'), work('b', 'error'), say('A'), agent('c', 'error'), ask('v')]
  expect(summarizeTranscript(rows)).toEqual({
    totalRows: 6,
    userMessages: 2,
    assistantMessages: 1,
    toolCalls: 3,
    toolErrors: 2,
    subagents: 1,
    lastPrompt: 'v',
  })
})
