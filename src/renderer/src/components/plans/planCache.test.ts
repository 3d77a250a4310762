/*
 * Runs the plan cache against a main process that the tests play themselves. Requests are
 * collected and answered by hand, and events are announced by hand, so each test decides what
 * arrives first. A test has to load a plan before it announces one, because the cache only listens
 * from its first load on.
 */
import type { PlanSummary } from '@loomdesk/ipc/areas/plan'
import { beforeEach, expect, test } from 'vitest'
import { PlanCache } from './planCache.ts'
import { planOf, taskOf } from './plans.fixture.ts'

let cache: PlanCache
let announce: (sessionId: string, payload: PlanSummary) => void
/** What was asked, and how each request is answered. */
let requests: { input: unknown; answer(plan: PlanSummary | Error): void }[]

beforeEach(() => {
  requests = []
  cache = new PlanCache({
    invoke: ((_: string, input: unknown) => {
      // The promise stays open until the test answers it, which lets an event overtake the answer.
      const { promise, resolve, reject } = Promise.withResolvers<PlanSummary>()
      requests.push({ input, answer: (plan) => (plan instanceof Error ? reject(plan) : resolve(plan)) })
      return promise
    }) as never,
    onEvent(listener) {
      announce = (sessionId, payload) => listener({ kind: 'session-work-updated', sessionId, payload })
      return () => {}
    },
    onReconnect: () => () => {},
  })
})

/**
 * A timer fires after the promise callbacks that are waiting, so the cache has taken the answer by
 * then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))
const titlesOf = (id: string) => cache.find(id)?.items.map(({ title }) => title)

test('an answer that was long on its way takes no task back', async () => {
  cache.load({ sessionId: 'execution-2' })
  announce('plan-2', planOf('plan-2', 2, [taskOf('new')]))
  // Revision 0 comes after revision 2 and is dropped as outdated, yet the answer still tells that
  // execution-2 belongs to plan-2 and ends the loading.
  requests[0]!.answer(planOf('plan-2', 0, []))
  await settled()
  expect(titlesOf('execution-2')).toEqual(['new'])
  expect(cache.getState().readings['execution-2']).toMatchObject({ isLoading: false, error: null })

  // The file of the plan was damaged, and the person has begun it anew.
  announce('plan-2', { ...planOf('plan-2', 0, []), revisionCount: 0 })
  // This gets through only because the announcement above, with its count of 0, made the cache
  // forget revision 2.
  announce('plan-2', planOf('plan-2', 0, [taskOf('first')]))
  expect(titlesOf('execution-2')).toEqual(['first'])
})

test('sessions that work on one plan share its tasks, and each goes on as it was told', async () => {
  cache.load({ sessionId: 'plan', projectId: 'p', executionSessionId: 'one' })
  cache.load({ sessionId: 'plan', projectId: 'p', executionSessionId: 'two' })
  // The second load waits for the first to end, as both ask for the same plan on behalf of
  // different sessions.
  expect(requests.map(({ input }) => input)).toEqual([{ sessionId: 'plan', projectId: 'p', executionSessionId: 'one' }])
  requests[0]!.answer(planOf('plan', 0, []))
  await settled()
  expect(requests[1]!.input).toMatchObject({ executionSessionId: 'two' })
  requests[1]!.answer(planOf('plan', 0, []))
  await settled()

  const changed = planOf('plan', 1, [taskOf('a', { status: 'in_progress' })])
  // The tasks are kept under the id of the plan and the mode under that of the session, so "two"
  // sees the new task but stays off.
  announce('one', { ...changed, auto: { ...changed.auto, mode: 'auto' } })
  const { runs } = cache.getState()
  expect([runs.one?.auto.mode, runs.two?.auto.mode, titlesOf('plan')]).toEqual(['auto', 'off', ['a']])

  // Taken out of the project, the session has a plan of its own.
  expect(titlesOf('one')).toEqual(['a'])
  // The answer names "one" as its own owner, which replaces the link to "plan" and leaves that
  // plan as it was.
  cache.load({ sessionId: 'one' })
  requests[2]!.answer(planOf('one', 0, []))
  await settled()
  expect([titlesOf('one'), titlesOf('plan')]).toEqual([[], ['a']])
})

test('a plan stays on the page when it cannot be read again, and only what has changed is new', async () => {
  cache.load({ sessionId: 's' })
  requests[0]!.answer(planOf('s', 0, [taskOf('a', { dependsOn: ['b'] }), taskOf('b')]))
  await settled()
  const [before] = cache.getState().plans.s!.items
  announce('s', planOf('s', 1, [taskOf('a', { dependsOn: ['b'] }), taskOf('b', { status: 'done' })]))
  // The very same object is expected, not just an equal one, since only b has changed.
  expect(cache.getState().plans.s!.items[0]).toBe(before)

  cache.load({ sessionId: 's' })
  requests[1]!.answer(new Error('The disk is gone.'))
  await settled()
  // A failed reading touches only the state of the reading, never the tasks.
  expect(cache.getState().readings.s).toMatchObject({ isLoading: false, error: 'The disk is gone.' })
  expect(titlesOf('s')).toEqual(['a', 'b'])
})
