/*
 * Checks the arithmetic that decides when a conversation is compacted and how small it becomes,
 * and which reported sizes are believed.
 */
import { expect, test } from 'vitest'
import { isPlausibleContextMeasurement, resolveCompactionBudgets, resolveEffectiveWindow } from './index.ts'

test('room for the answer is kept free, but never more than half of a small window', () => {
  // The fraction is cut off first: 200,000 less 8,000. Without a usable maximum, 20,000 are kept
  // free.
  expect(resolveEffectiveWindow({ contextWindow: 200_000.7, modelMaxOutputTokens: 8_000 })).toBe(192_000)
  expect(resolveEffectiveWindow({ contextWindow: 200_000 })).toBe(180_000)
  expect(resolveEffectiveWindow({ contextWindow: 200_000, modelMaxOutputTokens: Infinity })).toBe(180_000)
  // Keeping 900 free would leave 100, so half the window is the limit.
  expect(resolveEffectiveWindow({ contextWindow: 1_000, modelMaxOutputTokens: 900 })).toBe(500)
  expect(resolveEffectiveWindow({ contextWindow: -1 })).toBe(0)
})

test.each([4_000, 8_192, 32_000, 128_000, 200_000, 1_000_000])(
  'a compacted conversation is well below the size that starts compaction in a window of %i tokens',
  (contextWindow) => {
    const budgets = resolveCompactionBudgets({
      contextWindow,
      effectiveWindow: resolveEffectiveWindow({ contextWindow }),
    })

    // Otherwise the compacted conversation would start the next compaction at once.
    expect(budgets.historyTargetTokens + budgets.targetTokens).toBeLessThan(budgets.triggerTokens)
    expect(budgets.summaryMaxOutputTokens).toBeLessThanOrEqual(contextWindow - budgets.effectiveWindow)
  },
)

// A size above the window can be true if the window is stated wrongly. 20,000 in a window of 8,000
// is refused beside an estimate of 2,000, but believed beside 6,000 or without an estimate.
test.each([
  [{ measuredTokens: 8_000, contextWindow: 8_000, estimatedTokens: 10 }, true],
  [{ measuredTokens: 12_000, contextWindow: 8_000, estimatedTokens: 2_000 }, true],
  [{ measuredTokens: 20_000, contextWindow: 8_000, estimatedTokens: 2_000 }, false],
  [{ measuredTokens: 20_000, contextWindow: 8_000, estimatedTokens: 6_000 }, true],
  [{ measuredTokens: 20_000, contextWindow: 8_000, estimatedTokens: 0 }, true],
  [{ measuredTokens: 20_000, estimatedTokens: 0 }, true],
  [{ measuredTokens: 0, estimatedTokens: 0 }, false],
  [{ measuredTokens: NaN, estimatedTokens: 0 }, false],
  [{ measuredTokens: 1e9, estimatedTokens: 0 }, false],
])('the reported size in %j is believed: %s', (measurement, isPlausible) => {
  expect(isPlausibleContextMeasurement(measurement)).toBe(isPlausible)
})
