/*
 * Checks how a plan keeps its agent going from turn to turn, and what makes it stop. Most tests
 * drive a whole agent world through its channels: they edit the plan, set the mode, then poll
 * until the expected state shows, as turns run on their own. The model's answers are played from
 * scripts, so the number of requests in `asked()` tells whether the plan has begun a turn too
 * many. Three tests instead call `PlanContinuation` directly over small stubs, where a turn's end
 * is a plain method call and a restart is a second instance on the same session.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import { expect, test, vi } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'
import { PlanContinuation } from './planContinuation.ts'

/**
 * One played answer in which the model calls the plan's tool. It makes a request of its own, so a
 * turn that updates the plan and then says something counts twice in `asked()`.
 */
const update = (...operations: object[]): AnswerPart => ({ call: 'plan_update', input: { operations } })
/**
 * The title is derived from the id, and `ready` relies on that. The given fields come last and so
 * replace the defaults, for example a `done` status in place of `pending`.
 */
const add = (id: string, fields: Partial<PlanEdit> = {}): PlanEdit => ({
  op: 'add',
  id,
  title: id.toUpperCase(),
  status: 'pending',
  type: 'task',
  ...fields,
})
/**
 * The line by which a prompt of the continuation shows a task that can be begun, so `ready('a')`
 * is "- a (pending): [ready] A". Scripts use it as a key, so it must match the wording of the
 * prompt to the letter.
 */
const ready = (id: string) => `- ${id} (pending): [ready] ${id.toUpperCase()}`

/**
 * Holds a command open until the file `go` exists in the project folder. A test thus decides when
 * the turn may end, without relying on how fast anything runs.
 */
const untilGo = 'until [ -e go ]; do sleep 0.02; done'

test('after a restart, tasks are worked off in their order, and what a person writes meanwhile goes first', async () => {
  const { create, invoke, server, project, readTexts, restart } = await openAgentWorld()
  // The task b is added before a but depends on it, so the order of work has to come from the
  // dependency and not from the list. It is the answer to "hello" that sets a to done, which makes
  // b ready.
  server.play({
    plan: [[update(add('b', { dependsOn: ['a'] }), add('a'))], 'Planned.'],
    [ready('a')]: [[{ call: 'run_commands', input: { commands: [untilGo] } }], 'A ends.'],
    hello: [[update({ id: 'a', status: 'done' })], 'Hello.'],
    [ready('b')]: [[update({ id: 'b', status: 'done' })], 'B is done.'],
  })
  const sessionId = await create()
  const readState = async () => (await invoke('session:get', { sessionId }))?.state
  await invoke('session:send', { sessionId, text: 'plan' })
  await expect.poll(readState).toBe('idle')
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await restart()
  // Nothing has been sent since the restart, so a running session means that the plan has begun
  // the turn by itself.
  await expect.poll(readState).toBe('running')
  await invoke('session:send', { sessionId, text: 'hello' })
  // Written only after "hello" was sent, so the message surely arrives while the command for a
  // still holds the turn.
  writeFileSync(join(project, 'go'), '')
  await expect.poll(() => readTexts(sessionId)).toContain('B is done.')
  await expect.poll(readState).toBe('idle')
  const texts = await readTexts(sessionId)
  expect(texts.indexOf('Hello.')).toBeLessThan(texts.indexOf('B is done.'))
  expect(texts.at(-1)).toBe('B is done.')
  // The plan had the agent go on for a and later for b, yet the count is 1: a person's message
  // lies between the two.
  expect(await invoke('session:planGet', { sessionId })).toMatchObject({ auto: { mode: 'auto', cycle: 1 } })
})

