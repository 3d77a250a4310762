/*
 * Checks which price holds at a moment, whether it is above the cheapest, and when it changes
 * next. The moments are fixed UTC dates, so the results do not depend on the clock or the local
 * time zone. The last test turns to the schema, which has to refuse malformed windows.
 */
import { expect, test } from 'vitest'
import { PricingWindowSchema, resolvePricingAt, type PricingWindow } from './index.ts'

const base = { input: 0.22, output: 0.66 }
const dear = { input: 0.44, output: 1.32 }
const weekdayNights: PricingWindow = { days: [1, 2, 3, 4, 5], startUtc: '01:00', endUtc: '04:00', pricing: dear }
/**
 * Ends before it starts, so it runs into Saturday, though `days` names only the Friday. On
 * Saturday at 01:00, (6 + 6) % 7 = 5 finds the day on which it began.
 */
const fridayNight: PricingWindow = { days: [5], startUtc: '22:00', endUtc: '02:00', pricing: dear }

// 1 January 2023 was a Sunday.
test.each([
  ['before the first window of the week', weekdayNights, '2023-01-01T02:00:30Z', base, '2023-01-02T01:00:00Z'],
  ['when a window starts', weekdayNights, '2023-01-02T01:00:00Z', dear, '2023-01-02T04:00:00Z'],
  ['when a window has ended', weekdayNights, '2023-01-02T04:00:00Z', base, '2023-01-03T01:00:00Z'],
  ['at the end of a month', weekdayNights, '2023-03-31T23:00:00Z', base, '2023-04-03T01:00:00Z'],
  ['after midnight, for the day before', fridayNight, '2023-01-07T01:00:00Z', dear, '2023-01-07T02:00:00Z'],
  ['before a window that crosses midnight', fridayNight, '2023-01-06T01:00:00Z', base, '2023-01-06T22:00:00Z'],
])('the price and its next change are right %s', (_, window, at, pricing, changesAt) => {
  expect(resolvePricingAt(base, [window], new Date(at))).toEqual({
    pricing,
    cheapest: base,
    isPeak: pricing === dear,
    changesAt: new Date(changesAt),
  })
})

// The base prices add up to 0.88 and the discount to 0.4, so the base is the peak at 12:00.
test('a discount makes every other hour a peak', () => {
  const discount: PricingWindow = { startUtc: '16:30', endUtc: '00:30', pricing: { input: 0.1, output: 0.3 } }

  expect(resolvePricingAt(base, [discount], new Date('2023-01-01T12:00Z'))).toMatchObject({ isPeak: true })
  expect(resolvePricingAt(base, [discount], new Date('2023-01-01T00:10Z'))).toMatchObject({ isPeak: false })
})

// Windows are compared as objects, not by price: both hold `dear`, yet 04:00 is reported.
test('moving from one window into another counts as a change, even at the same price', () => {
  const next: PricingWindow = { ...weekdayNights, startUtc: '04:00', endUtc: '06:00' }
  const { changesAt } = resolvePricingAt(base, [weekdayNights, next], new Date('2023-01-02T02:00Z'))
  expect(changesAt).toEqual(new Date('2023-01-02T04:00Z'))
})

test('a price that never changes has no next change', () => {
  // Equal start and end cover the whole day. Midnight is then the only boundary, and the same
  // window is found there on each day searched.
  const always: PricingWindow = { startUtc: '00:00', endUtc: '00:00', pricing: dear }
  const at = new Date('2023-01-01T12:00Z')

  expect(resolvePricingAt(base, [always], at)).toMatchObject({ pricing: dear, changesAt: undefined })
  expect(resolvePricingAt(undefined, [], at)).toEqual({ pricing: {}, cheapest: {}, isPeak: false })
})

// The sum of an unknown price is NaN, and no comparison with NaN is true.
test('no price is called a peak while the usual one is unknown', () => {
  const { isPeak } = resolvePricingAt(undefined, [weekdayNights], new Date('2023-01-02T02:00Z'))
  expect(isPeak).toBe(false)
})

test.each([{ startUtc: '24:00' }, { endUtc: '4:00' }, { days: [7] }, { pricing: { input: -1 } }])(
  'a window with %j is refused',
  (wrong) => {
    // Shows that the unchanged window passes, so that the refusal below comes from the one
    // replaced field.
    expect(PricingWindowSchema.safeParse(weekdayNights).success).toBe(true)
    expect(PricingWindowSchema.safeParse({ ...weekdayNights, ...wrong }).success).toBe(false)
  },
)
