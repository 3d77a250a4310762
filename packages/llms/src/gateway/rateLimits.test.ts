/*
 * Checks how reset values and whole sets of rate limit headers are read, against a fixed present
 * moment so that every wait ends at an exact time.
 */
import { expect, test } from 'vitest'
import { parseRateLimitHeaders, parseResetValue } from './rateLimits.ts'

const now = new Date('2026-08-28T12:00:00.000Z')
const after = (milliseconds: number) => new Date(now.getTime() + milliseconds).toISOString()
const parse = (headers: Record<string, string>, status = 200) =>
  parseRateLimitHeaders(new Headers(headers), { status, now })

// Plain numbers are told apart by size. 1700000000 is above a billion and is a moment in seconds,
// and 1798800000000 is one in milliseconds. 1000000000 is not above the bound, so it is a wait of
// some 31 years and is dropped as too long.
test.each([
  ['60', after(60_000)],
  ['2.5', after(2_500)],
  ['1700000000', '2023-11-14T22:13:20.000Z'],
  ['1798800000000', '2027-01-01T10:40:00.000Z'],
  ['1000000000', undefined],
  ['9999-01-01T00:00:00Z', undefined],
  ['1m30s', after(90_000)],
  ['6m0s', after(360_000)],
  ['500ms', after(500)],
  ['1.5h', after(5_400_000)],
  ['2026-08-28T12:30:00Z', after(1_800_000)],
  ['Fri, 28 Aug 2026 12:30:00 GMT', after(1_800_000)],
  ['99999999999999999999', undefined],
  ['soon', undefined],
  [' ', undefined],
])('a limit is reset at "%s"', (value, expected) => {
  expect(parseResetValue(value, now)).toBe(expected)
})

// A limit of 0 gives no percentage, as there is nothing to divide by, and 0 - 5 is raised to 0
// used. The window whose only value is "unlimited" is dropped, and retry-after counts for nothing
// with status 200. The strict comparison also fails on keys that are present but undefined.
test('the headers of both families say how much of each limit is used', () => {
  expect(
    parse({
      'X-RateLimit-Remaining-Requests': '250',
      'X-RateLimit-Limit-Requests': '1000',
      'X-RateLimit-Reset-Requests': '1m',
      'x-ratelimit-limit-tokens': '0',
      'x-ratelimit-remaining-tokens': '5',
      'anthropic-ratelimit-unified-5h-status': 'allowed',
      'anthropic-ratelimit-unified-5h-reset': '2026-08-28T12:30:00Z',
      'anthropic-ratelimit-input-tokens-limit': 'unlimited',
      'retry-after': '30',
    }),
  ).toStrictEqual([
    {
      id: 'requests',
      unit: 'requests',
      limit: 1000,
      remaining: 250,
      used: 750,
      usedPercent: 75,
      resetsAt: after(60_000),
    },
    { id: 'tokens', unit: 'tokens', limit: 0, remaining: 5, used: 0 },
    { id: 'unified-5h', unit: 'window', resetsAt: after(1_800_000) },
  ])
  // With status 429 the wait becomes a window of its own, 1 of 1 used, hence 100 percent.
  expect(parse({ 'retry-after': '30' }, 429)).toStrictEqual([
    { id: 'retry-after', unit: 'window', limit: 1, remaining: 0, used: 1, usedPercent: 100, resetsAt: after(30_000) },
  ])
  expect(parse({ 'content-type': 'text/plain' })).toEqual([])
})
