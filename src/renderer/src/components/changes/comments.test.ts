/*
 * Takes one added line through drafting, saving and listing, and checks where the saved comment
 * turns up. The bridge answers in place of the main process: its handler records what
 * `saveComment` sends, and `rowsWith` feeds that record back into `listChangeRows`.
 */
import type { LineComment } from '@loomdesk/ipc/areas/comment'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type ChangeRow, listChangeRows } from './changeRows.ts'
import type { Changes } from './changesOf.ts'
import { createCodePart } from './codePart.ts'
import { openComment, saveComment, writeComment } from './commentDrafts.ts'
import { parseUnifiedDiff } from './parseUnifiedDiff.ts'

test('A comment stays with the line that the person has read when an agent puts another one in its place', async () => {
  let comment: LineComment | undefined
  bridge.answer({
    'session:artifactComment': ({ file, line, body: summary, code }) => {
      comment = { artifactId: 'a', file, line, summary, code, status: 'open' }
      return { artifactId: 'a', findings: [comment] }
    },
  })
  // Reads `comment` when it is called, so the same function lists rows without a comment before
  // the save and with it afterwards.
  const rowsWith = (text: string): ChangeRow[] => {
    const [diff] = parseUnifiedDiff(`diff --git a/a.ts b/a.ts\n--- a/a.ts\n+++ b/a.ts\n@@ -0,0 +1 @@\n+${text}\n`)
    const parts = [{ start: 0, code: createCodePart('a.ts', []) }]
    const changes: Changes = {
      hasRepository: true,
      files: [{ path: 'a.ts', kind: 'added', added: 1, removed: 0 }],
      diffs: new Map([['a.ts', { ...diff!, parts }]]),
    }
    return listChangeRows(changes, new Set(), comment ? [comment] : [])
  }
  const row = rowsWith('old').find(({ kind }) => kind === 'line')
  if (row?.kind !== 'line') throw new Error('There is no line.')
  openComment('s', row.key, row.line)
  writeComment('s', row.key, 'Why?')
  await saveComment('s', row.key, row.file)
  expect(comment).toMatchObject({ line: 1, code: 'old', summary: 'Why?' })
  expect(rowsWith('old').map(({ kind }) => kind)).toEqual(['file', 'line'])
  expect(rowsWith('new').map(({ kind }) => kind)).toEqual(['comment', 'file', 'line'])
})
