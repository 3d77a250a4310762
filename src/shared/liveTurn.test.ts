/*
 * Feeds made-up engine events through followTurn and compares the blocks that come out. The
 * helpers above the tests build events of one session and one tool call, and follow folds a list
 * of them over a fresh turn with a clock that moves on by one per event.
 */
import type { CoreSessionEvent, SessionStreamEvent } from '@loomdesk/engine-shared/browser'
import { expect, test } from 'vitest'
import { beginLiveTurn, followTurn } from './liveTurn.ts'

const from = (event: SessionStreamEvent): CoreSessionEvent => ({
  type: 'agent_event',
  payload: { sessionId: 's1', event },
})
const text = (piece: string) => from({ type: 'content_start', contentType: 'text', text: piece })
const textEnd = (whole: string) => from({ type: 'content_end', contentType: 'text', text: whole })
const thought = (piece: string) => from({ type: 'content_start', contentType: 'reasoning', reasoning: piece })
const lastLines = (chunk: string): CoreSessionEvent => ({
  type: 'chunk',
  payload: { sessionId: 's1', stream: 'stdout', toolCallId: 'c1', chunk, ts: 0 },
})
const call = { contentType: 'tool', toolName: 'read_files', toolCallId: 'c1' } as const

/**
 * The event at index n arrives at 1000 + n, which makes durations predictable.
 */
const follow = (events: readonly CoreSessionEvent[]) =>
  events.reduce((turn, event, index) => followTurn(turn, event, 1000 + index), beginLiveTurn(1000))

test('a turn is told in the order in which the agent wrote and worked', () => {
  const { blocks } = follow([
    thought('Let me '),
    thought('look.'),
    text('I read'),
    text(' the fil'),
    textEnd('I read the file.'),
    from({ type: 'content_end', contentType: 'reasoning', reasoning: 'Let me look.' }),
    from({ type: 'content_start', ...call, input: { paths: ['a'] } }),
    from({ type: 'content_end', ...call, output: 'content' }),
    text('It is'),
    {
      type: 'pending_prompts',
      payload: { sessionId: 's1', prompts: [], delivered: { id: 'p1', prompt: 'Be brief', delivery: 'steer' } },
    },
    text('Done'),
    textEnd('Done.'),
  ])
  // The reasoning begins at 1000 and is closed by the sixth event at 1005, hence 5. "It is" never
  // gets an end of its own: the steering prompt closes it, so "Done" begins a block below the
  // prompt.
  expect(blocks).toMatchObject([
    { kind: 'reasoning', text: 'Let me look.', open: false, durationMs: 5 },
    { kind: 'text', text: 'I read the file.', open: false },
    { kind: 'tool', id: 'c1', state: 'ok', input: { paths: ['a'] }, output: 'content' },
    { kind: 'text', text: 'It is', open: false },
    { kind: 'user', id: 'p1', text: 'Be brief' },
    { kind: 'text', text: 'Done.', open: false },
  ])
  // Ids of texts hold the number of blocks before them, here reasoning-0, text-1, text-3 and
  // text-5, next to c1 and p1.
  expect(new Set(blocks.map(({ id }) => id)).size).toBe(6)
})

test('a call shows its last lines until it has its result', () => {
  // Each chunk replaces the one before, so "2" does not show up twice.
  const running = follow([from({ type: 'content_start', ...call, input: {} }), lastLines('1\n2'), lastLines('2\n3')])
  expect(running.blocks).toMatchObject([{ state: 'running', output: '2\n3' }])
  const ended = followTurn(running, from({ type: 'content_end', ...call, output: '1\n2\n3' }), 0)
  // Last lines that arrive after the result must not overwrite it.
  expect(followTurn(ended, lastLines('2\n3'), 0).blocks).toMatchObject([{ state: 'ok', output: '1\n2\n3' }])
})

test('what other agents write, and what says nothing, changes nothing', () => {
  const turn = follow([text('Hello')])
  for (const event of [
    from({ type: 'content_start', contentType: 'text', text: 'x', parentAgentId: 'lead' }),
    { type: 'agent_event', payload: { sessionId: 's1', squadAgentId: 'a', event: { type: 'message_added' } } },
    { type: 'status', payload: { sessionId: 's1', status: 'running' } },
  ] satisfies CoreSessionEvent[]) {
    // Compares identity, not content: an equal copy would fail here.
    expect(followTurn(turn, event, 0)).toBe(turn)
  }
})
