/*
 * Pins down how figures, times and typed numbers are written and read in English and Spanish.
 * Times are given together with a fixed `now`, so the day of the run does not matter. The language
 * is state that the tests share, so those that switch to Spanish put English back when they
 * finish.
 */
import { expect, onTestFinished, test } from 'vitest'
import {
  formatAge,
  formatAmount,
  formatDuration,
  formatEnd,
  formatTime,
  formatTokens,
  formatUsd,
  readNumber,
  writeNumber,
} from './format.ts'
import { setLanguage } from './index.ts'

test('figures are short enough for one line, and never rounded into the wrong unit', () => {
  expect([0, 13_600, 125_000, 4_320_000].map(formatDuration)).toEqual(['0s', '14s', '2m 05s', '1h 12m'])
  // 999,960 would round to 1000.0k; it lies above 999,950, so it is told in millions.
  expect([950, 12_345, 999_960, 2e9].map(formatTokens)).toEqual(['950', '12.3k', '1.0M', '2.0G'])
  expect([0.42, 1234.5].map(formatUsd)).toEqual(['$0.420', '$1,234.50'])
  expect([0, 0.00002, 15.95].map((amount) => formatAmount(amount, 'USD'))).toEqual([
    '0.000 USD',
    '0.00002 USD',
    '15.95 USD',
  ])
})

const readExactly = (...texts: string[]) => texts.map((text) => readNumber(text, { isExact: true }))

test('a number is read as people write it, and an amount as their language does', async () => {
  onTestFinished(() => setLanguage('en'))
  const sizes = ['60.000', '60,000', '60 000', '1.200.000', '1.234,5', '0.125', '1,5', '60000']
  // “0.125” stays a fraction because a group of thousands cannot begin with 0.
  expect(sizes.map((text) => readNumber(text))).toEqual([60_000, 60_000, 60_000, 1_200_000, 1234.5, 0.125, 1.5, 60_000])
  expect(['', 'a', '1.2.3'].map((text) => readNumber(text))).toEqual([NaN, NaN, NaN])

  // In English the point marks decimals, so “1.000” is 1 here and 1000 after the switch.
  expect(readExactly('1.000', '1,000', '0,125', writeNumber(1.125))).toEqual([1, 1000, 0.125, 1.125])
  await setLanguage('es')
  expect(readExactly('1.000', '1,000', '0,125', writeNumber(1.125))).toEqual([1000, 1, 0.125, 1.125])
})

// Halves round upwards: -1.5 minutes become -1, and 1.5 become 2. Ten seconds ahead are cut to 0,
// which reads “now”.
test.each([
  [-10, '10 seconds ago'],
  [10, 'now'],
  [-90, '1 minute ago'],
  [90, 'in 2 minutes'],
  [-5400, '1 hour ago'],
  [-172_800, '48 hours ago'],
])('what happened %s seconds from now reads "%s"', (seconds, text) => {
  expect(formatAge(seconds * 1000, 0)).toBe(text)
})

test('only what did not happen today has a date', () => {
  const now = new Date(2027, 0, 2, 12).getTime()
  expect(formatTime(new Date(2027, 0, 2, 9, 5).getTime(), now)).toMatch(/^9:05\sAM$/)
  expect(formatTime(new Date(2027, 0, 1, 9, 5).getTime(), now)).toMatch(/^Jan 1,/)
})

test('Spanish has a decimal comma, and an article before each time', async () => {
  onTestFinished(() => setLanguage('en'))
  await setLanguage('es')
  const now = new Date(2027, 0, 2, 0).getTime()
  const ends = [new Date(2027, 0, 2, 1, 5), new Date(2027, 0, 2, 14, 5), new Date(2027, 0, 3, 1, 5)]
  // Only a time that starts with “1:” has the singular article, so 14:05 gets “las”; the next day
  // has a date in front and gets “el”.
  expect(ends.map((end) => formatEnd(end.getTime(), now))).toEqual(['la 1:05', 'las 14:05', 'el 3 ene, 1:05'])
  expect(formatTokens(12_345)).toBe('12,3k')
})
