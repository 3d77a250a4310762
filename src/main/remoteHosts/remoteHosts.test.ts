/*
 * Takes one machine through saving, finding, testing and deleting over the same channels that a
 * window uses. The steps share one config and one machine, so their order matters: the disconnect
 * has to come after the test that expects "ready".
 */
import { expect, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { hasRemotePrograms, openRemoteMachine, REMOTE } from '../../../test/support/remoteMachine.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openRemoteHosts } from './index.ts'

test.skipIf(!hasRemotePrograms)(
  'a saved machine is found by its name, and tells whether jobs can run there',
  async () => {
    const machine = await openRemoteMachine()
    const { channels, resolveRemoteHost } = openRemoteHosts(openTestBase())
    const invoke = connectWindow(channels)
    const saved = { id: '1', name: 'Build server', host: REMOTE, remoteCwd: '/srv' }
    // The second save has the same id, so an answer with one entry shows that it replaces this one
    // instead of adding to it.
    await invoke('remoteHost:save', { ...saved, remoteCwd: undefined })
    expect(await invoke('remoteHost:save', saved)).toEqual([saved])
    expect(resolveRemoteHost('Build server')).toEqual({ host: REMOTE, remoteCwd: '/srv' })
    // The address is no saved name, so the saved "/srv" plays no part.
    expect(resolveRemoteHost(REMOTE, '/tmp')).toEqual({ host: REMOTE, remoteCwd: '/tmp' })
    expect(await invoke('remoteHost:test', { host: REMOTE })).toMatchObject({ ok: true, result: 'ready' })
    machine.disconnect()
    expect(await invoke('remoteHost:test', { host: REMOTE })).toMatchObject({
      ok: false,
      message: expect.stringContaining('Connection refused'),
    })
    expect(await invoke('remoteHost:delete', { id: '1' })).toEqual([])
  },
)
