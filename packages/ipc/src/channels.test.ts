import { expect, test } from 'vitest'
import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from './channel.ts'
import { Channels, isChannelName, parseChannelInput, type ChannelArguments, type ChannelHandlers } from './index.ts'

const stored = new Map<string, unknown>()

const handlers: Pick<ChannelHandlers<string>, 'config:get' | 'config:set' | 'system:openExternal'> = {
  'config:get': ({ key }) => stored.get(key),
  'config:set': ({ key, value }, device) => void stored.set(key, `${String(value)} from ${device}`),
  // @ts-expect-error: a handler answers what the channel promises
  'system:openExternal': () => 'opened',
}

async function invoke<C extends keyof typeof handlers>(name: C, ...[input]: ChannelArguments<C>) {
  return handlers[name](parseChannelInput(name, input), 'the window')
}

test('a caller and a handler meet over one description of the channel', async () => {
  await invoke('config:set', { key: 'language', value: 'es' })
  expect(await invoke('config:get', { key: 'language' })).toBe('es from the window')
  // @ts-expect-error: a caller cannot forget a field, and no handler sees such a request
  await expect(invoke('config:get', {})).rejects.toThrow('key')
})

test.each(['file:///etc/passwd', 'ms-settings:display', '-a'])('%s is not opened outside the application', (url) => {
  expect(() => parseChannelInput('system:openExternal', { url })).toThrow('Invalid URL')
})

test('channels are found by name and by key, and nothing else is', () => {
  expect(Channels.systemOpenExternal).toBe('system:openExternal')
  expect(['config:get', 'toString', '__proto__'].map(isChannelName)).toEqual([true, false, false])
})

test('an incomplete description does not compile', () => {
  const areas = [
    // @ts-expect-error: a channel belongs to its area
    { 'config:get': channel(LOCAL, z.undefined()).answers<void>() } satisfies ChannelArea<'folder'>,
    // @ts-expect-error: the answer is missing
    { 'folder:list': channel(LOCAL, z.undefined()) } satisfies ChannelArea<'folder'>,
  ]
  expect(areas).toHaveLength(2)
})
