import { channel, LOCAL, ofSession } from '@loomdesk/ipc'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { createDispatch, LOCAL_DEVICE_ID, serve } from './index.ts'

const SessionInput = z.strictObject({ sessionId: z.string() })

/**
 * The channels differ in their rules. "trial:new" names no remote rule at all, while
 * "trial:forget" says 'local-only'; both are closed to a phone, but each with its own message.
 */
const trialChannels = {
  'trial:read': channel(
    { permission: LOCAL, remote: 'files:read' },
    z.strictObject({ name: z.string() }),
  ).answers<string>(),
  'trial:start': channel({ permission: 'project:launch', remote: ofSession('write') }, SessionInput).answers<void>(),
  'trial:forget': channel({ permission: LOCAL, remote: 'local-only' }, z.undefined()).answers<void>(),
  'trial:new': channel({ permission: LOCAL }, z.undefined()).answers<void>(),
}

function open({ read = () => '', allows = true }: { read?: () => string | Promise<string>; allows?: boolean } = {}) {
  const record: unknown[] = []
  const dispatch = createDispatch({
    channels: serve(trialChannels, {
      'trial:read': ({ name }) => (record.push(name), read()),
      'trial:start': () => void record.push('started'),
      'trial:forget': () => void record.push('forgotten'),
      'trial:new': () => void record.push('new'),
    }),
    permissions: {
      // The check is recorded before it may throw, so a refused one leaves its trace too, as
      // ['project:launch', 's1'].
      async requirePermission(...check) {
        record.push(check)
        if (!allows) throw new Error('refused')
      },
    },
    log: { warn() {} },
  })
  return {
    record,
    invoke: (name: string, input?: unknown) => dispatch(name, input, { deviceId: LOCAL_DEVICE_ID }),
    invokeFromPhone: (name: string, input?: unknown, scopes?: string[]) =>
      dispatch(name, input, { deviceId: 'phone', scopes }),
  }
}

// Every plain object inherits "toString", so a lookup that did not ask for own keys would find a
// function here.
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
  await member.invoke('trial:start', { sessionId: 's1' })
  expect(member.record.at(-1)).toBe('started')
})

test.each([
  { name: 'trial:read', scopes: undefined, message: 'Remote authorization scopes are required' },
  { name: 'trial:read', scopes: [], message: 'Remote device is not authorized for files:read' },
  {
    name: 'trial:start',
    scopes: ['session:s2:write'],
    message: 'Remote device is not authorized for session:s1:write',
  },
  { name: 'trial:start', input: {}, scopes: ['*'], message: 'Remote channel is not authorized: trial:start' },
  { name: 'trial:new', scopes: ['*'], message: 'Remote channel is not authorized: trial:new' },
  { name: 'trial:forget', scopes: ['*'], message: 'Remote channel is local-only: trial:forget' },
])('a phone with the scopes $scopes cannot use "$name"', async ({ name, input, scopes, message }) => {
  const { invokeFromPhone, record } = open()
  // The scopes are checked before the input is parsed: "trial:read" gets an input of the wrong
  // shape here and still fails for its scopes. With {} nobody can tell the session, so not even
  // "*" helps. An Error is compared by its whole message, a string would match a part.
  await expect(invokeFromPhone(name, input ?? { sessionId: 's1' }, scopes)).rejects.toThrow(new Error(message))
  expect(record).toEqual([])
})

test('a phone with the scope for a session can work in it, as far as the role goes', async () => {
  const { invokeFromPhone, record } = open()
  // The wildcard covers s1, but a scope does not replace the role: the permission is still asked
  // for, and first.
  await invokeFromPhone('trial:start', { sessionId: 's1' }, ['session:*:write'])
  expect(record).toEqual([['project:launch', 's1'], 'started'])
})

// EDQUOT is found in the cause, although the outer error says only "write". EMFILE has no text of
// its own and stays as it is, which the anchored pattern proves.
test.each([
  { failure: Object.assign(new Error('write'), { cause: { code: 'EDQUOT' } }), message: 'Disco lleno' },
  { failure: systemError('ENOENT', 'open', '/a'), message: '⟦i18n:common.system.missing {"path":"/a"}⟧' },
  { failure: systemError('ENOENT', 'spawn git', 'git'), message: '⟦i18n:common.system.noProgram {"path":"git"}⟧' },
  { failure: systemError('EMFILE', 'open', '/a'), message: /^EMFILE$/ },
  { failure: 'boom', message: /^boom$/ },
])('$message reaches the person as a sentence', async ({ failure, message }) => {
  const { invoke } = open({ read: () => Promise.reject<string>(failure) })
  await expect(invoke('trial:read', { name: 'a' })).rejects.toThrow(message)
})

function systemError(code: string, syscall: string, path: string): Error {
  return Object.assign(new Error(code), { code, syscall, path })
}

test('an area that leaves a channel unanswered does not compile', () => {
  // @ts-expect-error: the other channels have no handler
  const channels = serve(trialChannels, { 'trial:read': () => '' })
  // At run time serve goes through the channels, not the handlers, so the entry exists without a
  // function. The refusal itself is the type checker's.
  expect(channels['trial:new'].handle).toBeUndefined()
})
