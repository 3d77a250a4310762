/*
 * Runs SessionChatStore with a real LiveRun against a main process made of module variables. A
 * test changes what is stored, sends live events through the helpers, and compares the timeline,
 * which each call of the subscriber draws as one line of text. Stored changes reach the store only
 * with a new reading, which a test causes by reload, by the end of a turn or by a timer. The
 * variables are set anew before each test.
 */
import type { PendingPrompt, ProviderMessage, SessionStreamEvent, SessionStatus } from '@loomdesk/engine-shared/browser'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { CompactionBoundary, SessionSnapshot, TurnStamp } from '@loomdesk/ipc/areas/session'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { LiveRun } from '../sessions/liveRun.ts'
import type { ChatEvent } from './chatEvent.ts'
import { rowKey } from './rowKeys.ts'
import { SessionChatStore } from './sessionChatStore.ts'

// The main process of these tests: what it has stored, and how it tells of its work.
let messages: ProviderMessage[]
let turns: TurnStamp[]
let notices: SessionSnapshot['notices']
let compactions: CompactionBoundary[]
let active: Partial<SessionSnapshot['active']>
/**
 * While this is set, every channel but the snapshot rejects with it.
 */
let refusal: Error | undefined
/**
 * Raised by each status and agent event and also sent with the snapshot, so that a reading can be
 * placed among the events already told.
 */
let eventNumber: number
let run: LiveRun
let store: SessionChatStore
/**
 * One entry for each call of the subscriber, the newest last. A test that empties it can check all
 * the states in between, not just the final one.
 */
let pictures: string[]
let leave: () => void

/**
 * A timer fires after the promise callbacks that are already queued, so a reading answered at once
 * is finished by then. It needs real timers.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

// Subscribing starts the first reading, and settling waits for it, so each test begins with
// "Earlier" on screen and a listener in place.
beforeEach(async () => {
  messages = [{ id: 'old', role: 'assistant', content: 'Earlier' }]
  turns = []
  notices = []
  compactions = []
  active = {}
  refusal = undefined
  eventNumber = 0
  // The clock stands still at 1000, and work meant for the next picture is done at once, so a test
  // sees its effect without waiting for a frame.
  run = new LiveRun({ now: () => 1000, withNextPicture: (work) => work() })
  store = new SessionChatStore({
    sessionId: 's1',
    invoke: (async (channel: string) => {
      // Cloned, so that the store never shares objects with the variables that a test changes
      // later.
      if (channel === 'session:snapshot') return structuredClone(snapshot())
      if (refusal) throw refusal
      return undefined
    }) as never,
    run,
  })
  pictures = []
  leave = store.subscribe(() => pictures.push(store.getState().timeline.map(draw).join(' | ')))
  await settle()
})

/**
 * Built anew at each request. The active part is spread last, so a test overrides only the fields
 * it names.
 */
const snapshot = () => ({
  messages,
  turns,
  notices,
  compactions,
  active: { approvals: [], questions: [], queue: [], eventNumber, ...active },
})

/**
 * Folded work is drawn in brackets from its own events, and kinds without a text by their name:
 * "Earlier | > Hi | [tool-bash] | Done."
 */
const draw = (row: ChatEvent): string => {
  if (row.kind === 'user') return `> ${row.text}`
  if (row.kind === 'assistant') return row.markdown
  return row.kind === 'activity' ? `[${row.events.map(draw).join()}]` : row.kind
}

const tell = (event: EventEnvelope) => run.receive(event)
const status = (value: SessionStatus) =>
  tell({
    kind: 'session-event',
    sessionId: 's1',
    eventNumber: ++eventNumber,
    payload: { type: 'status', payload: { sessionId: 's1', status: value } },
  })
const agent = (event: SessionStreamEvent) =>
  tell({
    kind: 'session-event',
    sessionId: 's1',
    eventNumber: ++eventNumber,
    payload: { type: 'agent_event', payload: { sessionId: 's1', event } },
  })
/**
 * Tells that one prompt has reached the agent and which ones still wait. Unlike the other helpers
 * it sends no event number.
 */
const deliver = (delivered: PendingPrompt, prompts: PendingPrompt[]) =>
  tell({
    kind: 'session-event',
    sessionId: 's1',
    payload: { type: 'pending_prompts', payload: { sessionId: 's1', prompts, delivered } },
  })

/**
 * The names of the rows on screen. If they are equal before and after a reading, React keeps the
 * elements.
 */