/** A session whose agent goes on by itself, and what opens its plan in another process. */
function prepareAuto({ isElsewhere = false } = {}) {
  // This one object outlives every instance that `open` makes, as a stored session outlives a
  // process. Tests also set its state by hand.
  const session = { id: 's', state: 'idle', metadata: { planAuto: { mode: 'auto' as const } } }
  const items = [{ id: 'a', title: 'A', status: 'pending', type: 'task' }]
  // Each call gives an instance that remembers nothing but reads the same session and tasks. The
  // stubs hold just the members these tests need, and `as never` switches off the type check, so a
  // newly used member shows up as an error at run time and not when compiling.
  const open = () =>
    new PlanContinuation({
      store: { getPlan: () => ({ sessionId: 's', currentRevision: 0, revisionCount: 1, items }) },
      views: { getKey: () => 's', announce() {} },
      sessions: {
        startup: { waitUntilReady: async () => {} },
        activity: { isBusy: () => false },
        changes: { update() {} },
        engines: { isElsewhere: () => isElsewhere },
        delivery: { startTurn: () => Promise.reject(new Error('The engine is owned by a live process.')) },
        store: {
          records: () => [session],
          rawRecord: () => session,
          requireRecord: () => session,
          // The change is merged into the same session object, so later reads see it at once. New
          // metadata replaces the old object, which lets a test notice a write by comparing
          // references.
          update: (_: string, change: (newest: object) => object) => Object.assign(session, change(session)),
        },
      },
      log: { info() {}, warn() {} },
      now: () => 0,
    } as never)
  return { session, items, open }
}

// Here the first attempt at a is cut by a restart. Were it counted, the next turn's end would look
// like an agent that was asked and did nothing, and the plan would stop too early.
test('an attempt that was cut counts for nothing, also when news from the background has the first turn after the restart', async () => {
  const { session, open } = prepareAuto()
  const turn = { end: 'done' } as TurnStamp
  expect(open().followTurnEnd('s', turn)?.prompt).toContain(ready('a'))
  // What a process leaves in the record when it ends in the middle of a turn.
  session.state = 'running'
  const restarted = open()
  await restarted.start()
  expect(restarted.followTurnEnd('s', turn)?.prompt).toContain(ready('a'))
  // This time the attempt did reach its end and the tasks are unchanged, so nobody is asked for a
  // again.
  expect(restarted.followTurnEnd('s', turn)).toBeUndefined()
})

test('an agent that has stopped without progress is no longer said to have changed nothing once it has', () => {
  const { items, open } = prepareAuto()
  const plan = open()
  const endTurn = () => plan.followTurnEnd('s', { end: 'done' } as TurnStamp)
  // One end of a turn asks for a, and a further one with the same tasks stops the plan. Yet
  // another must leave the reason as it is.
  endTurn()
  endTurn()
  endTurn()
  expect(plan.read('s')).toMatchObject({ mode: 'semi', lastStopReason: 'no_progress' })
  // The stub hands out this very array and keeps its revision at 0, so the change can be seen only
  // from the tasks themselves.
  items.push({ id: 'b', title: 'B', status: 'pending', type: 'task' })
  endTurn()
  // The reason goes, but the mode stays `semi`: progress alone does not set the agent going by
  // itself again.
  expect(plan.read('s')).toMatchObject({ mode: 'semi' })
  expect(plan.read('s').lastStopReason).toBeUndefined()
})

test('a plan that another process works on is left to it, also when a person has the agent go on here', async () => {
  const { session, open } = prepareAuto({ isElsewhere: true })
  open().followTurnEnd('s', { end: 'done' } as TurnStamp)
  // Kept as a reference, since `toBe` below then fails even if `start` writes metadata with equal
  // contents.
  const before = session.metadata
  const second = open()
  await second.start()
  expect(session.metadata).toBe(before)
  second.setMode('s', { mode: 'auto' })
  // The stub refuses every turn with an error about a live process. That refusal must neither
  // count as a cycle nor appear as a reason to stop. The poll is there because `setMode` is not
  // awaited.
  await expect.poll(() => second.read('s')).toMatchObject({ mode: 'auto', cycle: 0 })
  expect(second.read('s').lastStopReason).toBeUndefined()
})

