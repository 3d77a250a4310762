/*
 * Checks both cuts with a short marker, `[count]`, so that the expected lengths can be worked out
 * by hand.
 */
import { expect, test } from 'vitest'
import { truncateMiddleByChars, truncateMiddleToBytes, utf8ByteLength } from './index.ts'

const marker = (count: number) => `[${count}]`

test('the middle of a long text gives way to the number of characters that it had', () => {
  const text = 'a'.repeat(50) + 'b'.repeat(50)
  expect(truncateMiddleByChars(text, 100, marker)).toBe(text)
  // The first marker is `[76]`, four characters, which leaves (24 - 4) / 2 = 10 at either end; 80
  // are then gone.
  expect(truncateMiddleByChars(text, 24, marker)).toBe(`${'a'.repeat(10)}[80]${'b'.repeat(10)}`)
  expect(truncateMiddleByChars(text, 0, marker)).toBe('[100]')
})

test('a cut never exceeds its limit and never leaves half a character', () => {
  const text = 'x😀é'.repeat(40)
  // Five is the length of a marker with a three-digit count, which stands alone at the smallest
  // limit.
  for (let limit = 5; limit < text.length; limit++) {
    const byChars = truncateMiddleByChars(text, limit, marker)
    expect(byChars.length).toBeLessThanOrEqual(limit)
    expect(byChars.isWellFormed()).toBe(true)

    const toBytes = truncateMiddleToBytes(text, limit, marker)
    expect(utf8ByteLength(toBytes)).toBeLessThanOrEqual(limit)
    expect(utf8ByteLength(toBytes)).toBeGreaterThan(limit - 20)
  }
})
