import type { SystemCapabilities } from '@loomdesk/ipc'
import { expect, test } from 'vitest'
import { dispatch, type HandlerTable, LOCAL_DEVICE_ID } from './index.ts'

const invoke = (handlers: HandlerTable, channel: string, input?: unknown) =>
  dispatch(handlers, channel, input, { deviceId: LOCAL_DEVICE_ID })

test.each([
  { fault: 'unknown channel', channel: 'toString', input: undefined, message: '"toString"' },
  {
    fault: 'channel without a handler',
    channel: 'system:capabilities',
    input: undefined,
    message: 'system:capabilities',
  },
  { fault: 'wrong shape', channel: 'config:get', input: { name: 'language' }, message: 'key' },
])('a request with the fault "$fault" reaches no handler', async ({ channel, input, message }) => {
  const asked: string[] = []
  const handlers = { 'config:get': ({ key }: { key: string }) => void asked.push(key) }
  await expect(invoke(handlers, channel, input)).rejects.toThrow(message)
  expect(asked).toEqual([])
})

test.each([
  { failure: Object.assign(new Error('write'), { cause: { code: 'EDQUOT' } }), message: 'Disco lleno' },
  { failure: 'boom', message: /^boom$/ },
])('$message reaches the person as a sentence', async ({ failure, message }) => {
  const failing: HandlerTable = { 'system:capabilities': () => Promise.reject<SystemCapabilities>(failure) }
  await expect(invoke(failing, 'system:capabilities')).rejects.toThrow(message)
})
