import { expect, test } from 'vitest'
import { readCheckpointSnapshot, readSessionCheckpointHistory } from './checkpointReaders.ts'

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
