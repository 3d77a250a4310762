/*
 * Runs the real mirror, store, lists and project service over one pretended account service, and
 * checks who gets an answer from the copies when it fails. The account, the status and the refusal
 * are switched between reads. Each step relies on the copies and readers that the earlier ones
 * left on disk.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import type { AskAccountsService } from '../account/index.ts'
import { ProjectLists } from './projectLists.ts'
import { ProjectMirror } from './projectMirror.ts'
import { createProjectService } from './projectService.ts'
import { ProjectStore } from './projectStore.ts'
import { newPlan, newProject } from './projects.fixture.ts'

test('without the service, each account reads what it has read before and nothing of another one', async () => {
  const base = openTestBase()
  let account = 'ana'
  let status: number | null = 200
  let isRefused = false
  const project = newProject('p', { phase: 'a later phase' })
  const data = { project, projects: [project], plans: [newPlan('q', { phase: 'later, too' })] }
  // One answer serves all three reads. While the status is 200, eva or a refused account gets 404;
  // null stands for no network.
  const ask: AskAccountsService = async () =>
    status === 200 && !isRefused && account !== 'eva'
      ? { ok: true, data, token: null }
      : { ok: false, status: status === 200 ? 404 : status, code: 'NOT_FOUND' }
  const resolveAccountId = () => account
  const service = createProjectService({ ask, resolveAccountId })
  const store = new ProjectStore(base)
  const mirror = new ProjectMirror({ ...base, service, store, resolveAccountId })
  const lists = new ProjectLists({ ...base, service, resolveAccountId })
  const read = async () => {
    const answers = [await mirror.readProject('p'), await mirror.readPlans('p'), await lists.read('org1')]
    return answers.map((answer) => answer.ok || answer.error)
  }

  // Ana asks, and eva is signed in before the answer arrives. It must count as read by ana, or eva
  // would find a copy once the service is offline.
  const asked = mirror.readProject('p')
  account = 'eva'
  const [first] = await Promise.all([asked, mirror.readProject('p')])
  expect(first).toMatchObject({ ok: true, project: { phase: 'a later phase' } })
  account = 'ana'
  expect(await read()).toEqual([true, true, true])
  account = 'eva'
  expect(await read()).toEqual(['not_found', 'not_found', 'not_found'])
  status = null
  expect(await read()).toEqual(['offline', 'offline', 'offline'])
  account = 'ana'
  // Eva's refusals concern only eva, so ana is still a reader of all three copies.
  expect(await read()).toEqual([true, true, true])
  status = 500
  expect(await read()).toEqual([true, true, true])

  // Whoever is let in again reads on, also beside others.
  status = 200
  account = 'bea'
  await read()
  // The refusal takes bea off the readers but leaves ana, so the copies stay. The next successful
  // read adds bea again.
  isRefused = true
  expect(await read()).toEqual(['not_found', 'not_found', 'not_found'])
  isRefused = false
  await read()
  status = null
  expect(await read()).toEqual([true, true, true])
  status = 500

  // A copy of an earlier version says nothing of who has read it.
  writeFileSync(join(base.dataDir, 'projects', 'p.json'), JSON.stringify({ project, lastSyncedAt: '' }))
  // A copy without readers belongs to nobody, so the service's failure is passed on although the
  // file is there.
  expect(await mirror.readProject('p')).toEqual({ ok: false, error: 'server_error' })
})