const keys = () => store.getState().timeline.map((_, index, rows) => rowKey(rows, index))

const notice = (kind: string, facts: object = {}) =>
  agent({ type: 'notice', noticeType: 'status', message: kind, metadata: { kind, ...facts } })

/** Runs a command. */
const bash = (id: string) => {
  const call = { contentType: 'tool', toolName: 'bash', toolCallId: id } as const
  agent({ type: 'content_start', ...call, input: { command: 'ls' } })
  agent({ type: 'content_end', ...call, output: 'a' })
}

/** The same as it is stored. */
const bashMessages = (id: string, ts: number): ProviderMessage[] => [
  {
    id: `a${id}`,
    ts,
    role: 'assistant',
    content: [{ type: 'tool_use', id, name: 'bash', input: { command: 'ls' } }],
  },
  { id: `r${id}`, ts, role: 'user', content: [{ type: 'tool_result', tool_use_id: id, content: 'a' }] },
]

test('what was said and streamed is in every picture, and keeps its place when the transcript has it', async () => {
  const message = { clientMessageId: 'c1', text: 'Hi', images: ['data:image/png;base64,AAAA'] }
  await run.whileSending(message, async () => {})
  expect(pictures.at(-1)).toBe('Earlier | > Hi')
  expect(store.getState().events.at(-1)).toMatchObject({ attachments: ['data:image/png;base64,AAAA'] })
  status('running')
  agent({ type: 'content_start', contentType: 'tool', toolName: 'bash', toolCallId: 't1', input: { command: 'ls' } })
  agent({ type: 'content_end', contentType: 'tool', toolName: 'bash', toolCallId: 't1', output: 'a' })
  agent({ type: 'content_start', contentType: 'text', text: 'Done' })
  agent({ type: 'content_end', contentType: 'text', text: 'Done.' })
  // Here these are assistant-0, c1, t1 and c1/assistant-0.
  const liveKeys = keys()

  // The stored messages have ids of their own. Only the clientMessageId c1 and the call id t1 are
  // shared with the live turn, and the keys have to hold on to those.
  messages = [
    ...messages,
    { id: 'u1', role: 'user', content: 'Hi', metadata: { clientMessageId: 'c1' } },
    { id: 'a1', role: 'assistant', content: [{ type: 'tool_use', id: 't1', name: 'bash', input: { command: 'ls' } }] },
    { id: 'r1', role: 'user', content: [{ type: 'tool_result', tool_use_id: 't1', content: 'a' }] },
    { id: 'a2', role: 'assistant', content: 'Done.' },
  ]
  // Five messages are stored by now, so the stamp belongs to the last one, a2. It gives 5000 ms as
  // "5s" and 1 + 1 tokens as "2".
  turns = [turn(5)]
  // Emptied before the turn ends: the set below then holds a single picture only if nothing
  // flickered while the transcript took over.
  pictures = []
  status('idle')
  await settle()
  expect(new Set(pictures)).toEqual(new Set(['Earlier | > Hi | [tool-bash] | Done.']))
  expect(keys()).toEqual(liveKeys)
  expect(store.getState().timeline.at(-1)).toMatchObject({ id: 'a2-0', turnStamp: { duration: '5s', tokens: '2' } })
})

test('a line says where the conversation was summed up, and stays there when the transcript is read', async () => {
  const sizes = { tokensBefore: 148_000, tokensAfter: 21_000 }
  const boundary = { id: 'through-r1', strategy: 'summary', mode: 'auto', ...sizes } as CompactionBoundary
  await run.whileSending({ clientMessageId: 'c1', text: 'Hi' }, async () => {})
  status('running')
  bash('t1')
  notice('compaction-started')
  expect(run.getState().compacting).toBe(true)
  notice('compaction-boundary', boundary)
  expect(run.getState().compacting).toBe(false)
  bash('t2')
  const shown = 'Earlier | > Hi | [tool-bash] | compaction-boundary | [tool-bash]'
  expect(pictures.at(-1)).toBe(shown)
  const liveKeys = keys()

  const prompt: ProviderMessage = { id: 'u1', ts: 1, role: 'user', content: 'Hi', metadata: { clientMessageId: 'c1' } }
  // The times decide the order here: the calls are stored at 2 and 4, and the boundary at 3 has to
  // come between them.
  messages = [...messages, prompt, ...bashMessages('t1', 2), ...bashMessages('t2', 4)]
  compactions = [{ ...boundary, createdAt: 3 }]
  pictures = []
  status('idle')
  await settle()
  expect(new Set(pictures)).toEqual(new Set([shown]))
  expect(keys()).toEqual(liveKeys)
})

