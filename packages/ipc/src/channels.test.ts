/*
 * Tests two ways in which a channel turns things away: parsing refuses unwanted input at run time,
 * and the type checker refuses faulty descriptions.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { systemChannels } from './areas/system.ts'
import { channel, LOCAL, parseChannelInput, type ChannelArea } from './index.ts'

test.each(['file:///etc/passwd', 'ms-settings:display', '-a'])('%s is not opened outside the application', (url) => {
  const parse = () => parseChannelInput('system:openExternal', systemChannels['system:openExternal'], { url })
  expect(parse).toThrow('"system:openExternal" cannot take this: Invalid URL')
})

test('an incomplete description does not compile', () => {
  const areas = [
    // @ts-expect-error: a channel belongs to its area
    { 'config:get': channel({ permission: LOCAL }, z.undefined()).answers<void>() } satisfies ChannelArea<'folder'>,
    // @ts-expect-error: the answer is missing
    { 'folder:list': channel({ permission: LOCAL }, z.undefined()) } satisfies ChannelArea<'folder'>,
    // @ts-expect-error: nobody decided who may use it
    { 'folder:list': channel({}, z.undefined()).answers<void>() } satisfies ChannelArea<'folder'>,
  ]
  expect(areas).toHaveLength(3)
})
