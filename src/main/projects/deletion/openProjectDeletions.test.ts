/*
 * Follows one project through a deletion that first fails offline and then succeeds, beside a
 * second project that must stay untouched. In between, the deletion is pending: no session can be
 * added to the project, and its existing one cannot run. Afterwards its session and plan files are
 * gone and the project still refuses new sessions.
 */
import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../../test/support/agentWorld.ts'
import { MODEL } from '../../../../test/support/sessionServices.ts'
import type { AskAccountsService } from '../../account/index.ts'
import { openTeam } from '../team.fixture.ts'

test('Until the deletion of a project is finished, no session joins it and no agent of it works', async () => {
  const { askAs } = openTeam()
  let isOnline = true
  // While offline, reads still get their answer and other requests fail. So the deletion gets
  // through its preparation and stops at the remote call, which leaves it in the phase "intent".
  const askTeam: AskAccountsService = async (method, ...request) =>
    isOnline || method === 'GET' ? askAs('ana')(method, ...request) : { ok: false, status: null, code: null }
  const account = { id: 'ana', ask: askTeam }
  const { invoke, server, sessions, ask, project, dataDir } = await openAgentWorld({}, { account })
  // Both projects use the same folder, so what closes one of them has to go by its id and not by
  // its path.
  const [a, b] = await Promise.all(
    ['Shop', 'Market'].map(async (title) => {
      const created = await invoke('project:create', { organizationId: 'team', title, idea: '', repoPath: project })
      return created.ok ? created.project.id : ''
    }),
  )
  const planId = 'plan-of-the-basket'
  // Finds files anywhere under the data folder whose path contains the plan's id.
  const listPlanFiles = () => readdirSync(dataDir, { recursive: true }).filter((path) => String(path).includes(planId))
  await invoke('session:projectCreate', { projectId: a!, sessionId: planId, title: 'Basket' })
  const ops = [{ id: 't', title: 'Add a button', op: 'add', status: 'pending', type: 'task' } as const]
  await invoke('session:planUserEdit', { projectId: a!, sessionId: planId, ops })
  // Makes sure that there is something to remove. Otherwise the empty list at the end would prove
  // nothing.
  expect(listPlanFiles()).not.toEqual([])

  server.play({ hello: ['Hello.'] })
  const create = (projectId: string) => {
    const session = { projectPath: project, projectId, kind: 'session', environmentId: 'local', ...MODEL } as const
    return sessions.creation.createSession(session).id
  }
  const sessionId = create(a!)
  const other = create(b!)
  await ask(sessionId, 'hello')
  isOnline = false
  expect(await invoke('project:delete', { projectId: a! })).toMatchObject({ ok: false, error: 'offline' })
  expect(() => create(a!)).toThrow('deletion is pending (intent)')
  await expect(invoke('session:send', { sessionId, text: 'hello' })).rejects.toThrow(
    'cannot run until cleanup finishes',
  )
  await ask(other, 'hello')

  isOnline = true
  expect(await invoke('project:delete', { projectId: a! })).toMatchObject({ ok: true, detachedSessions: 1 })
  expect((await invoke('session:list')).map(({ id }) => id)).toEqual([other])
  // The refusal outlasts the deletion, now with another reason: the project is deleted and no
  // longer pending.
  expect(() => create(a!)).toThrow('was deleted')
  expect(listPlanFiles()).toEqual([])
})
