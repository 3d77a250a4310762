/*
 * Checks that withinTime goes by processor time and not by the clock.
 */
import { sleepSync } from '@loomdesk/engine-shared/storage'
import { expect, test } from 'vitest'
import { withinTime } from './withinTime.ts'

test('a pattern is given up for the time that it takes itself, not for what others take on a busy machine', () => {
  let attempts = 0
  const work = () => {
    attempts += 1
    // Sleeping uses up the 200 ms but hardly any processor time, so the work is tried again with
    // twice the time.
    if (attempts === 1) sleepSync(60_000)
    return 'found'
  }
  expect(withinTime(work, 200)).toBe('found')
  expect(() => withinTime(() => /^(?:a+)+$/.test(`${'a'.repeat(40)}b`), 200)).toThrow('takes too long')
})
