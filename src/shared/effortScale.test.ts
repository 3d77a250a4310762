import { expect, test } from 'vitest'
import { buildEffortSteps, clampSelection, findNearestEffort, toEffortSelection, toEffortStep } from './effortScale.ts'

const support = (effortLevels: string[], canDisableThinking = false) => ({ effortLevels, canDisableThinking })

test.each([
  [support(['low', 'high']), [{ reasoningEffort: 'low' }, { reasoningEffort: 'high' }]],
  [support(['low'], true), [{ thinking: false }, { reasoningEffort: 'low' }]],
  [support([' Ultra'], true), [{ thinking: false }, { thinking: true }]],
  [support(['ultra']), []],
])('%o offers a position for each choice, and each is found again', (model, expected) => {
  const steps = buildEffortSteps(model)
  const selections = steps.map(toEffortSelection)
  expect(selections).toEqual(expected.map((selection) => ({ thinking: true, ...selection })))
  expect(selections.map(toEffortStep)).toEqual(steps)
})

const level = (reasoningEffort: string) => ({ thinking: true, reasoningEffort })

test.each([
  ['a missing level is lowered', level('xhigh'), support(['max', 'low', 'high']), level('high')],
  ['it is never raised', level('low'), support(['high', 'max']), undefined],
  ['an unknown level fits no other model', level('turbo'), support(['low']), undefined],
  ['but its own', level('turbo'), support(['turbo', 'low']), level('turbo')],
  ['a level without a rank is below none', level('low'), support(['turbo', 'high']), undefined],
  ['off stays off', { thinking: false }, support(['low'], true), { thinking: false }],
  ['off is the lowest level where a model always thinks', { thinking: false }, support(['high', 'low']), level('low')],
  ['off is nothing without levels', { thinking: false }, support([]), undefined],
  ['on stays on', { thinking: true }, support(['low']), { thinking: true }],
  ['no choice stays none', {}, support(['low']), undefined],
])('%s', (_rule, selection, model, expected) => {
  expect(clampSelection(selection, model)).toEqual(expected)
})

test.each([
  ['medium', ['low', 'high'], 'low'],
  ['xhigh', ['low', 'high', 'max'], 'high'],
  ['medium', ['high'], 'high'],
  ['turbo', ['slow', 'high', 'low'], 'high'],
  ['low', ['turbo', 'fast'], 'turbo'],
  ['low', [], undefined],
])('The level nearest to "%s" of %j is %s', (wanted, levels, nearest) => {
  expect(findNearestEffort(wanted, levels)).toBe(nearest)
})
