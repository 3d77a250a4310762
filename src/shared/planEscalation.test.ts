/*
 * Follows a failed task through the three steps of trying it again: finding the order of profiles,
 * deciding whether and by whom it is retried, and splitting the usage between both attempts.
 * Profiles come from one small helper, and failures from one base that leads to a retry. The table
 * rows change that base a little each, so that a single condition decides the answer.
 */
import { expect, test } from 'vitest'
import { decideEscalation, escalationAttemptCosts, resolveEscalationOrder } from './planEscalation.ts'

/**
 * With a model, the effort stands on the model's entry. Without one, it stands on the profile and
 * the list is empty, which puts all such profiles under one key and makes them comparable.
 */
const profile = (name: string, reasoningEffort?: string, modelId?: string) =>
  modelId ? { name, models: [{ modelId, reasoningEffort }] } : { name, models: [], reasoningEffort }

test('the order of the person holds, and a deleted profile is named', () => {
  const profiles = [profile('a', 'low'), profile('b', 'high')]
  // The repeated "b" keeps its first place, and "ghost" leaves the order. Effort plays no part
  // here: "b" is high and still comes before "a", which is low.
  expect(resolveEscalationOrder(profiles, ['b', 'ghost', 'b', 'a'])).toEqual({
    source: 'manual',
    order: ['b', 'a'],
    excluded: [{ name: 'ghost', reason: 'unknown-profile' }],
  })
})

test.each([
  ['by effort', [profile('max', 'max'), profile('low', 'low'), profile('high', 'high')], ['low', 'high', 'max'], {}],
  [
    'of the model that most use',
    [profile('b', 'high', 'x'), profile('a', 'low', 'x'), profile('other', 'low', 'y')],
    ['a', 'b'],
    { other: 'model-not-comparable' },
  ],
  [
    'without those that cannot be told apart',
    [profile('a', 'low'), profile('b', 'high'), profile('c', 'max'), profile('d', 'max'), profile('e', 'ultra')],
    ['a', 'b'],
    { e: 'effort-unknown', c: 'tied', d: 'tied' },
  ],
  ['that is none with one rung', [profile('a', 'low'), profile('b')], [], { b: 'effort-unknown', a: 'tied' }],
  [
    'that is none with two models of the same weight',
    [profile('a', 'low', 'x'), profile('b', 'low', 'y')],
    [],
    { a: 'model-not-comparable', b: 'model-not-comparable' },
  ],
  ['that is none without profiles', [], [], {}],
])('profiles have an order %s', (_, profiles, order, excluded) => {
  // An empty list counts as no order of the person, so this takes the derived path.
  const resolved = resolveEscalationOrder(profiles, [])
  expect(resolved.order).toEqual(order)
  // Keyed by name, since reasons are collected in the order of the checks, not of the profiles.
  expect(Object.fromEntries(resolved.excluded.map(({ name, reason }) => [name, reason]))).toEqual(excluded)
})

const failure = { enabled: true, order: ['cheap', 'dear'], failedAgent: 'cheap', alreadyEscalated: false }

test.each([
  [{}, { kind: 'retry', from: 'cheap', to: 'dear' }],
  [{ enabled: false }, { kind: 'stop', reason: 'disabled' }],
  [{ alreadyEscalated: true }, { kind: 'stop', reason: 'already-escalated' }],
  [{ order: ['cheap'] }, { kind: 'stop', reason: 'no-order' }],
  [{ failedAgent: undefined }, { kind: 'stop', reason: 'unknown-agent' }],
  [{ failedAgent: 'stranger' }, { kind: 'stop', reason: 'unknown-agent' }],
  [{ failedAgent: 'dear' }, { kind: 'stop', reason: 'top-of-order' }],
])('a failed task with %j: %j', (changes, decision) => {
  // An undefined `failedAgent` in a row also replaces the one of the base, since a spread copies
  // keys that hold undefined.
  expect(decideEscalation({ ...failure, ...changes })).toEqual(decision)
})

test('a task that was tried twice tells what each attempt has cost', () => {
  const agents = { failedAgent: 'cheap', retriedAgent: 'dear' }
  const failed = { inputTokens: 100, outputTokens: 10 }
  const usage = { inputTokens: 300, outputTokens: 30 }
  const split = (costs: [total: object, failed: object]) =>
    escalationAttemptCosts({
      usage: { ...usage, ...costs[0] },
      escalation: { ...agents, failedUsage: { ...failed, ...costs[1] } },
    })
  expect(split([{}, {}])).toEqual({ ...agents, failed, retried: { inputTokens: 200, outputTokens: 20 } })
  expect(split([{ costUsd: 0.9 }, { costUsd: 0.1 }])?.retried?.costUsd).toBeCloseTo(0.8)
  // The total cost alone does not tell how much of it the second attempt has used, so the cost is
  // left out while the tokens are still split.
  expect(split([{ costUsd: 0.9 }, {}])?.retried).toEqual({ inputTokens: 200, outputTokens: 20 })
  expect(escalationAttemptCosts({ usage, escalation: agents })).toEqual(agents)
  expect(escalationAttemptCosts({ usage })).toBeUndefined()
})
