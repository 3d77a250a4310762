/*
 * Checks how a model's window is divided into tiers, how a token limit is matched to one of them,
 * and how the size of a conversation is estimated from its entries. The functions are called
 * directly with fixed numbers.
 */
import { expect, test } from 'vitest'
import { estimateContextUsage } from '../usage/index.ts'
import { defaultTierTokens, findMatchingTier, getContextTiers } from './contextTiers.ts'

test('the sizes of a context are shares of its window, and stay below the price of long requests', () => {
  const tiers = getContextTiers(200_000, undefined, 'atlas-5')
  expect(tiers.map(({ tokens, percent }) => [tokens, percent])).toEqual([
    [50_000, 25],
    [100_000, 50],
    [150_000, 75],
    [200_000, 100],
  ])
  // Half of the window would be 500,000, so the threshold caps medium at 272,000, and low is half
  // of that.
  expect(defaultTierTokens(1_000_000, 'gpt-9')).toEqual({ low: 136_000, medium: 272_000, high: 750_000 })
  expect(getContextTiers(100_000, { low: 10, medium: 20, high: 300_000 }, 'atlas-5')[2]).toMatchObject({ percent: 100 })
  expect(getContextTiers(undefined, undefined, 'atlas-5')).toEqual([])
})

// 125,000 is equally far from medium and high; the stable sort keeps the earlier one.
test.each([
  [undefined, 'max'],
  [100_080, 'medium'],
  [125_000, 'medium'],
  [190_000, 'max'],
])('a limit of %s tokens is the size %s', (limit, id) => {
  expect(findMatchingTier(getContextTiers(200_000, undefined, 'atlas-5'), limit)?.id).toBe(id)
})

test('the size of a conversation is estimated from what was said since it was last summed up', () => {
  const said = { kind: 'user', text: 'x'.repeat(400) }
  // Four characters make one token, so what remains is the fixed allowance.
  const allowance = (estimateContextUsage([{ kind: 'user', text: 'four' }]) ?? 0) - 1
  expect(estimateContextUsage([said, said])).toBe(allowance + 200)
  const boundary = { kind: 'compaction-boundary', tokensAfter: 1_000 }
  expect(estimateContextUsage([said, boundary, said])).toBe(allowance + 1_100)
  // At four characters a token this would be 2,500, but the entry counts for only 1,000.
  expect(estimateContextUsage([{ kind: 'tool-bash', command: 'x'.repeat(10_000) }])).toBe(allowance + 1_000)
  const endless: { kind: string; output?: unknown } = { kind: 'tool-bash' }
  endless.output = endless
  expect([[], [endless], [{ ...boundary, tokensAfter: -1 }, said]].map(estimateContextUsage)).toEqual([
    undefined,
    undefined,
    undefined,
  ])
})
