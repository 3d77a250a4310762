import { channel, LOCAL } from '@loomdesk/ipc'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { createDispatch, LOCAL_DEVICE_ID, serve } from './index.ts'

const trialChannels = {
  'trial:read': channel({ permission: LOCAL }, z.strictObject({ name: z.string() })).answers<string>(),
  'trial:start': channel(
    { permission: 'project:launch' },
    z.strictObject({ sessionId: z.string().optional() }),
  ).answers<void>(),
}

function open({ read = () => '', allows = true }: { read?: () => string | Promise<string>; allows?: boolean } = {}) {
  const record: unknown[] = []
  const dispatch = createDispatch({
    channels: serve(trialChannels, {
      'trial:read': ({ name }) => (record.push(name), read()),
      'trial:start': () => void record.push('started'),
    }),
    permissions: {
      async requirePermission(...check) {
        record.push(check)
        if (!allows) throw new Error('refused')
      },
    },
  })
  const invoke = (name: string, input?: unknown) => dispatch(name, input, { deviceId: LOCAL_DEVICE_ID })
  return { invoke, record }
}

test.each([
  { fault: 'unknown channel', name: 'toString', input: undefined, message: '"toString"' },
  { fault: 'wrong shape', name: 'trial:read', input: { title: 'a' }, message: 'name' },
])('a request with the fault "$fault" reaches no handler', async ({ name, input, message }) => {
  const { invoke, record } = open()
  await expect(invoke(name, input)).rejects.toThrow(message)
  expect(record).toEqual([])
})

test('a handler runs only for a role with the permission that its channel names', async () => {
  const guest = open({ allows: false })
  await expect(guest.invoke('trial:start', { sessionId: 's1' })).rejects.toThrow('refused')
  expect(guest.record).toEqual([['project:launch', 's1']])
  const member = open()
  await member.invoke('trial:start', {})
  expect(member.record).toEqual([['project:launch', undefined], 'started'])
})

test.each([
  { failure: Object.assign(new Error('write'), { cause: { code: 'EDQUOT' } }), message: 'Disco lleno' },
  { failure: 'boom', message: /^boom$/ },
])('$message reaches the person as a sentence', async ({ failure, message }) => {
  const { invoke } = open({ read: () => Promise.reject<string>(failure) })
  await expect(invoke('trial:read', { name: 'a' })).rejects.toThrow(message)
})

test('an area that leaves a channel unanswered does not compile', () => {
  // @ts-expect-error: "trial:start" has no handler
  const channels = serve(trialChannels, { 'trial:read': () => '' })
  expect(Object.keys(channels)).toHaveLength(2)
})
