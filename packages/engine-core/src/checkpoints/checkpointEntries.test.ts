/*
 * Stores three checkpoints in a session's metadata and reads them back against the whole list of
 * messages and a shortened one. The run counts must come from the messages that are left, not from
 * what was stored.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { addCheckpoint, findCheckpointForRun, readCheckpoints } from './checkpointEntries.ts'

const say = (id: string, fields: Partial<ProviderMessage> = {}): ProviderMessage => {
  return { id, role: 'user', content: id, ...fields }
}

test('a checkpoint stays with its message when the oldest ones are removed, and only messages that begin a run count', () => {
  const messages = [
    say('one'),
    say('result', { content: [{ type: 'tool_result', tool_use_id: 't', content: '' }] }),
    say('stopped', { metadata: { kind: 'recovery_notice' } }),
    say('summary', { metadata: { kind: 'compaction_summary' } }),
    say('reminder', { metadata: { internal: true } }),
    say('two'),
    say('goes on', { metadata: { kind: 'application', label: 'jobs.ended' } }),
    say('three'),
  ]
  // The index serves as the stored runCount: 0, 1 and 2. The damaged checkpoint has no history to
  // read, so the list starts empty, while the title stays.
  const metadata = ['one', 'two', 'three'].reduce<Record<string, unknown>>(
    (all, messageId, runCount) => addCheckpoint(all, { ref: messageId, createdAt: 0, runCount, messageId }),
    { title: 'Shop', checkpoint: 'damaged' },
  )
  expect(metadata).toMatchObject({ title: 'Shop', checkpointEnabled: true, checkpoint: { latest: { ref: 'three' } } })
  const list = (kept: ProviderMessage[]) => readCheckpoints(metadata, kept).map(({ ref, runCount }) => [ref, runCount])
  // 'three' was stored with 2 but reads as 3, because 'goes on' also begins a run.
  expect(list(messages)).toEqual([
    ['one', 0],
    ['two', 1],
    ['three', 3],
  ])
  // Without the first five messages 'one' is gone, and 'two' begins run 0.
  expect(list(messages.slice(5))).toEqual([
    ['two', 0],
    ['three', 2],
  ])
  const history = readCheckpoints(metadata, messages)
  // Run 2 has no checkpoint of its own, so it gets 'two' from run 1.
  expect([0, 2, 9].map((run) => findCheckpointForRun(history, run)?.ref)).toEqual(['one', 'two', 'three'])
})
