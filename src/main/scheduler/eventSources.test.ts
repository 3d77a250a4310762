/*
 * Drives the event sources through a fake `world`: tests push file changes and git heads in there,
 * and the events and errors that come out are collected in the same object. openSource builds and
 * starts one source for a test and has it stopped when the test ends. The delays are real but only
 * milliseconds long, so results that need a timer are polled for.
 */
import type { AutomationEvent } from '@loomdesk/engine-core/automations'
import { expect, onTestFinished, test } from 'vitest'
import { type AutomationEventSourceOptions, createAutomationEventSources } from './eventSources.ts'

/**
 * The fakes read `world` at each call, so a test steers a running source by assigning to its
 * fields. The given options come last and override the fakes.
 */
function openSource(options: Partial<AutomationEventSourceOptions>) {
  const world = {
    events: [] as AutomationEvent[],
    errors: [] as unknown[],
    head: undefined as string | undefined,
    reads: 0,
    causes: [] as string[],
    refuses: false,
    // Does nothing until watchDirectory hands over its listener, which takes watchWorkspace
    // 'files'. A second start replaces it.
    change: (..._paths: string[]) => {},
  }
  const source = createAutomationEventSources({
    workspaceRoot: '/repo',
    watchWorkspace: false,
    filesDebounceMs: 10,
    gitPollIntervalMs: 1,
    ingestEvent: (event) => {
      if (world.refuses) throw new Error('unknown type')
      world.events.push(event)
    },
    listCauses: () => world.causes,
    async readGitHead() {
      world.reads += 1
      if (world.head === 'broken') throw new Error('git has failed')
      return world.head === undefined ? undefined : { commit: world.head, branch: 'main' }
    },
    readGitHeadTime: async () => undefined,
    watchDirectory(_folder, listener) {
      world.change = (...paths) => listener(paths.map((path) => ({ path, kind: 'changed' })))
      return () => {}
    },
    onError: (error) => world.errors.push(error),
    ...options,
  })
  onTestFinished(() => source.stop())
  source.start()
  return { source, world }
}

test('a burst of changes is one event, apart from what agents have changed meanwhile', async () => {
  const { source, world } = openSource({ watchWorkspace: 'files', maxReportedPaths: 2 })
  // A burst keeps its paths in a set, so these fifty changes count once. With b.css and Makefile,
  // changedCount is 3; only two paths fit under maxReportedPaths, hence truncated, and Makefile
  // adds no extension.
  for (let time = 0; time < 50; time += 1) world.change('src/a.ts')
  world.change('b.css', 'Makefile')
  // Causes are asked for when a change is noted, so agent.md gets a burst of its own, though one
  // timer emits both.
  world.causes = ['sched_1']
  world.change('agent.md')
  await expect.poll(() => world.events).toHaveLength(2)
  expect(world.events).toMatchObject([
    {
      subject: 'src/a.ts',
      workspaceRoot: '/repo',
      attributes: { changedCount: 3, extensions: ['.css', '.ts'] },
      payload: { paths: ['src/a.ts', 'b.css'], truncated: true },
    },
    { attributes: { changedCount: 1, causedBy: ['sched_1'] }, payload: { paths: ['agent.md'], truncated: false } },
  ])

  // What was pending at the end is never told, and a refused event does not silence the next one.
  world.change('dropped.ts')
  source.stop()
  source.start()
  world.refuses = true
  world.change('refused.ts')
  // The refused burst must be over before last.ts changes, or both paths would share one event.
  await expect.poll(() => world.errors).toHaveLength(1)
  world.refuses = false
  world.change('last.ts')
  await expect.poll(() => world.events).toHaveLength(3)
  expect(world.events[2]?.payload).toEqual({ paths: ['last.ts'], truncated: false })
})

test('a commit is told once, also one that was made between two starts, but not the one at the beginning', async () => {
  const { source, world } = openSource({ watchWorkspace: 'gitHead' })
  const waitForPoll = async () => {
    // Waits for two more reads: the next one sees the head just set, and the one after it begins
    // only when that poll has been dealt with.
    const { reads } = world
    await expect.poll(() => world.reads).toBeGreaterThan(reads + 1)
  }
  await waitForPoll()
  world.head = 'one'
  await waitForPoll()
  expect(world.events).toEqual([])
  // A failed read leaves 'one' as the last known commit, so the move to 'two' still names it as
  // the previous one.
  world.head = 'broken'
  await expect.poll(() => world.errors.length).toBeGreaterThan(0)
  world.head = 'two'
  await waitForPoll()
  source.stop()
  world.head = 'three'
  world.causes = ['sched_1']
  source.start()
  await waitForPoll()
  expect(world.events).toMatchObject([
    { eventType: 'git.head.changed', attributes: { commit: 'two' }, payload: { previousCommit: 'one' } },
    { attributes: { commit: 'three', branch: 'main', causedBy: ['sched_1'] }, payload: { previousCommit: 'two' } },
  ])
})

test('the end of a run is told by its own name, and never for a run that nobody names', () => {
  const { source, world } = openSource({})
  const payload = { scheduleId: 'sched_1', runId: 'crun_1', sessionId: 's1' }
  source.publisher('schedule.execution.failed', payload)
  // This type has no finished status and is ignored, so one event remains.
  source.publisher('schedule.target.result', payload)
  expect(world.events).toMatchObject([
    {
      eventId: 'automation.run.finished:crun_1',
      subject: 'sched_1',
      attributes: { originScheduleId: 'sched_1', status: 'failed', sessionId: 's1' },
      payload,
    },
  ])
  expect(world.events[0]).not.toHaveProperty('workspaceRoot')
  expect(() => source.publisher('schedule.execution.completed', { scheduleId: 'sched_1' })).toThrow(
    'schedule.execution.completed arrived without runId (schedule sched_1)',
  )
  source.stop()
  source.publisher('schedule.execution.completed', payload)
  expect(world.events).toHaveLength(1)
})
