/*
 * Sends requests through `dispatch` as the local device and compares the answers with a map that
 * stands for the stored settings. The map and the list of warnings are shared by all tests and
 * never emptied, so what one test leaves behind is there for the next.
 */
import { expect, test } from 'vitest'
import { dispatch, LOCAL_DEVICE_ID } from '../ipc/index.ts'
import { buildSystemHandlers } from './index.ts'

const settings = new Map<string, unknown>()
const warnings: object[] = []
const handlers = buildSystemHandlers({
  getConfig: (key) => settings.get(key),
  setConfig: async (key, value) => void settings.set(key, value),
  version: '1.0.0',
  openExternal: async () => {},
  logger: { warn: (context: object) => void warnings.push(context) },
})

const invoke = (channel: string, input?: unknown) => dispatch(handlers, channel, input, { deviceId: LOCAL_DEVICE_ID })

test('a setting that the interface stores is there when it asks', async () => {
  await invoke('config:set', { key: 'language', value: 'es' })
  expect(await invoke('config:get', { key: 'language' })).toBe('es')
})

test.each(['settingsSync', 'providers', 'team.activeRole'])(
  '"%s" changes only through its own service',
  async (key) => {
    // The error has to name the key, and the map must stay without it: a refusal that came after
    // the write would not do.
    await expect(invoke('config:set', { key, value: {} })).rejects.toThrow(key)
    expect(settings.has(key)).toBe(false)
  },
)

test('rules that contradict each other are stored, and the log says so', async () => {
  // Put straight into the map, so that only the request below can cause a warning.
  settings.set('permissions.bashDeny', ['rm -rf'])
  await invoke('config:set', { key: 'permissions.bashAllow', value: ['rm'] })
  expect(settings.get('permissions.bashAllow')).toEqual(['rm'])
  // An array has to match in length too, so a second warning from this or an earlier test would
  // fail here.
  expect(warnings).toMatchObject([{ key: 'permissions.bashAllow' }])
})

test.each([
  [undefined, { enabled: false, isolated: [] }],
  [
    { enabled: true, isolated: ['plugins', 'plugins'] },
    { enabled: true, isolated: ['plugins'] },
  ],
])('a safe mode stored as %j reads as %j', async (stored, state) => {
  settings.set('support.safeMode', stored)
  expect(await invoke('system:safeModeGet')).toEqual(state)
})

// Not every row is an array, so vitest hands each one over whole, and the empty array is itself a
// stored value. The third row is damaged because it is off and yet isolates something.
test.each([
  [],
  { enabled: 'yes', isolated: [] },
  { enabled: false, isolated: ['plugins'] },
  { enabled: true, isolated: ['x'] },
])('a damaged safe mode %j never reads as "off"', async (stored) => {
  settings.set('support.safeMode', stored)
  await expect(invoke('system:safeModeGet')).rejects.toThrow(/safe.?mode/i)
})
