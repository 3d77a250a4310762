/*
 * Tests how long the output of a background job stays on disk and what lets it go. A helper
 * registers one output under a clock that is set by hand, so that grace times pass without
 * waiting. In the first test the order matters, since each step builds on the state before it.
 */
import { existsSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createLifecycleMetadata, RevisionConflictError } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { BackgroundOutputLifecycle } from './outputLifecycle.ts'

function openOutput(limits = { graceMs: 100, terminalEvidenceMs: 10 }) {
  const folder = useFolder()
  const logPath = join(folder, 'combined.log')
  const result = join(folder, 'result.json')
  // Three files of six bytes each, of which the cleanup counts 12 bytes.
  for (const path of [logPath, `${logPath}.0`, result]) writeFileSync(path, 'hello\n')
  const clock = { now: 1000 }
  // Reads the clock at each call, so a test moves time by setting clock.now.
  const outputs = new BackgroundOutputLifecycle({ limits, now: () => clock.now })
  const output = { jobId: 'job', sessionId: 'chat', logPath, createdAt: 1000, sidecarPaths: [result] }
  outputs.register(output)
  return { outputs, output, clock, folder }
}

test('an output stays as long as its job runs, somebody reads it, or it is young', () => {
  const { outputs, output, clock, folder } = openOutput()
  expect(outputs.evict('job', 'expired')).toBe(false)
  outputs.markTerminal('job', 1000, 99_999)
  // A second end does not replace the first: terminalAt stays 1000, and graceUntil is 1000 + 100.
  expect(outputs.markTerminal('job', 5000)).toMatchObject({ terminalAt: 1000, graceUntil: 1100, tailBytes: 4000 })
  expect(outputs.evict('job', 'expired', 1005)).toBe(false)

  const lease = outputs.acquireLease('job', 'tool', 500)
  // This is past graceUntil at 1100, so only the lease still holds the output.
  clock.now = 1200
  expect(outputs.cleanup()).toEqual({ inspected: 1, evicted: [], bytesBefore: 12, bytesAfter: 12 })
  // Registering the same job again answers its present state and does not start it afresh.
  expect(outputs.register(output).state).toBe('active-consumer')
  expect([outputs.releaseLease('job', lease), outputs.releaseLease('job', lease)]).toEqual([true, false])
  expect(outputs.register(output)).toMatchObject({ state: 'evictable', lastLifecycle: { reasonCode: 'expired' } })
  expect(outputs.cleanup()).toEqual({ inspected: 1, evicted: ['job'], bytesBefore: 12, bytesAfter: 0 })
  expect(existsSync(folder)).toBe(false)
  expect([outputs.evict('job', 'again'), outputs.evict('other', 'again')]).toEqual([true, false])
  expect(() => outputs.acquireLease('job', 'tool')).toThrow('background output is unavailable: job')
})

test('an output that was kept elsewhere goes as soon as it is no evidence any more', () => {
  const { outputs } = openOutput({ graceMs: 0, terminalEvidenceMs: 50 })
  outputs.markTerminal('job', 1000)
  outputs.archive('job', 1010)
  // The evidence time of 50 counts from the end at 1000, not from the archiving at 1010: 1049 is
  // too early, 1050 is enough.
  expect([outputs.evict('job', 'archived', 1049), outputs.evict('job', 'archived', 1050)]).toEqual([false, true])
})

test('what cannot be meant is refused', () => {
  const { outputs, output, folder } = openOutput()
  const link = join(folder, 'link.log')
  symlinkSync(output.logPath, link)
  expect(() => outputs.register({ ...output, jobId: 'other', logPath: link })).toThrow('cannot be a symlink')
  expect(() => outputs.register({ ...output, jobId: ' ' })).toThrow('ownership is required')
  expect(() => outputs.acquireLease('job', 'tool', 0)).toThrow('must be positive')
  expect(() => outputs.acquireLease('job', 'nobody' as 'tool')).toThrow('unknown background output consumer: nobody')
  expect(() => new BackgroundOutputLifecycle({ limits: { maxReadBytes: 0 } })).toThrow('at least one byte')
  expect(() => createLifecycleMetadata({ state: 'closed', cleanupBoundaryId: ' ' })).toThrow('cannot be empty')
  expect(createLifecycleMetadata({ state: 'failed', at: 1 })).toEqual({ state: 'failed', reasonCode: 'failed', at: 1 })
  // The first argument gives the expected revision, the second the received one and the name in
  // the message.
  expect(new RevisionConflictError({ resourceId: 'a', revision: 2 }, { resourceId: 'b', revision: 1 }).message).toBe(
    'Revision conflict for "b": expected 2, received 1.',
  )
})
