/*
 * Drives one writer through three rounds on fake timers, logging the beginning and end of each
 * write, while the messages keep growing from round to round.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TranscriptWriter } from './transcriptWriter.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('writes follow one another, each with the newest messages, and none is made for nothing', async () => {
  const messages: ProviderMessage[] = []
  const say = (id: string) => messages.push({ id, role: 'user', content: '' })
  const stored: string[] = []
  const writer = new TranscriptWriter({
    read: () => [...messages],
    store: async (list) => {
      const text = list.map(({ id = '' }) => id).join('')
      if (text === 'abcd') throw new Error('disk full')
      stored.push(`begin ${text}`)
      await Promise.resolve()
      stored.push(`end ${text}`)
    },
    onDeferredFailure: (error) => stored.push(String(error)),
  })

  say('a')
  const first = writer.save()
  // Lets the first write read `a` before `b` exists; otherwise all three saves would share one
  // write of `abc`.
  await Promise.resolve()
  say('b')
  const second = writer.save()
  say('c')
  await Promise.all([first, second, writer.save()])
  // Nothing is new since `abc`, so the store is not called.
  writer.deferSaving()
  await vi.runAllTimersAsync()
  expect(stored.splice(0)).toStrictEqual(['begin a', 'end a', 'begin abc', 'end abc'])

  say('d')
  writer.deferSaving()
  await vi.runAllTimersAsync()
  // `flush` finds this timer pending and saves at once, with `d` again since its write failed.
  writer.deferSaving()
  say('e')
  await writer.flush()
  await vi.runAllTimersAsync()
  expect(stored.splice(0)).toStrictEqual(['Error: disk full', 'begin abcde', 'end abcde'])

  say('f')
  // Closing drops this pending write too.
  writer.deferSaving()
  writer.close()
  await writer.save()
  await vi.runAllTimersAsync()
  expect(stored).toStrictEqual([])
})
