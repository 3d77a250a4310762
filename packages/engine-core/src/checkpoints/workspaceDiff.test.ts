/*
 * Tests comparison at two levels: through `Checkpoints`, from a taken state to finished entries,
 * and directly on `readTexts`, with limits small enough to follow by hand.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { createRepository } from '../../../../test/support/repository.ts'
import { openLoneCheckpoints } from './openLone.fixture.ts'
import { WorkspaceHistory } from './workspaceHistory.ts'

test('a comparison tells text from what is none, and what is gone from what is only too large to read', async () => {
  const root = useFolder()
  const files = { 'a.txt': 'one\r\ntwo\r\n', 'old.txt': 'old', same: 'same', empty: '', 'log.txt': 'short' }
  const { folder } = createRepository(join(root, 'project'), files)
  const write = (name: string, contents: string | Buffer) => writeFileSync(join(folder, name), contents)
  // The byte 0xff never occurs in UTF-8 and a zero byte rules out text as well, so this is binary.
  // It is written after the repository is made, yet the state taken below holds it.
  write('picture', Buffer.from([0xff, 0xd8, 0]))
  const checkpoints = openLoneCheckpoints(root, folder)
  // The state must be taken before the writes that follow, as it is the left side of the
  // comparison.
  await checkpoints.take('s')
  write('a.txt', 'one\r\nTWO\r\n')
  write('picture', Buffer.from([0xff, 0xd9, 0]))
  // One byte above the limit of 1024 * 1024. The file still exists on both sides, hence "modified"
  // and not "deleted".
  write('log.txt', 'x'.repeat(2 ** 20 + 1))
  write('new.txt', 'ñ')
  write('empty', '\n')
  rmSync(join(folder, 'old.txt'))

  const entries = await checkpoints.compare('s', 0)
  expect(
    entries.map(({ relativePath, change, leftContent, rightContent, leftOut }) => {
      // Where a reason for leaving out is given, it stands in for both texts, even if one side
      // could be read.
      return [relativePath, change, leftOut ?? [leftContent, rightContent]]
    }),
  ).toEqual([
    ['a.txt', 'modified', ['one\r\ntwo\r\n', 'one\r\nTWO\r\n']],
    ['empty', 'modified', ['', '\n']],
    ['log.txt', 'modified', 'large'],
    ['new.txt', 'added', ['', 'ñ']],
    ['old.txt', 'deleted', ['old', '']],
    ['picture', 'modified', 'binary'],
  ])
})

test('of very many changes, the first ones are read', async () => {
  const root = useFolder()
  const { folder, git } = createRepository(join(root, 'project'), { a: 'one', b: 'four', c: 'two', d: '6' })
  const ids = ['a', 'b', 'c', 'd'].map((name) => git('rev-parse', `HEAD:${name}`))
  const workspace = new WorkspaceHistory({ folder, sessionId: 's', root })
  // `a` brings the total to 3. `b` has 4 bytes, more than `maxBytes`; `c` would make 6, more than
  // 5. Neither adds to the total, so `d` still fits with 4: a skipped text does not end the
  // reading.
  const texts = await workspace.readTexts(ids, { maxBytes: 3, maxTotalBytes: 5 })
  expect(ids.map((id) => texts.get(id))).toEqual([
    { text: 'one' },
    { text: '', leftOut: 'large' },
    { text: '', leftOut: 'large' },
    { text: '6' },
  ])
})
