/*
 * Checks which calls in a row draw a soft or hard verdict: each letter is a path to read, the
 * limits are 2 and 4.
 */
import { expect, test } from 'vitest'
import { LoopDetectionTracker } from './loopDetection.ts'

test.each([
  ['AAAAA', ['ok', 'soft', 'ok', 'hard', 'hard']],
  ['AABA', ['ok', 'soft', 'ok', 'ok']],
  ['ABABABAB', Array(8).fill('ok')],
])('of the calls %s, only those in a row count as a loop', (calls, verdicts) => {
  const tracker = new LoopDetectionTracker({ softThreshold: 2, hardThreshold: 4 })
  expect(Array.from(calls, (path) => tracker.inspect({ name: 'read', input: { path } }).kind)).toEqual(verdicts)
})
