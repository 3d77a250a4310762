/*
 * Checks that a missing reason and a listed one count as planned, and an unlisted one does not.
 */
import { expect, test } from 'vitest'
import { isRuntimeLifecycleShutdownReason } from './shutdownReasons.ts'

test('a runtime may end without a reason, but not for any', () => {
  const reasons = [undefined, 'session_stop', 'session_start_failed']
  expect(reasons.map((reason) => isRuntimeLifecycleShutdownReason(reason))).toEqual([true, true, false])
})
