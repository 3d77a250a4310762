/*
 * Compares the readers of checkpoint metadata on the same kind of input: the snapshot and history
 * readers normalize loose entries, whereas `readCheckpointMetadata` accepts stored ones only in
 * their exact form.
 */
import { expect, test } from 'vitest'
import { readCheckpointMetadata, readCheckpointSnapshot, readSessionCheckpointHistory } from './checkpointReaders.ts'

/**
 * Padded and with numbers as strings, it comes out as `refs/a`, 5 and 2, without `kind`. Of the
 * five entries in the list below, one remains and also becomes `latest`.
 */
const entry = { ref: ' refs/a ', createdAt: '5', runCount: '2', kind: 'tree' }

test.each([
  ['no checkpoint', {}, undefined, 0],
  ['none yet', { checkpointEnabled: true }, { enabled: true, history: [] }, 0],
  [
    'entries that only some programs write',
    { checkpoint: { history: [entry, null, [], { ref: '' }, { ...entry, runCount: 1.5 }] } },
    { latest: { ref: 'refs/a', createdAt: 5, runCount: 2 }, history: [{ ref: 'refs/a', createdAt: 5, runCount: 2 }] },
    1,
  ],
  ['a damaged list', { checkpointEnabled: 1, checkpoint: { history: {} } }, undefined, 0],
])('%s', (_, metadata, view, usable) => {
  expect(readCheckpointSnapshot(metadata)).toStrictEqual(view)
  expect(readSessionCheckpointHistory({ metadata })).toHaveLength(usable)
})

test('a program finds what it has written itself as it was', () => {
  const stored = { ref: 'refs/a', createdAt: 5, runCount: 2, own: true }
  const checkpoint = { latest: stored, history: [entry, stored] }
  expect(readCheckpointMetadata({ checkpoint })).toStrictEqual({ latest: stored, history: [stored] })
  // A loose entry is merely dropped from `history`, but as `latest` it voids the whole result.
  expect(readCheckpointMetadata({ checkpoint: { ...checkpoint, latest: entry } })).toBeUndefined()
})