// Each row gives the reason, the tasks, the options and the cycles expected. With `no_progress`, a
// is asked for once and nothing changes. With `max_cycles`, a gets done in the only cycle allowed
// while b is still open. The last two need no turn at all: either no task is open, or the one that
// is open waits for a blocked one.
test.each<[string, PlanEdit[], { maxCycles?: number; goal?: string }, number]>([
  ['no_progress', [add('a')], {}, 1],
  ['max_cycles', [add('a'), add('b')], { maxCycles: 1 }, 1],
  ['goal_met', [add('a', { status: 'done' }), add('b', { status: 'dropped' })], { goal: 'All is well' }, 0],
  ['blocked', [add('a', { status: 'blocked' }), add('b', { dependsOn: ['a'] })], { goal: 'All is well' }, 0],
])('an agent that goes on by itself is stopped by "%s"', async (reason, ops, { maxCycles, goal }, cycle) => {
  const { create, invoke, server, asked } = await openAgentWorld()
  // Only the row for `max_cycles` needs progress, as the plan would otherwise stop for the lack of
  // it. Both tasks are ready at once there, so the prompt holds the line for b and this script is
  // chosen, though it finishes a.
  const done = reason === 'max_cycles' ? [[update({ id: 'a', status: 'done' })]] : []
  server.play({ [ready('b')]: [...done, 'I have looked.'], '*': ['I have looked.'] })
  const sessionId = await create()
  if (goal) await invoke('session:planGoalCommand', { sessionId, action: 'start', condition: goal })
  await invoke('session:planUserEdit', { sessionId, ops })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto', ...(maxCycles && { maxCycles }) })
  const readAuto = async () => (await invoke('session:planGet', { sessionId })).auto
  await expect.poll(readAuto).toMatchObject({ mode: 'semi', lastStopReason: reason, cycle })
  // A cycle costs one request for its closing words, and one more where the tool is called first:
  // 1 + 1 = 2 for `max_cycles`, 1 + 0 for `no_progress`, and 0 for the rows without a cycle.
  expect(asked()).toHaveLength(cycle + done.length)
})

test('a second goal is reached by tasks of its own, or by one that is done again, and its agent is asked for them once', async () => {
  const { create, invoke, server, asked } = await openAgentWorld()
  server.play({ '*': ['I have looked.'] })
  const sessionId = await create()
  const edit = (op: PlanEdit) => invoke('session:planUserEdit', { sessionId, ops: [op] })
  const readAuto = async () => (await invoke('session:planGet', { sessionId })).auto
  // Done before the goal exists, so it must not serve as evidence for it.
  await edit(add('a', { status: 'done' }))
  await invoke('session:planGoalCommand', { sessionId, action: 'start', condition: 'All is well' })
  await invoke('session:planGoalCommand', { sessionId, action: 'edit', condition: 'All is very well' })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  // No task is open, yet the goal is not met either. The agent is asked for tasks once, adds none,
  // and the plan stops.
  await expect.poll(readAuto).toMatchObject({ mode: 'semi', lastStopReason: 'no_progress', cycle: 1 })
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('Persistent goal: All is very well')

  // Opening the task and finishing it again makes it work done for the present goal, which is why
  // `task:a` then appears as evidence.
  await edit({ op: 'update', id: 'a', status: 'pending' })
  await edit({ op: 'update', id: 'a', status: 'done' })
  await invoke('session:planGoalCommand', { sessionId, action: 'resume' })
  await expect.poll(readAuto).toMatchObject({ lastStopReason: 'goal_met', goal: { evidenceIds: ['task:a'] } })
  // Still the single request from before: the goal is found to be met without asking the model
  // again.
  expect(asked()).toHaveLength(1)
})

test('a limit of tokens holds also when people have the agent go on by itself again', async () => {
  const { create, invoke, server, asked } = await openAgentWorld()
  server.play({ [ready('a')]: [[update({ id: 'a', status: 'done' })], 'A is done.'] })
  const sessionId = await create()
  await invoke('session:planUserEdit', { sessionId, ops: [add('a'), add('b', { dependsOn: ['a'] })] })
  const readAuto = async () => (await invoke('session:planGet', { sessionId })).auto
  // The first round does a and uses more than both limits allow. The second round raises the limit
  // only to 2, so it has to stop at once, although b is ready by then. This holds only if the use
  // is kept when the mode is set anew.
  for (const maxTokens of [1, 2]) {
    await invoke('session:planSetAuto', { sessionId, mode: 'auto', maxTokens })
    await expect.poll(readAuto).toMatchObject({ mode: 'semi', lastStopReason: 'budget', maxTokens })
  }
  expect(asked()).toHaveLength(2)
})

