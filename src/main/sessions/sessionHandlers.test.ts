/*
 * Sends requests through the session channels of an opened application and checks what callers get
 * back: results, refusals and startup errors. Most tests take a prepared world, start it and call
 * `invoke`; the last one opens the application directly, so that it can hold back the creation of
 * the engine.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { TarvoCore } from '@loomdesk/engine-core/host'
import { expect, test, vi } from 'vitest'
import { openApplication } from '../../../test/support/openApplication.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'

test('only who may launch makes a session, and then its folder is in the sidebar', async () => {
  const { dataDir, project, start } = await prepareWorld()
  const { permissions, invoke } = await start()
  const input = { projectPath: project, environmentId: 'local' }
  permissions.setRole('guest')
  await expect(invoke('session:create', input)).rejects.toThrow('project:launch')
  // The refused creation must leave no trace, not even the folder of the project.
  expect(await invoke('folder:list')).toStrictEqual({ folders: [] })

  permissions.setRole('owner')
  const session = await invoke('session:create', input)
  expect(await invoke('folder:list')).toMatchObject({ folders: [{ path: project }] })
  await expect(invoke('session:list')).resolves.toStrictEqual([session])

  // Whoever heard of a failure would make another one.
  writeFileSync(join(dataDir, 'folders.json'), '{"version":99}')
  // The folder list on disk has just been overwritten, yet the creation must still resolve, and
  // the session must count as the second one.
  await invoke('session:create', input)
  await expect(invoke('session:list')).resolves.toHaveLength(2)
})

test('nobody gives a session a title that would fill the list of all', async () => {
  const { project, start } = await prepareWorld()
  const { create, invoke } = await start()
  const title = 'x'.repeat(1_000_000)
  const { id: sessionId } = create(project)
  // The same title of a million characters is tried on both ways in, renaming and creating, since
  // either could let it through.
  await expect(invoke('session:rename', { sessionId, title })).rejects.toThrow('title')
  const input = { projectPath: project, environmentId: 'local', title }
  await expect(invoke('session:create', input)).rejects.toThrow('title')
})

test('a program that repeats a creation gets no second session, and none in the place of another', async () => {
  const { project, start } = await prepareWorld()
  const { invoke } = await start()
  const input = { projectPath: project, environmentId: 'local', sessionId: 'mine', role: 'plan' } as const
  expect(await invoke('session:create', input)).toMatchObject({ id: 'mine', role: 'plan' })
  // Each key is a requested id and each value a part of the expected error. `MINE` differs from
  // the existing `mine` only in case and still counts as taken.
  const refusals = {
    mine: 'already',
    MINE: 'already',
    mine__agent: 'another session',
    '../mine': 'not a safe',
    'my..own': 'cannot hold ".."',
  }
  for (const [sessionId, reason] of Object.entries(refusals)) {
    await expect(invoke('session:create', { ...input, sessionId })).rejects.toThrow(reason)
  }
  // None of the five refusals may have added a session beside the first.
  expect(await invoke('session:list')).toHaveLength(1)
})

test('requests wait for the engine, and hear why there is none', async () => {
  const engine = Promise.withResolvers<TarvoCore>()
  vi.spyOn(TarvoCore, 'create').mockReturnValueOnce(engine.promise)
  const { world, invoke, close } = await openApplication(openTestBase())
  // The request is sent while the engine is still pending and is awaited only after the rejection,
  // which shows that it waits instead of failing early.
  const listed = invoke('session:list')
  engine.reject(new Error('engine unavailable'))
  await expect(listed).rejects.toThrow('LoomDesk could not initialize sessions: engine unavailable')
  // A request made after the failure gets the same reason, so the error is not used up by the
  // first caller.
  await expect(invoke('session:defaultModel')).rejects.toThrow('engine unavailable')
  expect(() => world.sessions.startup.init()).toThrow('engine unavailable')
  await close()
})
