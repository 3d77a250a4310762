import { expect, test } from 'vitest'
import { openSessionWorld } from '../../../../test/support/sessionWorld.ts'
import { MODEL } from '../../../../test/support/sessionServices.ts'
import type { SessionManager } from '../../sessions/index.ts'
import { ProjectStore } from '../projectStore.ts'
import { openProjectDeletions } from './openProjectDeletions.ts'

test('Until the deletion of a project is finished, no session joins it and no agent of it works', async () => {
  let sessions: SessionManager | undefined
  let isOnline = false
  const { invoke, server, ask, project } = await openSessionWorld((needs) => {
    sessions = needs.sessions
    return openProjectDeletions({
      ...needs,
      projects: {
        service: {
          plans: async () => ({ ok: true, plans: [] }),
          delete: async () => (isOnline ? { ok: true } : { ok: false, error: 'offline' }),
        },
        store: new ProjectStore(needs),
      },
      listRemovals: () => [],
      resolveAccountId: () => 'ada',
    })
  })
  server.play({ hello: ['Hello.'] })
  const create = (projectId: string) => {
    const session = { projectPath: project, projectId, kind: 'session', environmentId: 'local', ...MODEL } as const
    return sessions!.creation.createSession(session).id
  }
  const sessionId = create('a')
  const other = create('b')
  await ask(sessionId, 'hello')
  expect(await invoke('project:delete', { projectId: 'a' })).toMatchObject({ ok: false, error: 'offline' })
  expect(() => create('a')).toThrow('deletion is pending (intent)')
  await expect(invoke('session:send', { sessionId, text: 'hello' })).rejects.toThrow(
    'cannot run until cleanup finishes',
  )
  await ask(other, 'hello')

  isOnline = true
  expect(await invoke('project:delete', { projectId: 'a' })).toMatchObject({ ok: true, detachedSessions: 1 })
  expect((await invoke('session:list')).map(({ id }) => id)).toEqual([other])
  expect(() => create('a')).toThrow('was deleted')
})
