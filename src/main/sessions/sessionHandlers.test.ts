import { expect, test } from 'vitest'
import { FolderStore } from '../folders/index.ts'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { PermissionGate } from '../permissions/index.ts'
import { buildSessionHandlers } from './index.ts'
import { assembleSessions } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import type { SessionManager } from './sessionManager.ts'

function openChannels(sessions: SessionManager, dataDir: string) {
  const permissions = new PermissionGate({ accessLog: { async record() {} }, resolveActorId: () => undefined })
  const folders = new FolderStore({ dataDir })
  const invoke = connectWindow(buildSessionHandlers({ sessions, folders, broadcast() {} }), permissions)
  return { permissions, folders, invoke }
}

test('only who may launch makes a session, and then its folder is in the sidebar', async () => {
  const { dataDir, project, start } = await prepareWorld()
  const { sessions } = await start()
  const { permissions, folders, invoke } = openChannels(sessions, dataDir)
  const input = { projectPath: project, environmentId: 'local' }
  await expect(invoke('session:create', input)).rejects.toThrow('project:launch')
  expect(folders.list()).toStrictEqual([])

  permissions.setRole('owner')
  const session = await invoke('session:create', input)
  expect(folders.list()).toMatchObject([{ path: project }])
  await expect(invoke('session:list')).resolves.toStrictEqual([session])
})

test('requests wait for the engine, and hear why there is none', async () => {
  const { dataDir } = await prepareWorld()
  const { sessions } = assembleSessions({ dataDir, modelUrl: '' })
  const { invoke } = openChannels(sessions, dataDir)
  const listed = invoke('session:list')
  sessions.failInitialization(new Error('engine unavailable'))
  await expect(listed).rejects.toThrow('LoomDesk could not initialize sessions: engine unavailable')
  await expect(invoke('session:defaultModel')).rejects.toThrow('engine unavailable')
  expect(() => sessions.init()).toThrow('engine unavailable')
  await sessions.dispose()
})