test('what waited behind a failed turn stands before the message that set the agent going again', async () => {
  const waited = { id: 'q1', prompt: 'Waited', delivery: 'queue', clientMessageId: 'c1' } as const
  const sent = { id: 'q2', prompt: 'Go on', delivery: 'steer', clientMessageId: 'c2' } as const
  // While c2 is still being sent, the agent first receives the older c1. The delivery of c2 is
  // told only after "One.", so it stands behind that text.
  await run.whileSending({ clientMessageId: 'c2', text: 'Go on' }, async () => {
    deliver(waited, [sent])
    status('running')
  })
  agent({ type: 'content_start', contentType: 'text', text: 'One.' })
  deliver(sent, [])
  agent({ type: 'content_start', contentType: 'text', text: 'Two.' })
  expect(pictures.at(-1)).toBe('Earlier | > Waited | One. | > Go on | Two.')
})

test('a message that comes just after the agent has begun by itself is shown once, where it was heard', async () => {
  // The agent starts running while the message is still on its way, so the message did not open
  // this turn and takes its place at its delivery.
  await run.whileSending({ clientMessageId: 'c1', text: 'Wait' }, async () => status('running'))
  agent({ type: 'content_start', contentType: 'text', text: 'It is built.' })
  deliver({ id: 'q1', prompt: 'Wait', delivery: 'steer', clientMessageId: 'c1' }, [])
  expect(pictures.at(-1)).toBe('Earlier | It is built. | > Wait')
})

test('a running turn that is opened in its middle is told once, with what waits for a person', async () => {
  // "Half" is both in the transcript and in the open block of the turn. With answerStart 1 only
  // "Go" comes before the answer, so the text must appear once.
  messages = [
    { id: 'u1', role: 'user', content: 'Go' },
    { id: 'a1', role: 'assistant', content: 'Half' },
  ]
  const explanation = { category: 'other', reason: 'unknown_tool', scope: 'x' } as const
  active = {
    approvals: [{ approvalId: 'p1', toolName: 'x', input: {}, explanation }],
    questions: ['q1', 'q2'].map((questionId) => ({ questionId, question: '?', options: [], allowFreeText: true })),
    turn: {
      startedAt: 1,
      tokensIn: 0,
      tokensOut: 0,
      answerStart: 1,
      blocks: [{ kind: 'text', id: 'text-0', text: 'Half', open: true }],
    },
  }
  await store.reload()
  expect(pictures.at(-1)).toBe('> Go | Half | approval | question | question')

  await store.resolveQuestion('q1', 'yes')
  expect(pictures.at(-1)).toBe('> Go | Half | approval | question')
  // An error that does not say the request was settled reaches the caller, and the card stays for
  // another try.
  refusal = new Error('the line is dead')
  await expect(store.resolveApproval({ approvalId: 'p1', decision: 'deny' })).rejects.toThrow('dead')
  // This wording counts as answered by somebody else: the call resolves, and the card goes.
  refusal = new Error('Unknown or already-resolved approvalId: p1')
  await store.resolveApproval({ approvalId: 'p1', decision: 'deny' })
  expect(pictures.at(-1)).toBe('> Go | Half | question')
})

test('a refused message leaves nothing behind, and a failed reading leaves what was there', async () => {
  const sending = run.whileSending({ clientMessageId: 'c1', text: 'Hi' }, async () => {
    throw new Error('no')
  })
  await expect(sending).rejects.toThrow('no')
  expect(pictures.at(-1)).toBe('Earlier')

  // The getter throws as soon as the snapshot spreads the active part, which makes the reading
  // fail. It has to be enumerable, since a spread passes over other properties.
  Object.defineProperty(active, 'turn', {
    enumerable: true,
    get: () => {
      throw new Error('locked')
    },
  })
  // The promise resolves even so: the failure goes to readError, and the rows of the last reading
  // remain.
  await store.reload()
  expect(store.getState()).toMatchObject({ readError: 'locked', events: [{ markdown: 'Earlier' }] })
})

