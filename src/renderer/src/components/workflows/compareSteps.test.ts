/*
 * Runs compareSteps on lists written as words with spaces between, and joins the marked lines
 * again, so that a kept step stands bare and a changed one carries its mark.
 */
import { expect, test } from 'vitest'
import { compareSteps } from './compareSteps.ts'

test.each([
  ['a step that occurs twice', 'write test review test', 'write test mend test', 'write test −review +mend test'],
  ['a moved step', 'a b c', 'c a b', '+c a b −c'],
  ['steps at both ends', 'a b', 'x b y', '−a +x b +y'],
  ['nothing in common', 'a', 'b', '−a +b'],
])('the comparison of two versions of a workflow tells of %s', (_, before, after, expected) => {
  const lines = compareSteps(before.split(' '), after.split(' '))
  expect(lines.map(({ mark, text }) => mark + text).join(' ')).toBe(expected)
})
