/*
 * Tests the live state of one session's turn and the store behind the list of sessions. Events go
 * through a hand-made bus, time is a variable, and scheduled drawing waits in an array, so each
 * test decides what happens when. The first group drives the run of `s1` with events, snapshots
 * and list rows. The second puts an `AppStore` on the same bus and answers its calls from a small
 * table of channels.
 */
import type { SessionStreamEvent, SessionStatus } from '@loomdesk/engine-shared/browser'
import type { EventEnvelope } from '@loomdesk/ipc'
import type { SessionSnapshot, SessionState, SessionSummary } from '@loomdesk/ipc/areas/session'
import { beforeEach, describe, expect, test } from 'vitest'
import { AppStore } from './appStore.ts'
import type { LiveRun } from './liveRun.ts'
import { LiveRuns } from './liveRuns.ts'
import { evaluatePerformanceBudgets } from './runDiagnostics.ts'
import { sessionOf, snapshotOf } from './sessions.fixture.ts'

/**
 * The clock in milliseconds. It moves only when a test assigns it, which makes the expected
 * durations exact.
 */
let time: number
let listeners: Set<(event: EventEnvelope) => void>
/**
 * Drawing work that was scheduled but not run. A test draws by calling these functions itself.
 */
let pictures: (() => void)[]
let liveRuns: LiveRuns
let run: LiveRun

/**
 * Listeners are called synchronously, so a test can check the state on the next line.
 */
