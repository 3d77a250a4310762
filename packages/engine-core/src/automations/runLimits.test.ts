/*
 * Checks the two gates in front of a run: the limiter's counts, and the guards that look at its
 * session and permissions. The limiter test is one sequence in which each step builds on the
 * places taken before. The guard cases use small fakes and no store.
 */
import { expect, test } from 'vitest'
import { ResourceLimiter } from './resourceLimiter.ts'
import { evaluateScheduledRunGuards, type ScheduledRunGuards } from './runGuards.ts'

test('so many runs begin as the limits of their group and of all allow', () => {
  // Rounded down to 2 runs in all; the default of 0.5 below is raised to 1 per group.
  const limiter = new ResourceLimiter(2.9)
  const acquire = (groupKey: string, executionId: string, maxConcurrent: number | 'unlimited' = 0.5) =>
    limiter.acquire({ groupKey, executionId, maxConcurrent })
  expect([acquire('a', '1'), acquire('a', '1'), acquire('a', '2')]).toEqual(['granted', 'granted', 'group-limit'])
  // Run 3 takes the second and last place, so run 4 fails despite its unlimited group, and so does
  // run 1, although it is already counted.
  expect([acquire('b', '3'), acquire('b', '4', 'unlimited'), acquire('a', '1')]).toEqual([
    'granted',
    'global-limit',
    'global-limit',
  ])
  limiter.release('a', '1')
  limiter.release('a', 'unknown')
  expect([limiter.getGroupActiveCount('a'), limiter.getGlobalActiveCount()]).toEqual([0, 1])
})

/**
 * The status 'waiting' passes the guards' own status checks, so in that case only the pending
 * approval refuses the run.
 */
const session = (status: string, ownerKind = 'automation'): ScheduledRunGuards => ({
  sessions: { get: async () => ({ status, ownerKind }) },
  approvals: { hasUnattendedPending: async () => status === 'waiting' },
})
const permissions = { revision: 1, capabilities: [], policyHash: 'x' }
const outdated = { permissions: { revalidate: async () => false } }

test.each([
  ['cannot be checked', {}, 'failed', 'cannot check its state'],
  ['is gone', { sessions: { get: async () => undefined } }, 'cancelled', 'no longer exists'],
  ['is archived, whatever else is wrong', { ...session('archived'), ...outdated }, 'cancelled', 'never wakes'],
  ['is a person’s', session('idle', 'person'), 'cancelled', 'never assigns work'],
  ['waits for an answer', session('waiting'), 'cancelled', 'paused until'],
  ['has other permissions now', { ...session('idle'), ...outdated }, 'failed', 'permissions changed'],
  ['has permissions that nobody knows', session('idle'), 'failed', 'cannot revalidate'],
])('a run does not begin whose session %s', async (_what, guards, status, reason) => {
  expect(await evaluateScheduledRunGuards({ sessionId: 's1', permissions, guards })).toEqual({
    allowed: false,
    status,
    reason: expect.stringContaining(reason),
  })
  // With neither a session nor a permission snapshot, no guard is consulted, so the same guards
  // let the run begin.
  expect(await evaluateScheduledRunGuards({ guards })).toEqual({ allowed: true })
})
