import { expect, test } from 'vitest'
import { openSessionWorld } from '../../../test/support/sessionWorld.ts'
import { openProjects } from './index.ts'
import { newPlan, newProject } from './projects.fixture.ts'

test('Without a network a project is there as it was last seen, but not for those who have lost it', async () => {
  const answers: Record<string, object> = {
    '/project/get?projectId=p': { project: newProject('p') },
    '/project/plans?projectId=p': { plans: [newPlan('a')] },
  }
  let status: number | null = 200
  const { invoke } = await openSessionWorld((needs) =>
    openProjects({
      ...needs,
      resolveAccountId: () => 'ada',
      ask: async (_, path) =>
        status === 200 ? { ok: true, data: answers[path], token: null } : { ok: false, status, code: 'NOT_FOUND' },
    }),
  )
  const readAll = async () => [
    await invoke('project:get', { projectId: 'p' }),
    await invoke('session:projectPlans', { projectId: 'p' }),
  ]
  const seen = await readAll()
  expect(seen).toMatchObject([
    { ok: true, project: { id: 'p' } },
    { ok: true, plans: [{ id: 'a' }] },
  ])
  status = null
  expect(await readAll()).toEqual(seen)
  status = 404
  expect(await readAll()).toEqual(Array.from(seen, () => ({ ok: false, error: 'not_found' })))
})
