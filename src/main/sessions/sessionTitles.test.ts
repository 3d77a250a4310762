/*
 * Checks both title functions as plain tables from input to expected result, without a session or
 * a model.
 */
import { expect, test } from 'vitest'
import { deriveTitle, normalizeGeneratedTitle } from './sessionTitles.ts'

test.each([
  ['# Fix the **login** bug', 'Fix the login bug'],
  ['fix   the\n\nlogin   bug', 'fix the login bug'],
  ['### ``` ***', 'New session'],
  ['fix get_user_name in `my_file.py`, _now_', 'fix get_user_name in my_file.py, now'],
  ['move src/*.ts and test/*.ts', 'move src/*.ts and test/*.ts'],
  ['x'.repeat(200), 'x'.repeat(200)],
])('the message %j gives the title %j', (message, title) => {
  expect(deriveTitle(message)).toBe(title)
})

// A line break within the trimmed answer gives null, and so does length 121, one more than the
// greatest allowed.
test.each([
  [' “Velocidad de la Luna” \n', 'Velocidad de la Luna'],
  ['## Fix   login', 'Fix login'],
  ['Sure! Here is a title:\nFix login', null],
  ['""', null],
  ['x'.repeat(121), null],
])('the answer %j of a model gives the title %j', (answer, title) => {
  expect(normalizeGeneratedTitle(answer)).toBe(title)
})
