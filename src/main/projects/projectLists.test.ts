/*
 * Takes one ProjectLists through success, outage, refusal, a damaged copy and a folder that cannot
 * be written, switching the failure of a pretended service between reads. The steps build on each
 * other, since the copy on disk carries over.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ProjectFailure, ProjectSummary } from '@loomdesk/ipc/areas/project'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { ProjectLists } from './projectLists.ts'
import { newProject } from './projects.fixture.ts'

test('the projects of an organization are listed without a network, but not for those who have lost it', async () => {
  const { dataDir, log } = openTestBase()
  let failure: ProjectFailure | undefined
  const { document: _, ...summary } = newProject('p')
  const projects: ProjectSummary[] = [summary]
  const service = {
    list: async () => (failure ? { ok: false as const, error: failure } : { ok: true as const, projects }),
  }
  const lists = new ProjectLists({ dataDir, log, service, resolveAccountId: () => 'ana' })

  await lists.read('../org')
  failure = 'offline'
  expect(await lists.read('../org')).toEqual({ ok: true, projects })
  expect(await lists.read('another')).toEqual({ ok: false, error: 'offline' })
  failure = 'server_error'
  expect(await lists.read('../org')).toEqual({ ok: true, projects })
  // A refusal strikes ana off the readers. No other reader is left, so the file goes too, and the
  // next outage finds nothing.
  failure = 'not_allowed'
  expect(await lists.read('../org')).toEqual({ ok: false, error: 'not_allowed' })
  failure = 'offline'
  expect(await lists.read('../org')).toEqual({ ok: false, error: 'offline' })

  failure = undefined
  // Stores a fresh copy, so that only the damage can explain the failure below.
  await lists.read('../org')
  failure = 'offline'
  const folder = join(dataDir, 'project-lists')
  for (const name of readdirSync(folder)) writeFileSync(join(folder, name), '[{')
  expect(await lists.read('../org')).toEqual({ ok: false, error: 'offline' })

  // Nothing can be written there, as on a full disk.
  rmSync(folder, { recursive: true })
  // A file now stands where the folder should be. Writing the copy fails, yet the service's answer
  // is passed on.
  writeFileSync(folder, '')
  failure = undefined
  expect(await lists.read('../org')).toEqual({ ok: true, projects })
})
