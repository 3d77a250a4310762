/*
 * Checks that opening starts over when the file is replaced between the open and the comparison.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { openJudgedFile } from './openJudgedFile.ts'

test('a file can be read that somebody saves in that moment', async () => {
  const path = join(useFolder(), 'a.txt')
  writeFileSync(path, 'old')
  let looks = 0
  const { handle } = await openJudgedFile(() => {
    // The first time it is opened, and the second time it is compared.
    if (++looks === 2) writeFileAtomic(path, 'new')
    return path
  })
  // The first handle holds the old file while the path names the new one, so it is closed. Looks 3
  // and 4 agree.
  expect(await handle.readFile('utf8')).toBe('new')
  await handle.close()
})
