/*
 * Pins down the two small pure functions behind the usage display: the level for a percentage and
 * the text of a countdown.
 */
import { expect, test } from 'vitest'
import { formatCountdown } from './formatCountdown.ts'
import { orbLevel } from './usageLevel.ts'

test('how close a limit is shows in time', () => {
  const levels = [undefined, 0, 74.9, 75, 89.9, 90].map(orbLevel)
  expect(levels).toEqual(['unknown', 'ok', 'ok', 'warn', 'warn', 'critical'])
})

test('the time until a limit is reset has at most two units', () => {
  const now = Date.parse('2027-01-01T12:00:00Z')
  const after = (seconds: number) => formatCountdown(new Date(now + seconds * 1_000).toISOString(), now)
  // Seconds round up (44.2 gives 45s), while smaller units are cut off: 719 s is 11m 59s and gives
  // 11m. Zero and past times give nothing.
  expect([44.2, 719, 7_190, 183_700, 0, -5].map(after)).toEqual(['45s', '11m', '1h 59m', '2d 3h', undefined, undefined])
  expect(formatCountdown('soon', now)).toBeUndefined()
})
