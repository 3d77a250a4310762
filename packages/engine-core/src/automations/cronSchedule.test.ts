/*
 * Checks cron patterns against fixed moments, mostly on the clock of Madrid, with expected times
 * in UTC. A helper feeds each found time back in as the next start, so a list also shows that the
 * search moves on and repeats nothing. The remaining tests cover refused patterns, dates and
 * zones.
 */
import type { DstPolicy } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { getNextCronTime, validateCronPattern, validateTimezone } from './index.ts'

/** The next times, in UTC, each asked for after the one before. */
function listTimes(pattern: string, from: string, count: number, dstPolicy?: DstPolicy, timezone = 'Europe/Madrid') {
  const times: string[] = []
  for (let time = Date.parse(from); times.length < count;) {
    time = getNextCronTime(pattern, time, { timezone, dstPolicy })
    // Only a whole minute loses its ending here, so a time with stray seconds would fail the
    // comparison.
    times.push(new Date(time).toISOString().replace(':00.000Z', ''))
  }
  return times
}

// Madrid is an hour ahead of UTC in winter and two in summer, so 09:00 is 08:00 in March but 07:00
// in April. Day of month and day of week must both fit: 3 March is within 1-7 but a Tuesday, which
// leaves 6 April.
test.each([
  ['later in the same minute', '0 9 * * *', '2026-03-02T07:59:30Z', '2026-03-02T08:00'],
  ['at the very minute', '0 9 * * *', '2026-03-02T08:00:00Z', '2026-03-03T08:00'],
  ['on a Friday evening', '0 9 * * 1-5', '2026-03-06T20:00:00Z', '2026-03-09T08:00'],
  ['named', '30 8 * JAN,jul Mon', '2026-02-01T00:00:00Z', '2026-07-06T06:30'],
  ['with steps', '10-40/15,59 */6 * * *', '2026-03-02T06:00:00Z', '2026-03-02T11:10'],
  ['the first Monday of a month', '0 9 1-7 * 1', '2026-03-03T00:00:00Z', '2026-04-06T07:00'],
  ['on a leap day', '0 0 29 2 *', '2028-02-29T00:00:00Z', '2032-02-28T23:00'],
])('a time %s comes next', (_, pattern, from, next) => {
  expect(listTimes(pattern, from, 1)).toEqual([next])
})

// The clocks go from 02:00 to 03:00 on 29 March, and from 03:00 to 02:00 on 25 October.
test.each<[DstPolicy, string[], string[]]>([
  ['skip', ['2026-03-30T00:30'], ['2026-10-25T00:30', '2026-10-25T01:30', '2026-10-26T01:30']],
  ['shift-forward', ['2026-03-29T01:00', '2026-03-30T00:30'], ['2026-10-25T00:30', '2026-10-25T01:30']],
  ['run-once', ['2026-03-30T00:30'], ['2026-10-25T00:30', '2026-10-26T01:30']],
])('"02:30" in the nights in which the clock changes, by "%s"', (policy, spring, autumn) => {
  // Noon is past 02:30, so the first result already comes from the night of the change.
  expect(listTimes('30 2 * * *', '2026-03-28T12:00:00Z', spring.length, policy)).toEqual(spring)
  expect(listTimes('30 2 * * *', '2026-10-24T12:00:00Z', autumn.length, policy)).toEqual(autumn)
})

test('a day that the clock skips as a whole counts as well', () => {
  // Apia went from the end of 29 December straight to 31 December, at 10:00 UTC on the 30th. The
  // skipped noon is made up for at that first minute.
  const samoa = listTimes('0 12 30 12 *', '2011-12-01T00:00:00Z', 1, 'shift-forward', 'Pacific/Apia')
  expect(samoa).toEqual(['2011-12-30T10:00'])
})

// A text given to `toThrow` need only be part of the message.
test.each([
  ['0 9 * *', 'Invalid cron pattern "0 9 * *": expected 5 fields, got 4'],
  ['0 0 9 * * *', 'expected 5 fields, got 6'],
  ['@daily', 'expected 5 fields, got 1'],
  [' ', 'expected 5 fields, got 1'],
  ['60 9 * * *', '"60" is no minute, which takes 0 to 59'],
  ['0 9 * * 7', '"7" is no day of week, which takes 0 to 6'],
  ['0 9 * mon *', '"mon" is no month'],
  ['0 17-9 * * *', '"17-9" is no hour'],
  ['*/0 * * * *', '"*/0" is no minute'],
  ['1,,2 * * * *', '"1,,2" is no minute'],
])('the pattern %j is refused', (pattern, message) => {
  expect(() => validateCronPattern(pattern)).toThrow(message)
})

test('what never comes and where nobody lives is refused', () => {
  // No year has a 31 February, so the current time cannot sway the result.
  expect(() => getNextCronTime('0 0 31 2 *', Date.now(), { timezone: 'Asia/Tokyo' })).toThrow(
    'No cron occurrence found within 4 years for pattern "0 0 31 2 *" in timezone "Asia/Tokyo"',
  )
  expect(() => validateTimezone('Marte/Olympus')).toThrow('Marte/Olympus')
})