const send = (event: EventEnvelope) => {
  for (const listener of listeners) listener(event)
}
const onEvent = (listener: (event: EventEnvelope) => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

// Everything is made anew, so no listener, picture or run leaks into the next test. The set has to
// be replaced before `LiveRuns` is built, or a subscription made there would land in the old one.
beforeEach(() => {
  time = 1000
  listeners = new Set()
  pictures = []
  liveRuns = new LiveRuns({ onEvent, now: () => time, schedule: (work) => void pictures.push(work) })
  run = liveRuns.of('s1')
})

/**
 * 500 lies before the clock's start at 1000, so a row stamped with the current time is
 * recognisably newer.
 */
const session = (id: string, fields: Partial<SessionSummary> = {}) => sessionOf(id, { updatedAt: 500, ...fields })

/**
 * The builders from here to `state` only return an envelope, which the test passes to `send`. The
 * number is optional; tests about duplicates and snapshots set it.
 */
const status = (value: SessionStatus, eventNumber?: number): EventEnvelope => ({
  kind: 'session-event',
  sessionId: 's1',
  payload: { type: 'status', payload: { sessionId: 's1', status: value } },
  eventNumber,
})
const agent = (event: SessionStreamEvent, eventNumber?: number): EventEnvelope => ({
  kind: 'session-event',
  sessionId: 's1',
  payload: { type: 'agent_event', payload: { sessionId: 's1', event } },
  eventNumber,
})
const text = (piece: string, eventNumber?: number) =>
  agent({ type: 'content_start', contentType: 'text', text: piece }, eventNumber)
const approval = (approvalId: string): EventEnvelope => ({
  kind: 'approval-requested',
  sessionId: 's1',
  payload: {
    approvalId,
    toolName: 'editor',
    input: {},
    explanation: { category: 'filesystem', reason: 'not_always_allowed', scope: 'editor' },
  },
})

const state = (previous: SessionState, next: SessionState): EventEnvelope => ({
  kind: 'session-state',
  sessionId: 's1',
  payload: { previous, state: next, pendingApproval: false, title: 's1' },
})
/**
 * Sends at once, unlike the builders above. The reducer takes `closed` as a removal and ignores
 * the other fields.
 */
const closed = (sessionId: string) =>
  send({ kind: 'session-state', sessionId, payload: { state: 'closed', pendingApproval: false, title: '' } })

const hello = { clientMessageId: 'c1', text: 'Hi' }

describe('a live turn', () => {
  test('opens with the message, does not count the wait for a person, and stays until its transcript is shown', async () => {
    const leave = run.watch()
    // The running status arrives while the message is still being sent, so the turn has to join
    // the two.
    await run.whileSending(hello, async () => send(status('running')))
    expect(run.getState()).toMatchObject({ busy: true, revision: 0 })

    send(text('Hello'))
    // The two approvals overlap, and their wait from 3000 to 9000 counts once. The turn lasts from
    // 1000 to 10 000, which is 9000, less 6000 of waiting: 3000. The running state ends the wait
    // although `a2` was never answered by an event of its own.
    time = 3000
    send(approval('a1'))
    send(approval('a2'))
    time = 9000
    send({ kind: 'approval-resolved', sessionId: 's1', payload: { approvalId: 'a1' } })
    expect(run.getState().approvals).toMatchObject([{ approvalId: 'a2' }])
    send(state('waiting_approval', 'running'))
    time = 10_000
    send(status('idle'))

    expect(run.getState()).toMatchObject({
      busy: false,
      turn: null,
      approvals: [],
      lastTurn: { durationMs: 3000 },
      endedTurns: [
        {
          blocks: [
            { kind: 'user', text: 'Hi' },
            { kind: 'text', text: 'Hello' },
          ],
        },
      ],
      revision: 1,
    })

    // The ended turn stays while the run is watched and goes when the last watcher leaves.
    leave()
    expect(run.getState().endedTurns).toEqual([])
  })

  test('is measured without its content, for whoever has to help', async () => {
    await run.whileSending(hello, async () => send(status('running', 1)))
    time = 1300
    // `splice(0)` empties the array before anything is drawn, so work scheduled during the drawing
    // waits for a later picture.
    for (const draw of pictures.splice(0)) draw()
    const tool = { contentType: 'tool', toolName: 'editor', toolCallId: 't1' } as const
    // Times are measured from the start at 1000: the picture at 1300 gives 300, text and tool at
    // 21 000 give 20 000, and the end at 22 000 gives 21 000.
    time = 21_000
    send(text('Hello', 2))
    // The same event number as the line before, so it counts as a duplicate.
    send(text('Hello', 2))
    send(agent({ type: 'content_start', ...tool, input: {} }, 3))
    send(agent({ type: 'content_end', ...tool, output: '' }, 4))
    // This call ends without ever having begun, which makes it the one orphan.
    send(agent({ type: 'content_end', ...tool, toolCallId: 'lost', output: '' }, 5))
    time = 22_000
    send(status('idle', 6))
    const measured = run.getDiagnostics()
    expect(measured).toMatchObject({
      startedAt: 1000,
      firstPromptMs: 0,
      firstPaintMs: 300,
      firstDeltaMs: 20_000,
      firstToolMs: 20_000,
      closedMs: 21_000,
      duplicateEvents: 1,
      orphanTools: 1,
      toolNames: ['editor'],
    })
    expect(evaluatePerformanceBudgets(measured)).toEqual(['firstPaintMs', 'firstDeltaMs'])
  })

  test('of a refused message leaves no trace, and an old list does not end a new one', async () => {
    const refused = run.whileSending(hello, async () => {
      time = 2000
      // The row is idle and bears 1500, later than the start at 1000. It still must not end a turn
      // whose message is on its way.
      run.reconcile(session('s1', { updatedAt: 1500 }))
      expect(run.getState().busy).toBe(true)
      throw new Error('refused')
    })
    await expect(refused).rejects.toThrow('refused')
    expect(run.getState()).toMatchObject({ busy: false, turn: null, lastTurn: null, revision: 0 })
  })

  test('whose last event was lost ends with the list, at the time that the list says', () => {
    send(status('running'))
    // The clock is far ahead on purpose. The duration comes from the row, 16 000 less 1000, and
    // not from the 98 000 that have passed here.
    time = 99_000
    run.reconcile(session('s1', { state: 'interrupted', updatedAt: 16_000 }))
    expect(run.getState()).toMatchObject({ busy: false, lastTurn: { durationMs: 15_000 } })
  })

  test('in another process can be stopped from here, and is read when it has ended', async () => {
    // A state change without a status event makes the run busy but gives it no turn to show.
    send(state('idle', 'running'))
    expect(run.getState()).toMatchObject({ busy: true, turn: null })
    const snapshot = snapshotOf(session('s1'), { state: 'running' })
    await run.takeOver(
      async () => snapshot,
      () => {},
    )
    expect(run.getState()).toMatchObject({ busy: true, revision: 0 })
    // A refused message must undo its own traces only. The turn of the other process goes on, so
    // the run stays busy.
    const refused = run.whileSending(hello, () => Promise.reject(new Error('refused')))
    await expect(refused).rejects.toThrow('refused')
    expect(run.getState()).toMatchObject({ busy: true, turn: null })
    // The end raises the revision from 0 to 1; taking the run over did not.
    send(state('running', 'idle'))
    expect(run.getState()).toMatchObject({ busy: false, revision: 1 })
  })

  test('whose session is opened while it waits for a person has waited once', async () => {
    send(status('running'))
    time = 3000
    send(approval('a1'))
    time = 9000
    // The snapshot has already counted the 6000 from 3000 to 9000, while the same approval is
    // still open here. Only the 1000 up to the answer may be added: 9000 less 7000 leaves 2000.
    // Counting the wait again from 3000 would take off more than the turn lasted.
    const turn = { startedAt: 1000, waitedMs: 6000, tokensIn: 0, tokensOut: 0, blocks: [], answerStart: 0 }
    const snapshot = snapshotOf(session('s1'), { state: 'running', approvals: run.getState().approvals.slice(), turn })
    await run.takeOver(
      async () => snapshot,
      () => {},
    )
    time = 10_000
    send({ kind: 'approval-resolved', sessionId: 's1', payload: { approvalId: 'a1' } })
    send(status('idle'))
    expect(run.getState().lastTurn).toMatchObject({ durationMs: 2000 })
  })

  test('fails with its own words only when it cannot go on, and until it has gone well', async () => {
    send(status('running'))
    const failure = { type: 'error', error: { name: 'Error', message: 'no key' }, iteration: 1 } as const
    // A recoverable error leaves the turn running and shows nothing. The same error marked as not
    // recoverable is kept and outlives the failed status.
    send(agent({ ...failure, recoverable: true }))
    expect(run.getState()).toMatchObject({ busy: true, turnError: null })
    send(agent({ ...failure, recoverable: false }))
    send(status('failed'))
    expect(run.getState()).toMatchObject({ busy: false, turnError: { message: 'no key' } })

    // Somebody has tried it again on another device while this one had no connection.
    await run.takeOver(
      async () => snapshotOf(session('s1'), { state: 'completed' }),
      () => {},
    )
    expect(run.getState().turnError).toBeNull()
  })

  test('says when its provider is asked again, until that works, also when the answer begins with a tool', () => {
    send(status('running'))
    const metadata = { kind: 'provider_retry', attempt: 1, maxAttempts: 5, delayMs: 90_000 }
    send(agent({ type: 'notice', noticeType: 'status', message: 'provider-retrying', metadata }))
    // The notice names the attempt that failed, 1, and the state shows the coming one, 2. `at` is
    // a point in time, 1000 + 90 000, not a delay.
    expect(run.getState().retrying).toEqual({ attempt: 2, maxAttempts: 5, at: time + 90_000 })
    send(agent({ type: 'content_start', contentType: 'tool', toolName: 'editor', toolCallId: 'a', input: {} }))
    expect(run.getState().retrying).toBeNull()
  })

  test('names a call as soon as the model begins it', () => {
    const expected = { activity: { toolName: 'editor', detail: 'src/a.ts' } }
    send(status('running'))
    // The early event carries the path directly and the later one carries it inside `input`. Both
    // must give the same activity, or the label would change as the call starts.
    send(agent({ type: 'tool_call_begun', toolName: 'editor', path: 'src/a.ts' }))
    expect(run.getState()).toMatchObject(expected)
    const call = { contentType: 'tool', toolCallId: 'c', toolName: 'editor', input: { path: 'src/a.ts' } } as const
    send(agent({ type: 'content_start', ...call }))
    expect(run.getState()).toMatchObject(expected)
  })

  test('tells its listeners once for all pieces of a picture', () => {
    let calls = 0
    send(status('running'))
    run.subscribe(() => (calls += 1))
    for (const piece of ['a', 'b', 'c']) send(text(piece))
    // Three pieces have called no listener yet and share one scheduled picture. Running it tells
    // the listener once.
    expect([calls, pictures.length]).toEqual([0, 1])
    pictures[0]?.()
    expect(calls).toBe(1)
  })

  test('goes on when the answer to an earlier reading comes after its message was sent', async () => {
    send(status('running', 1))
    send(text('First', 2))
    send(status('idle', 3))
    // A promise resolved by hand holds the snapshot back, so that a new message and event 4 can
    // come in between.
    const answer = Promise.withResolvers<SessionSnapshot>()
    const taken = run.takeOver(
      () => answer.promise,
      () => {},
    )
    await run.whileSending(hello, async () => {})
    send(text('Second', 4))
    // The answer knows events up to 3 and calls the session idle. That covers the first turn,
    // which leaves `endedTurns`, but it must not end the second, whose text came with event 4.
    answer.resolve(snapshotOf(session('s1'), { eventNumber: 3 }))
    await taken
    expect(run.getState()).toMatchObject({
      busy: true,
      endedTurns: [],
      opening: hello,
      turn: { blocks: [{ text: 'Second' }] },
    })
  })

  test('is taken over in its middle with what came while it was read, and nothing twice', async () => {
    const answer = Promise.withResolvers<SessionSnapshot>()
    // Records the order of the two notifications. The transcript has to come before the run, so
    // that the run is not drawn against an older transcript.
    const shown: string[] = []
    const taken = run.takeOver(
      () => answer.promise,
      () => shown.push('transcript'),
    )
    run.subscribe(() => shown.push('run'))
    // The end of the turn before.
    send({ ...state('running', 'idle'), eventNumber: 1 })
    send(text('two ', 2))
    send(text('three', 3))
    // Drops what was told before the answer, since only the order after it matters.
    shown.length = 0
    // The snapshot reaches event 2, so its text already contains `two `. Of the events received
    // meanwhile only number 3 is added: `one two ` and `three`. Replaying event 2 as well would
    // give `one two two three`.
    answer.resolve(
      snapshotOf(session('s1'), {
        eventNumber: 2,
        turn: {
          startedAt: 900,
          tokensIn: 5,
          tokensOut: 1,
          answerStart: 1,
          blocks: [{ kind: 'text', id: 'text-0', text: 'one two ', open: true }],
        },
      }),
    )
    await taken
    expect(shown.slice(0, 2)).toEqual(['transcript', 'run'])
    expect(run.getState().turn?.blocks).toMatchObject([{ text: 'one two three' }])
  })
})

/**
 * Tells that a turn ended and left a result which nobody has looked at yet.
 */
const finish = (sessionId: string) => {
  const payload = { state: 'idle', pendingApproval: false, pendingReview: true, title: '' } as const
  send({ kind: 'session-state', sessionId, payload })
}

describe('the list of sessions', () => {
  let onMain: SessionSummary[]
  let store: AppStore
  let reviewed: string[]
  let isInView: boolean

  beforeEach(async () => {
    // The list as the main process holds it. A test assigns a new array, and the store sees it at
    // its next request. `b` is archived, so after `a` the selection falls to `c`.
    onMain = [session('a'), session('b', { archived: true }), session('c')]
    reviewed = []
    isInView = true
    // A channel that is not in this table answers undefined. Deleting reports a leftover terminal
    // every time.
    const answers: Record<string, (input: { sessionId: string }) => unknown> = {
      'session:markReviewed': async ({ sessionId }) => reviewed.push(sessionId),
      'session:list': () => onMain,
      'session:create': () => session('new'),
      'session:delete': () => ({ failures: [{ resource: 'terminal', error: 'still open' }] }),
    }
    store = new AppStore({
      invoke: (async (channel: string, input: { sessionId: string }) => answers[channel]?.(input)) as never,
      onEvent,
      onReconnect: () => () => {},
      liveRuns,
      forgetWriting: () => {},
      isInView: () => isInView,
      now: () => time,
    })
    // Starting comes before the first refresh, and the wait for it means that each test begins
    // with a loaded list and `a` selected.
    store.start()
    await store.refresh()
  })

  const ids = () => store.getState().sessions.map(({ id }) => id)

  test('keeps its rows while nothing changed, and changes only the row that did', async () => {
    const before = store.getState()
    onMain = onMain.map((row) => ({ ...row, updatedAt: 9 }))
    await store.refresh()
    // `toBe` asks for the same object, not an equal one. The rows differ only in `updatedAt`,
    // which the comparison leaves out.
    expect(store.getState()).toBe(before)

    send({ kind: 'session-state', sessionId: 'c', payload: { state: 'running', pendingApproval: false, title: 'c' } })
    const { sessions } = store.getState()
    expect(sessions[2]).toMatchObject({ id: 'c', state: 'running', updatedAt: time })
    expect(sessions[0]).toBe(before.sessions[0])
  })

  test('forgets a limit that was taken away', async () => {
    onMain = onMain.map((row) => ({ ...row, spendLimitUsd: 5 }))
    await store.refresh()
    // The payload still has `updatedAt`, which marks it as the whole session. The limit it lacks
    // is therefore removed from `c`, while `a` and `b` keep their 5.
    const { id: _, ...payload } = session('c')
    send({ kind: 'session-state', sessionId: 'c', payload })
    expect(store.getState().sessions.map(({ spendLimitUsd }) => spendLimitUsd)).toEqual([5, 5, undefined])
  })

  test('is asked for again when a change of the page overtook the answer', async () => {
    // The request is out before `a` closes, so its answer may still list `a`. Putting that answer
    // into the store would bring the closed session back.
    const late = store.refresh()
    closed('a')
    onMain = onMain.filter(({ id }) => id !== 'a')
    await late
    expect([ids(), store.getState().selectedSessionId]).toEqual([['b', 'c'], 'c'])
  })

  test('shows a new session first, and lets a deleted one go even when something of it is left', async () => {
    store.select((await store.create({ projectPath: '/work', environmentId: 'local' })).id)
    expect([ids()[0], store.getState().selectedSessionId]).toEqual(['new', 'new'])
    // The call fails because of the terminal, yet the row is gone and the selection has moved on.
    // Callers have to expect both.
    await expect(store.remove('new')).rejects.toThrow('Session cleanup remains pending: terminal: still open')
    expect([ids()[0], store.getState().selectedSessionId]).toEqual(['a', 'a'])
  })

  test('goes on in the same project after the conversation of a flowboard', async () => {
    const inShop = { projectId: 'shop' }
    // The usual choice would be `a`, the first row that is not archived. Here the project counts
    // first, `other` is passed over as another flowboard, and `new` with 501 beats `old` with 500,
    // though `old` stands before it.
    const board = session('board', { ...inShop, role: 'flowboard' })
    onMain = [
      ...onMain,
      board,
      { ...board, id: 'other' },
      session('old', inShop),
      session('new', { ...inShop, updatedAt: 501 }),
    ]
    await store.refresh()
    store.select('board')
    closed('board')
    expect(store.getState().selectedSessionId).toBe('new')
  })

  test('leaves the mark of a finished turn unless its conversation is in sight', () => {
    // Selecting alone does not count as seeing: without `watch`, the finished turn of `a` keeps
    // its mark.
    store.select('a')
    finish('a')
    const leave = store.watch('c')
    expect(reviewed).toEqual([])
    finish('c')
    expect(reviewed).toEqual(['c'])

    leave()
    finish('c')
    // Watching is not enough either while the page is out of view. `a` is reported once the page
    // is in view again and `reviewDrawn` is called.
    isInView = false
    store.watch('a')
    expect(reviewed).toEqual(['c'])
    isInView = true
    store.reviewDrawn()
    expect(reviewed).toEqual(['c', 'a'])
  })

  test('shows a session that was made elsewhere', async () => {
    onMain = [session('phone'), ...onMain]
    send({ kind: 'session-state', sessionId: 'phone', payload: { state: 'idle', pendingApproval: false, title: '' } })
    // The event names an unlisted session, which the reducer cannot patch, so the list has to be
    // fetched. The two turns of the microtask queue let that answer arrive; nothing here returns a
    // promise to wait for.
    await Promise.resolve()
    await Promise.resolve()
    expect(ids()[0]).toBe('phone')
  })
})
