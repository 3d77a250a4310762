/*
 * Exercises a CronRunner against a real SQLite store in a folder of its own, with a clock that
 * moves only when told and agents that end only when told. A test creates automations, ticks at a
 * chosen time, waits until the expected agents have begun, then settles their promises and reads
 * the stored runs and published events. Ticks return before the work they begin has ended, so what
 * follows from them is polled for. Unless a test starts the runner, it has no timer, and due runs
 * are looked for only when the test ticks.
 */
import { readFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import {
  type AutomationRunContext,
  type AutomationRuntimeHandlers,
  AutomationStoppedError,
  AutomationUnreachedError,
  type AutomationWork,
  type HubScheduleInput,
  SqliteCronStore,
} from './index.ts'
import { CronMaterializer } from './cronMaterializer.ts'
import { CronRunner, type CronRunnerOptions } from './cronRunner.ts'

/**
 * One minute before the first hourly fire, so nothing is due when an automation is created and
 * 09:00 is its first time.
 */
const START = Date.parse('2026-03-02T08:59:00Z')
const HOURLY: HubScheduleInput = {
  name: 'Hourly',
  prompt: 'Look around.',
  cronPattern: '0 * * * *',
  timezone: 'UTC',
  workspaceRoot: '/repo',
  environmentId: 'local',
}

/**
 * The runner stores input and output tokens as one sum, so a run with this work shows 70 + 7 = 77
 * tokens used.
 */
const WORK: AutomationWork = { usage: { inputTokens: 70, outputTokens: 7, totalCost: 0.02 }, iterations: 3 }

/** Runs whose agents end when the test says so. */
function openRunner(options: Partial<CronRunnerOptions> = {}, folder = useFolder()) {
  // An object rather than a number, because store, materializer and runner read the time through
  // the same closure and must all see a jump. Timeouts and heartbeats still run on real time.
  const clock = { now: START }
  const now = () => clock.now
  const store = new SqliteCronStore({ dbPath: `${folder}/automations.db`, now })
  const events: { type: string; payload: Record<string, unknown> }[] = []
  // In the order in which they began. Agents that have ended stay in the list, so an index keeps
  // its meaning throughout a test.
  const agents: { context: AutomationRunContext; end: PromiseWithResolvers<string> }[] = []
  const handlers: AutomationRuntimeHandlers = {
    startSession: async (_request, { run }) => `session of ${run.runId}`,
    // Ignores the abort signal on purpose. A test can thus look at a run that was told to stop
    // while its work has not ended yet.
    runPrompt(_sessionId, _prompt, context) {
      const end = Promise.withResolvers<string>()
      agents.push({ context, end })
      return end.promise
    },
    endSession: async () => WORK,
  }
  const runner = new CronRunner({
    store,
    now,
    specs: { dataDir: folder },
    materializer: new CronMaterializer({ store, now }),
    runtimeHandlers: handlers,
    eventPublisher: (type, payload) => void events.push({ type, payload }),
    ...options,
  })
  // The order matters: stopping waits for the work of each active run, so the agents have to be
  // released before it is awaited. The store closes last, since ending runs still write to it.
  onTestFinished(async () => {
    const stopped = runner.stop()
    for (const { end } of agents) end.resolve('')
    await stopped
    store.close()
  })
  const create = (input: Partial<HubScheduleInput> = {}) => store.createHubSchedule({ ...HOURLY, ...input })
  return {
    clock,
    store,
    runner,
    handlers,
    events,
    agents,
    create,
    tickAt(time: string) {
      clock.now = Date.parse(`2026-03-02T${time}Z`)
      runner.tick()
    },
    // Counts all agents that have ever begun, not those still working. A second attempt therefore
    // raises the number too.
    agentsAtWork: (count: number) => expect.poll(() => agents.length).toBe(count),
    // Reversed so that the oldest run has index 0, which lets tests name fires in the order of
    // their times.
    list: (specId: string) => store.listRuns({ specId }).toReversed(),
    ended: (specId: string, ...statuses: string[]) =>
      expect
        .poll(() =>
          store
            .listRuns({ specId })
            .toReversed()
            .map(({ status }) => status),
        )
        .toEqual(statuses),
  }
}

test('a run that takes long holds up no other, and ends once when the clock jumps meanwhile', async () => {
  const { create, tickAt, agentsAtWork, agents, ended, list, events, store } = openRunner()
  const long = create({ misfire: 'run-once' })
  tickAt('09:00:00')
  await agentsAtWork(1)
  const others = ['5 9 * * *', '6 9 * * *', '7 9 * * *'].map((cronPattern) => create({ cronPattern }))
  for (const [index, time] of ['09:05:00', '09:06:00', '09:07:00'].entries()) {
    tickAt(time)
    await agentsAtWork(index + 2)
    agents[index + 1]!.end.resolve('Done.')
    await ended(others[index]!.specId, 'done')
  }

  // The laptop has slept for eight hours.
  tickAt('17:30:00')
  // At 17:30 the lease taken at 09:00 is long over. The tick renews the leases of its own runs
  // before it looks for dead ones, so this run is still on its first attempt and can store its
  // end.
  agents[0]!.end.resolve('All is well.')
  await expect.poll(() => list(long.specId)[0]?.status).toBe('done')
  expect(list(long.specId)[0]).toMatchObject({ attempt: 1, tokensUsed: 77, costUsd: 0.02, iterations: 3 })
  expect(events.at(-1)).toMatchObject({
    type: 'schedule.execution.completed',
    payload: { scheduleId: long.externalId, status: 'success', triggeredAt: Date.parse('2026-03-02T09:00:00Z') },
  })
  // The last run is dated by its completion at 17:30, whereas the event above carries the 09:00
  // for which it was due.
  expect(store.getSpec(long.specId)?.lastRunAt).toBe('2026-03-02T17:30:00.000Z')
  // Eight were missed, and the newest was to run in place of all. An earlier one was still at work.
  expect(list(long.specId).map(({ misfireAction, error }) => misfireAction ?? error)).toEqual([
    undefined,
    ...Array.from({ length: 7 }, () => 'skip'),
    'run-once',
  ])
})

test.each([
  ['skip', ['running', 'cancelled'], 'skipped: 1 run(s) of this automation are already in flight (overlap=skip)'],
  ['queue', ['running', 'queued'], undefined],
  ['allow', ['running', 'running'], undefined],
] as const)('what is due while another run works follows the policy "%s"', async (overlap, statuses, error) => {
  const { create, tickAt, ended, list, agentsAtWork } = openRunner()
  const { specId } = create({ overlap })
  tickAt('09:00:00')
  tickAt('10:00:00')
  await ended(specId, ...statuses)
  // Only a claimed run counts an attempt. One that was cancelled or still waits was never claimed,
  // so it stays at 0.
  expect(list(specId)[1]).toMatchObject({ attemptCount: overlap === 'allow' ? 1 : 0, ...(error && { error }) })
  await agentsAtWork(overlap === 'allow' ? 2 : 1)
})

test('a newer run takes the place of others once their work has ended', async () => {
  const { create, tickAt, ended, list, agents, agentsAtWork, store, runner } = openRunner()
  const { specId, externalId } = create({ overlap: 'replace' })
  // The end of a run wakes the runner only while its timer is set. Without this, nothing would
  // begin the queued fire after the first agent ends.
  runner.start()
  tickAt('09:00:00')
  await agentsAtWork(1)
  // This run is due together with the fire of 10:00. Only the newest of them counts, so it is
  // cancelled without having begun.
  store.enqueueHubScheduleRun(externalId)
  tickAt('10:00:00')
  expect(agents[0]!.context.signal.aborted).toBe(true)
  await ended(specId, 'running', 'cancelled', 'queued')
  expect(list(specId)[1]?.attemptCount).toBe(0)
  // The agent ends normally, yet the run counts as cancelled, because the runner checks the signal
  // after the work and prefers the reason of the abort.
  agents[0]!.end.resolve('I have stopped.')
  await ended(specId, 'cancelled', 'cancelled', 'running')
  expect(list(specId)[0]?.error).toMatch(/^superseded/)
})

test('automations that wait hide no others, and the runs of one owner count together', async () => {
  const { create, store, runner, agentsAtWork, ended } = openRunner()
  const owned = {
    overlap: 'queue',
    concurrencyScope: 'owner',
    metadata: { scheduler: { owner: { scope: 'project', id: '/repo' } } },
  } as const
  const [busy, sister, other] = [create(owned), create(owned), create()]
  // Far more waiting runs than may begin. Once one of them has to wait, the tick leaves out the
  // whole automation, and so still reaches the two queued behind it.
  for (let count = 0; count < 30; count += 1) store.enqueueHubScheduleRun(busy.externalId)
  store.enqueueHubScheduleRun(sister.externalId)
  store.enqueueHubScheduleRun(other.externalId)
  // A single tick must do: the sister shares the owner's group with the busy one and waits, while
  // the third has a group of its own and begins.
  runner.tick()
  await agentsAtWork(2)
  await ended(sister.specId, 'queued')
  await ended(other.specId, 'running')
  expect(store.listRuns({ specId: busy.specId, status: 'running' })).toHaveLength(1)
})

test('a run fails, is tried again or counts as stopped, as its agent says', async () => {
  const { create, tickAt, agents, agentsAtWork, ended, list, events } = openRunner()
  const fail = async (specId: string, error: Error) => {
    const count = agents.length
    await expect.poll(() => list(specId)[0]?.status).toBe('running')
    await agentsAtWork(count)
    agents.find(({ context }) => context.spec.specId === specId && !context.signal.aborted)?.end.reject(error)
  }
  const retried = create({ targetIdempotent: true, retryMaxAttempts: 1, retryBaseDelayMs: 1000 })
  const unreached = create()
  const stopped = create()
  tickAt('09:00:00')
  await agentsAtWork(3)
  await fail(retried.specId, new Error('Broken'))
  // Needs no retry settings, unlike a plain error: a run that reached nobody is queued again for
  // 30 seconds later, as long as it is below its twentieth attempt.
  await fail(unreached.specId, new AutomationUnreachedError('No network'))
  await fail(stopped.specId, new AutomationStoppedError('Stopped by a person'))
  await ended(stopped.specId, 'cancelled')
  await ended(retried.specId, 'queued')
  await ended(unreached.specId, 'queued')
  // Neither a run that waits for another attempt nor a cancelled one is published.
  expect(events).toEqual([])

  // One second past the 30 that the unreached run has to wait. Both second attempts begin, which
  // makes 3 + 2 = 5 agents.
  tickAt('09:00:31')
  await agentsAtWork(5)
  agents[3]!.end.reject(new Error('Broken for good'))
  agents[4]!.end.reject(new Error('Broken for good'))
  await ended(retried.specId, 'failed')
  await ended(unreached.specId, 'failed')
  expect(list(retried.specId)[0]).toMatchObject({ attempt: 2, error: 'Broken for good' })
  expect(events.map(({ type }) => type)).toEqual(['schedule.execution.failed', 'schedule.execution.failed'])
})

test('what goes wrong behind the work changes nothing about how it went, and keeps no other run from its end', async () => {
  const said: string[] = []
  const { create, tickAt, agentsAtWork, agents, ended, runner, store, handlers } = openRunner({
    logger: { log() {}, debug() {}, error: (message) => void said.push(message) },
    eventPublisher() {
      throw new Error('Nobody listens.')
    },
  })
  const [done, ...cut] = [create(), create(), create()]
  tickAt('09:00:00')
  await agentsAtWork(3)
  // Two failures follow each other: closing the session, then the publisher, which throws after
  // the end is stored. Both are logged, and the run stays done.
  vi.spyOn(handlers, 'endSession').mockRejectedValueOnce(new Error('It does not close.'))
  agents[0]!.end.resolve('All is well.')
  await ended(done.specId, 'done')
  expect(said).toEqual(['cron.runner.session.failed', 'cron.runner.end.failed'])

  vi.spyOn(store, 'completeRun').mockImplementation(() => {
    throw new Error('The disk is full.')
  })
  const stopped = runner.stop()
  // Checked before anything is awaited: the failing store must not keep the second run from being
  // aborted.
  expect(agents.slice(1).map(({ context }) => context.signal.aborted)).toEqual(cut.map(() => true))
  for (const { end } of agents) end.resolve('')
  await stopped
})

test('a run that takes too long has ended when it counts as failed', async () => {
  const { create, tickAt, agents, agentsAtWork, ended, list } = openRunner()
  const { specId } = create({ timeoutSeconds: 1 })
  tickAt('09:00:00')
  await agentsAtWork(1)
  // The limit of one second is a real timer that the test's clock does not move, so the poll gets
  // more time.
  await expect.poll(() => agents[0]!.context.signal.aborted, { timeout: 5000 }).toBe(true)
  expect(list(specId)[0]?.status).toBe('running')
  agents[0]!.end.resolve('I have stopped.')
  await ended(specId, 'failed')
  expect(list(specId)[0]?.error).toBe('cron run timed out')
})

test('the report says what a service has done, and nobody waits for one that never ends', async () => {
  const { create, tickAt, ended, runner, list } = openRunner({
    targets: [
      {
        type: 'maintenance',
        // Without a message, the report lists the data instead, one line for each entry.
        execute: async () => ({ status: 'completed', data: { removed: 3, boundary: 'session' } }),
      },
      { type: 'notification', execute: () => new Promise<never>(() => {}) },
    ],
  })
  const drive = (type: string) => create({ metadata: { scheduler: { target: { type, id: 'all' } } } }).specId
  const [cleaning, specId] = [drive('maintenance'), drive('notification')]
  tickAt('09:00:00')
  await ended(cleaning, 'done')
  expect(readFileSync(list(cleaning)[0]!.reportPath!, 'utf8')).toContain('- removed: 3\n- boundary: session\n')
  await ended(specId, 'running')
  // Returns although the target never settles, since the runner races its work against the abort
  // signal.
  await runner.stop()
  expect(list(specId)[0]).toMatchObject({ status: 'failed', error: expect.stringMatching(/^runner stopped/) })
})

test('what is cut short is repeated only where that does no harm, and the history says why', async () => {
  const folder = useFolder()
  const first = openRunner({}, folder)
  const [once, again] = [first.create(), first.create({ targetIdempotent: true })]
  first.tickAt('09:00:00')
  await first.agentsAtWork(2)

  // Another process sees nothing to do until the lease of this one has ended.
  const second = openRunner({ ownerId: 'another' }, folder)
  // The lease lasts 30 seconds from 09:00:00, so at 20 it still holds and at 31 it is over.
  second.tickAt('09:00:20')
  await second.ended(once.specId, 'running')
  second.tickAt('09:00:31')
  await second.ended(once.specId, 'failed')
  await second.ended(again.specId, 'running')
  expect(second.list(once.specId)[0]?.error).toBe('lease expired; non-idempotent target was not replayed')
  expect(second.events.map(({ type }) => type)).toEqual(['schedule.execution.failed'])
  // The first was only asleep.
  first.tickAt('09:00:32')
  // Its renewal finds both claims gone, so it aborts the work and leaves the stored runs as the
  // other runner has put them.
  expect(first.agents.map(({ context }) => context.signal.aborted)).toEqual([true, true])

  await second.agentsAtWork(1)
  const stopped = second.runner.stop()
  second.agents[0]!.end.resolve('')
  await stopped
  // Safe to repeat, so stopping queues it again instead of failing it.
  expect(second.list(again.specId)[0]).toMatchObject({ status: 'queued', error: 'runner stopped before completion' })
})

test('an automation whose next time cannot be told rests alone, and what it missed follows its policy', async () => {
  const { create, store, tickAt, ended, list } = openRunner()
  const broken = create()
  // Five fires are due from 09:00 to 13:00. The limit keeps the newest two, of which one runs and
  // the other queues behind it, and the older three are cancelled.
  const all = create({ misfire: 'catch-up', catchUp: 'all', catchUpLimit: 2, overlap: 'queue' })
  const busy = create({ cronPattern: '* * * * *' })
  // An older version may have taken it.
  const { externalId, sourceHash, sourcePath } = broken
  const source = { externalId, sourceHash, sourcePath, triggerKind: 'schedule', parseStatus: 'valid' } as const
  // There is no 31st of February, so the search for a next time fails. The failure is noted on
  // this automation alone, and the same tick still serves the others.
  store.upsertSpec({ ...source, spec: { ...broken, scheduleExpr: '0 0 31 2 *' } })
  tickAt('13:30:00')
  expect(store.getSpec(broken.specId)?.problem).toContain('No cron occurrence found')
  await ended(all.specId, 'cancelled', 'cancelled', 'cancelled', 'running', 'queued')
  expect(store.getSpec(all.specId)?.nextRunAt).toBe('2026-03-02T14:00:00.000Z')
  expect(list(busy.specId).at(-1)).toMatchObject({ scheduledFor: '2026-03-02T13:30:00.000Z', status: 'cancelled' })
})
