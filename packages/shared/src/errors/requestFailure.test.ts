/*
 * Checks how a server's wish to wait is read as milliseconds, and when the code of a failed
 * connection joins the sentence.
 */
import { expect, test } from 'vitest'
import { formatRequestError, parseRetryAfter } from './index.ts'

test.each([
  ['2', 2_000],
  [' 1.5 ', 1_500],
  [1.2, 2],
  ['9'.repeat(30), 2 ** 31 - 1],
  ['Thu, 01 Jan 1970 00:00:10 GMT', 9_000],
  ['Thu, 01 Jan 1970 00:00:00 GMT', 0],
  ['', undefined],
  ['soon', undefined],
  [-1, undefined],
  [null, undefined],
])('a server that says %j asks for %s ms', (value, delay) => {
  // The clock stands at 1,000 ms, so the date 10 seconds after the epoch is 9,000 ms away, and the
  // epoch itself, already past, gives 0.
  expect(parseRetryAfter(value, 1_000)).toBe(delay)
})

test('a failed connection is named with its code, once', () => {
  const refused = Object.assign(new Error('refused'), { code: 'ECONNREFUSED' })
  expect(formatRequestError(new TypeError('fetch failed', { cause: refused }))).toBe('fetch failed (ECONNREFUSED)')
  expect(formatRequestError(new Error('connect ECONNREFUSED', { cause: refused }))).toBe('connect ECONNREFUSED')
})