test('an agent that goes on by itself leaves tasks alone whose pictures it cannot see, and says so at the end', async () => {
  const { create, invoke, server, asked } = await openAgentWorld()
  server.play({ [ready('b')]: [[update({ id: 'b', status: 'done' })], 'B is done.'] })
  const sessionId = await create()
  const images = ['data:image/png;base64,AAAA']
  // The task with the picture comes first, so the plan has to pass over it to reach b.
  await invoke('session:planUserEdit', { sessionId, ops: [add('a', { images }), add('b')] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect
    .poll(async () => (await invoke('session:planGet', { sessionId })).auto)
    .toMatchObject({
      lastStopReason: 'turn_error',
      lastStopDetail: expect.stringContaining('attaches the image(s) #1'),
    })
  // Both requests belong to b, the tool call and the closing words. None was spent on a.
  expect(asked()).toHaveLength(2)
})

test('a plan goes on when a turn cannot be logged, and says why when the next one cannot begin', async () => {
  const { create, invoke, server, dataDir, project } = await openAgentWorld()
  // Keeps the closing words of the first turn back until the log has been damaged, so that the
  // failure hits the end of just that turn.
  const { promise: isDamaged, resolve: goOn } = Promise.withResolvers<void>()
  server.play({
    [ready('a')]: [[update({ id: 'a', status: 'done' })], ['A is', { wait: isDamaged }, ' done.']],
    [ready('b')]: [
      [update({ id: 'b', status: 'done' }), { call: 'run_commands', input: { commands: [untilGo] } }],
      'B is done.',
    ],
  })
  const sessionId = await create()
  await invoke('session:planUserEdit', {
    sessionId,
    ops: [add('a'), add('b', { dependsOn: ['a'] }), add('c', { dependsOn: ['b'] })],
  })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  const read = () => invoke('session:planGet', { sessionId })
  // The tool call has already set a to done, while the turn itself still waits in the middle of
  // its text.
  await expect.poll(read).toMatchObject({ items: [{ status: 'done' }, {}, {}] })
  // A folder now stands where the session's turn file belongs, so writing that file fails.
  mkdirSync(join(dataDir, 'turns', `${sessionId}.json`), { recursive: true })
  goOn()
  await expect.poll(read).toMatchObject({ items: [{}, { status: 'done' }, {}] })
  // The turn for b is held by its command at this point. Its task is already done, so the next
  // turn to begin is the one for c, and that one lacks its provider.
  await invoke('provider:delete', { id: MODEL.providerId })
  writeFileSync(join(project, 'go'), '')
  await expect.poll(read).toMatchObject({ auto: { mode: 'semi', lastStopReason: 'turn_error' } })
  expect((await read()).auto.lastStopDetail).toContain('pretend-large')
})

test('a plan that cannot go on yet still says why it has stopped', async () => {
  const { create, invoke, server } = await openAgentWorld()
  server.play({ '*': ['I have looked.'] })
  const sessionId = await create()
  await invoke('session:planUserEdit', { sessionId, ops: [add('a')] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  const readAuto = async () => (await invoke('session:planGet', { sessionId })).auto
  const stopped = { lastStopReason: 'no_progress', cycle: 1 }
  await expect.poll(readAuto).toMatchObject(stopped)
  await invoke('provider:delete', { id: MODEL.providerId })
  await expect(invoke('session:planContinueNow', { sessionId })).rejects.toThrow('pretend-large')
  // The refused attempt leaves no trace: neither the reason nor the count of cycles is replaced by
  // the new error.
  expect(await readAuto()).toMatchObject(stopped)
})

test('an agent that a person has stopped ends its turn, and goes on once when they say so', async () => {
  const { create, invoke, server, project, asked } = await openAgentWorld()
  server.play({
    [ready('a')]: [
      [{ call: 'run_commands', input: { commands: [untilGo] } }],
      [update({ id: 'a', status: 'done' })],
      'A is done.',
    ],
    [ready('b')]: ['I have looked at B.'],
  })
  const sessionId = await create()
  const readState = async () => (await invoke('session:get', { sessionId }))?.state
  const images = ['data:image/png;base64,AAAA']
  await invoke('session:planUserEdit', { sessionId, ops: [add('a'), add('b', { dependsOn: ['a'] })] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(readState).toBe('running')
  await expect(invoke('session:planContinueNow', { sessionId })).rejects.toThrow('a turn is still running')

  const stopped = { auto: { mode: 'off', stopping: true, lastStopReason: 'user_stop' }, backgroundNoticesPaused: true }
  // The mode changes at once, but `stopping` stays true as long as the turn runs. A soft stop lets
  // the turn reach its own end.
  expect(await invoke('session:planSoftStop', { sessionId })).toMatchObject(stopped)
  writeFileSync(join(project, 'go'), '')
  await expect.poll(readState).toBe('idle')
  await expect.poll(async () => (await invoke('session:planGet', { sessionId })).auto.stopping).toBe(false)
  // All three answers for a were still fetched: the command, the update and the closing words.
  // Then b was ready, but nobody was asked for it.
  expect(asked()).toHaveLength(3)

  await invoke('session:planUserEdit', { sessionId, ops: [{ op: 'update', id: 'b', images }] })
  await expect(invoke('session:planContinueNow', { sessionId })).rejects.toThrow('attaches the image(s) #1')
  expect(asked()).toHaveLength(3)
  await invoke('session:planUserEdit', { sessionId, ops: [{ op: 'update', id: 'b', images: [] }] })
  // Both calls are made before either is answered, and only one may begin a turn. The cycle is 2
  // because the turn for a was the first. The mode stays `off`, so the agent goes on for one turn
  // and then rests.
  const [first, second] = await Promise.allSettled([1, 2].map(() => invoke('session:planContinueNow', { sessionId })))
  expect(first).toMatchObject({ value: { auto: { mode: 'off', cycle: 2 }, backgroundNoticesPaused: false } })
  expect(second?.status).toBe('rejected')
  await expect.poll(readState).toBe('idle')
  await invoke('session:planUserEdit', { sessionId, ops: [{ op: 'update', id: 'b', status: 'blocked' }] })
  await expect(invoke('session:planContinueNow', { sessionId })).rejects.toThrow('none of its tasks is ready')
  expect(asked()).toHaveLength(4)
})

// Each row gives how the session ends, what its agent had begun, the status of a, the state to
// wait for and the requests made by then. The held command leaves 1. The job makes 2 with
// "Begun.", and a is blocked so that the plan has nothing to go on with. The spawned agent adds a
// request of its own, which makes 3.
test.each<[string, AnswerPart, PlanEdit['status'], string, number]>([
  [
    'stopped in the middle of a command',
    { call: 'run_commands', input: { commands: [untilGo] } },
    'pending',
    'running',
    1,
  ],
  [
    'stopped at rest, with a job',
    { call: 'background_job', input: { name: 'Build', command: untilGo, completionMode: 'auto' } },
    'blocked',
    'idle',
    2,
  ],
  [
    'archived beside an agent',
    { call: 'spawn_agent', input: { task: 'part', background: true } },
    'pending',
    'idle',
    3,
  ],
])(
  'a plan whose session is %s rests until its person writes, also after a restart',
  async (end, work, status, state, requests) => {
    const { create, invoke, server, project, asked, restart, readTexts } = await openAgentWorld()
    server.play({
      part: [[{ call: 'run_commands', input: { commands: [untilGo] } }]],
      begin: [[work], 'Begun.'],
      hello: ['Hello.'],
      '*': ['I go on.'],
    })
    const sessionId = await create()
    const readState = async () => (await invoke('session:get', { sessionId }))?.state
    await invoke('session:planUserEdit', { sessionId, ops: [add('a', { status })] })
    await invoke('session:planGoalCommand', { sessionId, action: 'start', condition: 'All is well' })
    await invoke('session:send', { sessionId, text: 'begin' })
    // Seen first, because a session is idle before its turn too, and the next poll could otherwise
    // pass too early.
    await expect.poll(readState).toBe('running')
    await expect.poll(readState).toBe(state)
    await expect.poll(() => asked().length).toBe(requests)
    if (end.startsWith('archived')) await invoke('session:archive', { sessionId, archived: true })
    else await invoke('session:stop', { sessionId })
    const stopped = {
      auto: { mode: 'off', stopping: false, lastStopReason: 'user_stop' },
      backgroundNoticesPaused: true,
    }
    await expect.poll(() => invoke('session:planGet', { sessionId })).toMatchObject(stopped)
    writeFileSync(join(project, 'go'), '')
    await restart()
    // A result that comes after the next message begins a turn of its own.
    const readJobs = async () => (await invoke('backgroundJob:list', { sessionId })).map((job) => job.status)
    await expect.poll(readJobs).not.toContain('running')
    await invoke('session:send', { sessionId, text: 'hello' })
    await expect.poll(() => readTexts(sessionId)).toContain('Hello.')
    await expect.poll(readState).toBe('idle')
    // The one request more is the answer to "hello". Neither the restart, nor what ended in the
    // background, nor the end of that answer has set the plan going again.
    expect(asked()).toHaveLength(requests + 1)
  },
)

test('a plan does not go on when its session could not be stopped', async () => {
  const { create, invoke, sessions, server, project, asked, readTexts } = await openAgentWorld()
  server.play([[{ call: 'run_commands', input: { commands: [untilGo] } }], 'Begun.', 'I go on.'])
  const sessionId = await create()
  const readState = async () => (await invoke('session:get', { sessionId }))?.state
  await invoke('session:planUserEdit', { sessionId, ops: [add('a')] })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(readState).toBe('running')
  // Fails just the next stop. The plan is paused before the engine is told to stop, so the mode is
  // already `off` when this error comes.
  vi.spyOn(sessions.engines, 'stop').mockRejectedValueOnce(new Error('The engine is busy.'))
  await expect(invoke('session:stop', { sessionId })).rejects.toThrow('The engine is busy.')
  writeFileSync(join(project, 'go'), '')
  await expect.poll(readState).toBe('idle')
  await expect
    .poll(() => invoke('session:planGet', { sessionId }))
    .toMatchObject({ auto: { mode: 'off', stopping: false } })
  expect(await readTexts(sessionId)).toContain('Begun.')
  expect(asked()).toHaveLength(2)
})

test('what ends in the background while a person has stopped the agent is told once it may go on, and only once', async () => {
  const { create, invoke, server, project, asked, readTexts, events } = await openAgentWorld()
  const command = 'until [ -e go ]; do sleep 0.05; done'
  const build: AnswerPart = { call: 'background_job', input: { name: 'Build', command, completionMode: 'auto' } }
  server.play([build, 'Started.', 'It is built.'])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'build' })
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  await invoke('session:planSoftStop', { sessionId })
  writeFileSync(join(project, 'go'), '')
  // Events pile up over the test, so only the newest one tells what is shown now.
  const shown = () => events.findLast(({ kind }) => kind === 'session-work-updated')?.payload
  await expect.poll(shown).toMatchObject({ backgroundNotices: [{}], backgroundNoticesPaused: true })
  await invoke('session:planGoalCommand', { sessionId, action: 'edit', condition: 'All is well' })
  // A new condition for the goal does not lift the stop, so the news still waits. The two requests
  // are the call that began the job and "Started."
  expect(asked()).toHaveLength(2)
  await invoke('session:planGoalCommand', { sessionId, action: 'clear' })

  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(() => readTexts(sessionId)).toContain('It is built.')
  await expect.poll(shown).toMatchObject({ backgroundNotices: [], backgroundNoticesPaused: false })
  // The plan has no tasks, so the third request comes from the waiting news. A second telling
  // would have made it four.
  expect(asked()).toHaveLength(3)
})
