/*
 * Tests the shared readings of projects and plans through their hooks, with a bridge that plays
 * the main process. Each test sets the answers by channel and then checks what the hooks show
 * after events, late answers and refusals. The last ones check the pace of repeated reading and
 * how a reason is read from an error message.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import type { Project, ProjectFailure } from '@loomdesk/ipc/areas/project'
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { readProjectAccessFailure, updateProject, useProject, useProjectPlans, useProjects } from './index.ts'
import { readRepeatedly } from './projectReading.ts'
import { planOf, projectOf } from './projects.fixture.ts'

const updated = (payload: { projectId?: string; organizationId?: string }) =>
  act(async () => bridge.play({ kind: 'project-updated', payload }))

test('projects stay in sight while the service is out of reach, and go when it refuses them', async () => {
  // The answer below looks at this on each call, so a new value takes effect with the next
  // reading.
  let error: ProjectFailure | null = null
  bridge.answer({
    'project:list': () => (error ? { ok: false, error } : { ok: true, projects: [projectOf('a')] }),
  })
  const { result } = renderHook(() => useProjects('org'))
  expect(result.current).toMatchObject({ projects: [], loading: true, error: null })
  await waitFor(() => expect(result.current).toMatchObject({ projects: [{ id: 'a' }], loading: false, error: null }))

  error = 'offline'
  await updated({ organizationId: 'org' })
  await waitFor(() => expect(result.current).toMatchObject({ projects: [{ id: 'a' }], error: 'offline' }))
  // A refusal, unlike `offline`, takes the known value away, so the list becomes empty.
  error = 'not_allowed'
  await updated({ projectId: 'a' })
  await waitFor(() => expect(result.current).toMatchObject({ projects: [], error: 'not_allowed' }))
})

test('a new title shows in the list at once, and a late reading does not bring the old one back', async () => {
  // Each `project:get` waits here until the test resolves it, which lets an old answer arrive
  // after the update.
  const readings: PromiseWithResolvers<Project>[] = []
  const renamed = projectOf('b', { title: 'New', version: 2 })
  bridge.answer({
    'project:list': { ok: true, projects: [projectOf('b')] },
    'project:get': async () => {
      readings.push(Promise.withResolvers())
      return { ok: true, project: await readings.at(-1)!.promise, lastSyncedAt: '' }
    },
    'project:update': { ok: true, project: renamed },
  })
  const list = renderHook(() => useProjects('other'))
  await waitFor(() => expect(list.result.current.projects).toHaveLength(1))
  const one = renderHook(() => useProject('b'))

  await act(() => updateProject({ projectId: 'b', version: 1, title: 'New' }))
  expect(one.result.current.project?.title).toBe('New')
  // This reading began before the update and brings version 1 with the old title. It must not win
  // over version 2, and a second reading has to follow.
  await act(async () => readings[0]!.resolve(projectOf('b')))
  await waitFor(() => expect(readings).toHaveLength(2))
  expect(one.result.current.project?.title).toBe('New')
  await act(async () => readings[1]!.resolve(renamed))
  expect(one.result.current).toMatchObject({ project: { title: 'New' }, error: null })
})

test('what is open shows the changes of others after ten seconds, however many projects the sidebar lists', () => {
  vi.useFakeTimers()
  const read = vi.fn<() => void>()
  // The places are counted apart: 40 listed ones reach a pause of 40 × 1,500 = 60,000 ms, while
  // the single opened one stays at the minimum of 10,000 ms. Counted together, 41 would put it off
  // to 61,500 ms.
  const stops = Array.from({ length: 40 }, () => readRepeatedly(() => {}, 'listed'))
  stops.push(readRepeatedly(read))
  vi.advanceTimersByTime(10_000)
  expect(read).toHaveBeenCalledOnce()
  // The counts belong to the module and would otherwise carry over into later tests. Stopping
  // comes before the real timers return, so that the fake ones are cleared by their own
  // `clearTimeout`.
  for (const stop of stops) stop()
  vi.useRealTimers()
})

test('a refused change of a plan says why and leaves the list', async () => {
  bridge.answer({
    'session:projectPlans': { ok: true, plans: [planOf('p'), planOf('q')] },
    'session:projectUpdate': { ok: false, error: 'reserved' },
    'session:projectRemove': { ok: true, plans: [planOf('q')] },
  })
  const { result } = renderHook(() => useProjectPlans('c', '/work'))
  await waitFor(() => expect(result.current.plans).toHaveLength(2))
  // The rejection is turned into a value, so that both its reason and its text can be checked.
  const refusal: unknown = await result.current.update('p', { title: 'X' }).catch((error: unknown) => error)
  expect([readProjectAccessFailure(refusal), String(refusal)]).toEqual([
    'reserved',
    expect.stringContaining('Somebody else works on this plan'),
  ])
  expect(result.current.plans).toHaveLength(2)
  // The answer to a removal holds the whole list that is left, and that list is taken as it is.
  await act(() => result.current.remove('p'))
  expect(result.current.plans.map(({ id }) => id)).toEqual(['q'])
})

// The marker may stand anywhere in the message, and the reason ends at the first character that is
// neither a small letter nor an underscore. A marked reason without a text of its own gives null,
// and so does a known reason without the marker.
test.each([
  ['Error: LOOM_PROJECT_ACCESS:not_allowed Cannot access plans in project p.', 'not_allowed'],
  ['LOOM_PROJECT_ACCESS:unheard_of', null],
  ['not_allowed', null],
])('reads the reason of "%s"', (message, reason) => {
  expect(readProjectAccessFailure(new Error(message))).toBe(reason)
})
