/*
 * Checks how reported token counts become a usage report and a price. The cases cover the cost
 * formula, the differing names for cached tokens, prices that depend on the hour, and the lenient
 * lookups beneath them.
 */
import type { LanguageModelUsage } from 'ai'
import { expect, test } from 'vitest'
import {
  calculateUsageCostFromPricing,
  extractProviderNestedUsage,
  getUsageValue,
  pricingInEffect,
  readUsage,
  reportedCacheTokens,
} from './usage.ts'

const PRICING = { input: 3, output: 15 }

// Prices are per million tokens. The first case bills 200 * 3 + 100 * 15 = 2100 millionths, as
// cache reads cost 0 without a price. Cache writes default to 1.25 times the input price, and more
// cached than input tokens bill no negative input.
test.each([
  { usage: { inputTokens: 1000, outputTokens: 100, cacheReadTokens: 800 }, pricing: PRICING, cost: 0.0021 },
  { usage: { inputTokens: 100, outputTokens: 0, cacheWriteTokens: 100 }, pricing: PRICING, cost: 0.000375 },
  { usage: { inputTokens: 10, cacheReadTokens: 800 }, pricing: { ...PRICING, cacheRead: 1 }, cost: 0.0008 },
  { usage: { inputTokens: 1000 }, pricing: { input: 3 }, cost: undefined },
  { usage: { inputTokens: 1000 }, pricing: undefined, cost: undefined },
])('$usage at $pricing costs $cost', ({ usage, pricing, cost }) => {
  expect(calculateUsageCostFromPricing(usage, pricing)?.toFixed(9)).toBe(cost?.toFixed(9))
})

test.each([
  ['Moonshot', { cached_tokens: 95 }],
  ['Mistral', { num_cached_tokens: 95 }],
  ['Bedrock', { cacheReadInputTokens: 95 }],
])('what %s had in its cache does not cost the full price', (_, raw) => {
  const usage = { inputTokens: 100, outputTokens: 0, outputTokenDetails: {}, raw } as unknown as LanguageModelUsage
  const pricing = { ...PRICING, cacheRead: 0.3 }
  // Five uncached tokens at 3 and 95 cached ones at 0.3 make 15 + 28.5 = 43.5 millionths.
  expect(readUsage(usage, undefined, pricing)).toMatchObject({ cacheReadTokens: 95, totalCost: 0.000_043_5 })
})

test('a turn costs what its hour costs, and a broken list of hours nothing else', () => {
  const night = { startUtc: '00:00', endUtc: '06:00', pricing: { input: 1, output: 5 } }
  const at = new Date('2026-05-05T03:00:00Z')
  expect(pricingInEffect({ pricing: PRICING, pricingWindows: [night] }, at)).toEqual(night.pricing)
  // One unreadable window fails the whole list, so the valid night window is dropped too.
  expect(pricingInEffect({ pricing: PRICING, pricingWindows: [night, { ...night, startUtc: '25:00' }] }, at)).toBe(
    PRICING,
  )
  expect(pricingInEffect({ pricing: PRICING }, at)).toBe(PRICING)
})

test('token counts are found wherever a provider writes them', () => {
  expect(getUsageValue({ a: ' ', b: 'many', c: '12' }, 'a', 'b', 'c')).toBe(12)
  expect(getUsageValue(undefined, 'a')).toBe(0)
  expect(extractProviderNestedUsage({ a: 1, b: { usage: 'none' }, c: { usage: { tokens: 1 } } })).toEqual({ tokens: 1 })
  const paths = [['details', 'cached'], ['cached']]
  // A missing source, a parent that is no object and a negative count are all passed over, but a
  // reported 0 is an answer.
  expect(reportedCacheTokens([undefined, { details: 'none', cached: -1 }, { details: { cached: 0 } }], paths)).toBe(0)
  expect(reportedCacheTokens([{ details: { cached: 'none' } }], paths)).toBeUndefined()
})
