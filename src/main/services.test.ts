import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { CHANNEL_PERMISSIONS, LOCAL } from '@loomdesk/ipc'
import { expect, onTestFinished, test, vi } from 'vitest'
import { dispatch, LOCAL_DEVICE_ID } from './ipc/index.ts'

/** Opens all services on a data directory of their own. The settings in it are read when the modules load. */
async function open(config: object) {
  const dataDir = mkdtempSync(join(tmpdir(), 'services-'))
  mkdirSync(dataDir, { recursive: true })
  writeFileSync(join(dataDir, 'config.json'), JSON.stringify(config))
  vi.stubEnv('LOOMDESK_DATA_DIR', dataDir)
  const { openServices } = await import('./services.ts')
  const services = await openServices({
    shell: {
      encryption: { isAvailable: () => false, encrypt: () => Buffer.alloc(0), decrypt: () => '' },
      openExternal: async () => {},
      version: '0',
    },
    systemLocale: 'es-MX',
  })
  onTestFinished(async () => {
    for (const { dispose } of services.disposers) await dispose()
    vi.unstubAllEnvs()
    rmSync(dataDir, { recursive: true })
  })
  return {
    invoke: (channel: string, input?: unknown) =>
      dispatch(services.handlers, channel, input, { deviceId: LOCAL_DEVICE_ID }),
    startBehindWindow: () => services.startBehindWindow(),
  }
}

test('without an engine, requests about sessions say why, instead of waiting', async () => {
  const { TarvoCore } = await import('@loomdesk/engine-core')
  vi.spyOn(TarvoCore, 'create').mockRejectedValueOnce(new Error('boom'))
  const { invoke } = await open({})
  await expect(invoke('session:list')).rejects.toThrow('LoomDesk could not initialize sessions: boom')
  expect(await invoke('folder:list')).toBeDefined()
})

test('nothing waits for a provider that never answers, and only one is asked at a time', async () => {
  let asked = 0
  const silent = createServer(() => asked++).listen(0, '127.0.0.1')
  onTestFinished(() => {
    silent.closeAllConnections()
    silent.close()
  })
  await once(silent, 'listening')
  const baseUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
  const provider = { type: 'openai-compatible', name: 'Silent', baseUrl, models: ['m'] }
  const providers = [
    { ...provider, id: 'a' },
    { ...provider, id: 'b' },
  ]
  const { invoke, startBehindWindow } = await open({ providers })
  startBehindWindow()
  await vi.waitUntil(() => asked > 0)
  expect(await invoke('session:list')).toEqual([])
  expect(await invoke('provider:modelOptions')).toHaveLength(2)
  expect(asked).toBe(1)
})

test('somebody without a role is refused whatever needs a permission', async () => {
  // Until that service answers, nobody has a role.
  const { invoke } = await open({ 'auth.baseUrl': 'http://127.0.0.1:1' })
  const requests: Record<string, object> = {
    'session:create': { projectPath: '/work', environmentId: 'local' },
    'session:delete': { sessionId: 's1' },
  }
  const guarded = [...CHANNEL_PERMISSIONS].filter(([, permission]) => permission !== LOCAL).map(([channel]) => channel)
  expect(guarded.toSorted()).toEqual(Object.keys(requests))
  for (const channel of guarded) {
    await expect(invoke(channel, requests[channel])).rejects.toThrow('No tienes permiso para')
  }
  expect(await invoke('config:get', { key: 'language' })).toBe('es')
})
