import { expect, test } from 'vitest'
import { buildHandlers, dispatch, LOCAL_DEVICE_ID } from './index.ts'

const settings = new Map<string, unknown>()
const handlers = buildHandlers({
  getConfig: (key) => settings.get(key),
  setConfig: async (key, value) => void settings.set(key, value),
  capabilities: {
    selectFolderDialog: false,
    revealPath: false,
    notify: false,
    hostKind: 'desktop',
    embeddedBrowser: false,
    resumableAttachmentUpload: false,
  },
  openExternal: async () => {},
})

const invoke = (channel: string, input?: unknown) => dispatch(handlers, channel, input, { deviceId: LOCAL_DEVICE_ID })

test('a setting that the interface stores is there when it asks', async () => {
  await invoke('config:set', { key: 'language', value: 'es' })
  expect(await invoke('config:get', { key: 'language' })).toBe('es')
})

test.each([
  { fault: 'unknown channel', channel: 'toString', input: undefined, message: '"toString"' },
  { fault: 'wrong shape', channel: 'config:get', input: { name: 'language' }, message: 'key' },
  {
    fault: "an organisation's policy",
    channel: 'config:set',
    input: { key: 'settingsSync', value: {} },
    message: 'settingsSync',
  },
])('$fault is refused and changes nothing', async ({ channel, input, message }) => {
  const before = new Map(settings)
  await expect(invoke(channel, input)).rejects.toThrow(message)
  expect(settings).toEqual(before)
})

test.each([
  { failure: Object.assign(new Error('write'), { cause: { code: 'EDQUOT' } }), message: 'Disco lleno' },
  { failure: 'boom', message: /^boom$/ },
])('$message reaches the person as a sentence', async ({ failure, message }) => {
  const failing = { ...handlers, 'system:capabilities': () => Promise.reject(failure) }
  const refusal = dispatch(failing, 'system:capabilities', undefined, { deviceId: LOCAL_DEVICE_ID })
  await expect(refusal).rejects.toThrow(message)
})
