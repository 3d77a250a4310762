import { expect, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import type { TestBase } from '../../../test/support/serviceBase.ts'
import { FolderStore } from '../folders/index.ts'
import { PermissionGate } from '../permissions/index.ts'
import { assembleSessions } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import { buildSessionHandlers } from './sessionHandlers.ts'

function openChannels({ sessions }: Pick<ReturnType<typeof assembleSessions>, 'sessions'>, base: TestBase) {
  const permissions = new PermissionGate({ accessLog: { async record() {} }, resolveActorId: () => undefined })
  const folders = new FolderStore(base)
  const invoke = connectWindow(buildSessionHandlers({ sessions, folders, broadcast() {} }), permissions)
  return { permissions, folders, invoke }
}

test('only who may launch makes a session, and then its folder is in the sidebar', async () => {
  const { base, project, start } = await prepareWorld()
  const { permissions, folders, invoke } = openChannels(await start(), base)
  const input = { projectPath: project, environmentId: 'local' }
  await expect(invoke('session:create', input)).rejects.toThrow('project:launch')
  expect(folders.list()).toStrictEqual([])

  permissions.setRole('owner')
  const session = await invoke('session:create', input)
  expect(folders.list()).toMatchObject([{ path: project }])
  await expect(invoke('session:list')).resolves.toStrictEqual([session])
})

test('nobody gives a session a title that would fill the list of all', async () => {
  const { base, project, start } = await prepareWorld()
  const run = await start()
  const { permissions, invoke } = openChannels(run, base)
  permissions.setRole('owner')
  const title = 'x'.repeat(1_000_000)
  const { id: sessionId } = run.create(project)
  await expect(invoke('session:rename', { sessionId, title })).rejects.toThrow('title')
  const input = { projectPath: project, environmentId: 'local', title }
  await expect(invoke('session:create', input)).rejects.toThrow('title')
})

test('a program that repeats a creation gets no second session, and none in the place of another', async () => {
  const { base, project, start } = await prepareWorld()
  const { permissions, invoke } = openChannels(await start(), base)
  permissions.setRole('owner')
  const input = { projectPath: project, environmentId: 'local', sessionId: 'mine', role: 'plan' } as const
  expect(await invoke('session:create', input)).toMatchObject({ id: 'mine', role: 'plan' })
  const refusals = { mine: 'already', MINE: 'already', mine__agent: 'another session', '../mine': 'not a safe' }
  for (const [sessionId, reason] of Object.entries(refusals)) {
    await expect(invoke('session:create', { ...input, sessionId })).rejects.toThrow(reason)
  }
  expect(await invoke('session:list')).toHaveLength(1)
})

test('requests wait for the engine, and hear why there is none', async () => {
  const { base, dataDir } = await prepareWorld()
  const run = assembleSessions({ dataDir, modelUrl: '' })
  const { sessions } = run
  const { invoke } = openChannels(run, base)
  const listed = invoke('session:list')
  sessions.startup.failInitialization(new Error('engine unavailable'))
  await expect(listed).rejects.toThrow('LoomDesk could not initialize sessions: engine unavailable')
  await expect(invoke('session:defaultModel')).rejects.toThrow('engine unavailable')
  expect(() => sessions.startup.init()).toThrow('engine unavailable')
  await sessions.startup.dispose()
})
