/*
 * Checks how an agent is picked by price or by measured speed, and how the model that a task names
 * is matched with the accounts that offer it. The functions under test work on their arguments
 * alone, so plain objects are enough and no application is opened.
 */
import { expect, test } from 'vitest'
import { resolveUltraAccounts, selectUltraAgent, type UltraCandidate } from './selectUltraAgent.ts'

/**
 * Output costs twice the input, and both are added up, so the prices 5, 1 and 2 compare as 15, 3
 * and 6.
 */
const candidate = (name: string, price?: number, more: Partial<UltraCandidate> = {}): UltraCandidate => ({
  name,
  providerId: 'p',
  modelId: 'm',
  billable: true,
  ...(price !== undefined && { pricing: { input: price, output: price * 2 } }),
  ...more,
})
const free = { billable: false }

// What is not billable counts as 0 whatever its pricing says, so in the second row the names
// decide, and "otra" sorts first.
test.each([
  ['a subscription before what costs', [candidate('paid', 1), candidate('free', undefined, free)], 'free'],
  ['the first name of two subscriptions', [candidate('suscripcion', 1, free), candidate('otra', 2, free)], 'otra'],
  ['the cheapest', [candidate('a', 5), candidate('b', 1), candidate('c', 2)], 'b'],
])('The agent is %s', (_rule, candidates, name) => {
  expect(selectUltraAgent(candidates, false).name).toBe(name)
})

test('The fastest agent is taken where speed counts, and the cheapest of several', () => {
  // Prices fall as the index rises: 3, 2, 1. Of the two at speed 30, "2" is therefore the cheaper.
  const speeds = [10, 30, 30].map((tokensPerSecond, index) => candidate(`${index}`, 3 - index, { tokensPerSecond }))
  expect(selectUltraAgent(speeds, true).name).toBe('2')
  expect(() => selectUltraAgent([candidate('a', 1), candidate('b', 2)], true)).toThrow('requires measured agent speed')
  expect(() => selectUltraAgent([candidate('a', 1), candidate('b')], false)).toThrow('pricing is missing for agent "b"')
})

test('The model of a task runs on the account of its agent, or on all that offer it', () => {
  const options = ['a m', 'b m', 'b n', 'c m'].map((option) => {
    const [providerId = '', modelId = ''] = option.split(' ')
    return { providerId, modelId }
  })
  const resolve = (model: string | undefined, providerId: string, modelId = 'm') =>
    resolveUltraAccounts('x', model, { providerId, modelId }, options).map((account) => account.providerId)
  expect([resolve('m', 'b'), resolve('n', 'a'), resolve('m', 'gone'), resolve(undefined, 'a')]).toEqual([
    ['b'],
    ['b'],
    ['a', 'b', 'c'],
    ['a'],
  ])
  expect(() => resolve('o', 'a')).toThrow('"o" for agent "x" is not an available model id. Available: m, n.')
  expect(() => resolve(undefined, 'a', 'n')).toThrow('Agent "x" uses unavailable model "n".')
})