test('whoever asks while the conversation is read gets one that is no older', async () => {
  // The second call joins this reading and marks it as outdated, so the store asks once more
  // before the promise they share resolves.
  void store.reload()
  messages = [...messages, { id: 'new', role: 'assistant', content: 'Later' }]
  await store.reload()
  expect(pictures.at(-1)).toBe('Earlier | Later')
})

/**
 * One number serves as message count, end and length: turn(5) covers the first five messages, ends
 * at 5 and took five seconds.
 */
const turn = (messageCount: number) =>
  ({
    startedAt: 0,
    endedAt: messageCount,
    durationMs: messageCount * 1000,
    tokensIn: 1,
    tokensOut: 1,
    provider: '',
    model: '',
    messageCount,
  }) satisfies TurnStamp

test('a turn that was stopped in a tool says so before the next message', async () => {
  messages = [
    { id: 'u1', role: 'user', content: 'Go' },
    { id: 'a1', role: 'assistant', content: [{ type: 'tool_use', id: 't1', name: 'bash', input: { command: 'ls' } }] },
    { id: 'r1', role: 'user', content: [{ type: 'tool_result', tool_use_id: 't1', content: 'stopped' }] },
    { id: 'u2', role: 'user', content: 'Go on' },
  ]
  // Covers u1, a1 and r1, so the cut belongs after the third message and before u2.
  turns = [{ ...turn(3), end: 'stopped' }]
  await store.reload()
  expect(store.getState().events.map(({ kind }) => kind)).toEqual(['user', 'tool-bash', 'turn-cut', 'user'])
})

test('what has ended takes the place of the reason for the turn that it began, also for the last one', async () => {
  notices = [{ eventId: 'n1', at: 10, message: '' }]
  const metadata = { kind: 'application', label: 'jobs.agentWentOn' }
  // The application's message at 20 follows the notice at 10. The picture shows the notice and no
  // row for the message.
  messages = [...messages, { id: 'u1', ts: 20, role: 'user', content: '', metadata }]
  await store.reload()
  expect(pictures.at(-1)).toBe('Earlier | notice')
})

test('a failed turn can still be tried again when something has ended beside it', async () => {
  messages = [{ id: 'u1', ts: 5, role: 'user', content: 'Go' }]
  // The failure belongs to the turn after the first message. The later notice comes below it but
  // must not take isLast from the error.
  turns = [{ ...turn(1), failure: { message: 'No' } }]
  notices = [{ eventId: 'n1', at: 10, message: '' }]
  await store.reload()
  expect(store.getState().timeline).toMatchObject([
    { kind: 'user' },
    { kind: 'error', isLast: true },
    { kind: 'notice' },
  ])
})

test('a turn of another process is followed as long as somebody looks', async () => {
  // Set before the reading, so that the timer it plans is a fake one that can be counted. The real
  // timers come back even when an expectation fails.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Running without a turn of its own to follow, which makes the store plan another look.
  active = { state: 'running' }
  await store.reload()
  expect(vi.getTimerCount()).toBe(1)
  // This reading is still under way when the only listener leaves. Leaving clears the planned
  // timer, and the end of the reading must not plan a new one.
  const reading = store.reload()
  leave()
  await reading
  expect(vi.getTimerCount()).toBe(0)
})

test('a message that somebody else has sent is shown as soon as it is stored', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const running = { startedAt: 1000, tokensIn: 0, tokensOut: 0, blocks: [] }
  // The only stored message is the old answer, so the turn has no opening message yet and the
  // store looks again shortly.
  active = { state: 'running', turn: { ...running, answerStart: 1 } }
  await store.reload()
  messages = [...messages, { id: 'new', role: 'user', content: 'Hello', ts: 1001 }]
  active = { state: 'running', turn: { ...running, answerStart: 2 } }
  // Exactly the delay of that look. The async variant also lets the promises of the reading run.
  await vi.advanceTimersByTimeAsync(300)
  expect(store.getState().events).toMatchObject([{}, { kind: 'user', text: 'Hello' }])
  // With the opening message found, no further look is planned.
  expect(vi.getTimerCount()).toBe(0)
})

test('turns that left nothing at the end share one stamp', async () => {
  // Only one message is stored, so all three counts lie beyond the transcript. The last turn gives
  // the stamp: 9000 ms, "9s".
  turns = [turn(7), turn(8), turn(9)]
  await store.reload()
  expect(store.getState().events.filter(({ kind }) => kind === 'turn-stamp')).toMatchObject([{ duration: '9s' }])
})
