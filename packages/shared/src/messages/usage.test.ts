/*
 * Pins the sums of `addUsage` and the absence of unreported figures; `toStrictEqual` matters, as
 * `toEqual` would also accept a key that holds undefined.
 */
import { expect, test } from 'vitest'
import { addUsage } from './index.ts'

test('a total only has the figures that some request reported', () => {
  const first = addUsage({ inputTokens: 0, outputTokens: 0 }, { inputTokens: 10, outputTokens: 5 })
  expect(first).toStrictEqual({ inputTokens: 10, outputTokens: 5 })
  const second = addUsage(first, { outputTokens: 1, totalCost: 0.5, cacheReadTokens: 0 })
  expect(second).toStrictEqual({ inputTokens: 10, outputTokens: 6, totalCost: 0.5, cacheReadTokens: 0 })
})
