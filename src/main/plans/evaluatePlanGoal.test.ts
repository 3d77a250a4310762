/*
 * Feeds fixed answers to the evaluation in place of a judge, and checks which are refused, with
 * what message, and what is left of a sound one.
 */
import { expect, test, vi } from 'vitest'
import { evaluatePlanGoal } from './evaluatePlanGoal.ts'

const question = { condition: 'It is released.', evidence: [{ id: 'task:a' }, { id: 'task:b' }] }
const verdict = { verdict: 'met', reason: ' All is done. ', evidenceIds: ['task:b'] }

// Each row breaks one rule and keeps the rest valid, so the message shows which check refused it.
test.each([
  [undefined, 'an invalid verdict'],
  [{ ...verdict, verdict: 'done' }, 'an invalid verdict'],
  [{ ...verdict, evidenceIds: 'task:a' }, 'an invalid verdict'],
  [{ ...verdict, reason: ' ' }, 'an empty reason'],
  [{ ...verdict, evidenceIds: ['task:a', 'task:a'] }, 'duplicate evidence ids'],
  [{ ...verdict, evidenceIds: ['task:c'] }, 'unknown evidence "task:c"'],
])('the judge cannot answer %j', async (answer, fault) => {
  // A plain answer throws at once, the same answer in a promise rejects.
  expect(() => evaluatePlanGoal(question, () => answer)).toThrow(fault)
  await expect(evaluatePlanGoal(question, async () => answer)).rejects.toThrow(fault)
})

test('a sound answer is taken, and nobody is asked about nothing', async () => {
  const judge = vi.fn<() => unknown>(() => verdict)
  expect(evaluatePlanGoal(question, judge)).toEqual({ ...verdict, reason: 'All is done.' })
  expect(() => evaluatePlanGoal({ ...question, condition: ' ' }, judge)).toThrow('requires a non-empty condition')
  // The one call is from the sound question: a blank condition throws before the judge is asked.
  expect(judge).toHaveBeenCalledOnce()
})
