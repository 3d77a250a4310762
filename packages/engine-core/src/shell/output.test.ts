import { expect, test } from 'vitest'
import { createRollingCollector } from './rollingCollector.ts'
import { truncateWithOverflowFile } from './truncateOutput.ts'

test('an output keeps its beginning and its end, with whole characters', () => {
  const collector = createRollingCollector(5)
  const bytes = Buffer.from('aé€😀z')
  for (const byte of bytes) collector.append(Buffer.of(byte))
  expect(collector.snapshot()).toEqual({
    text: 'aé€\uDE00z',
    totalChars: 6,
    dropped: true,
    full: 'aé€😀z',
    fullCapped: false,
  })
})

test('memory stays bounded however small the pieces are', () => {
  const collector = createRollingCollector(4, 5_000)
  for (let index = 0; index < 10_000; index += 1) collector.append(String(index % 10))
  const { text, full, fullCapped } = collector.snapshot()
  expect({ text, fullCapped }).toEqual({ text: '0189', fullCapped: true })
  expect(full).toBe('0123456789'.repeat(500))
})

test.each([
  ['1234', {}, '1234'],
  ['12345', {}, '12\n[…5]\n45'],
  ['1234', { totalChars: 9 }, '12\n[…9]\n34'],
  ['123', { maxChars: 1 }, '1\n[…3]\n3'],
  ['1😀😀5', {}, '1\uFFFD\n[…6]\n\uFFFD5'],
])('of "%s" with %j a model sees %j', async (text, options, shown) => {
  const { content, truncated } = await truncateWithOverflowFile(text, { maxChars: 4, ...options })
  expect(content.replace(/\[\.\.\. output truncated: (\d+) chars total, and no session.*\]/, '[…$1]')).toBe(shown)
  expect(truncated).toBe(content !== text)
})
