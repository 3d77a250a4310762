/*
 * Checks that a lent folder vanishes with its work, and that the first loan clears what dead
 * processes left.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { withTemporaryFolder } from './temporaryFolder.ts'

test('a folder goes with the work, and what killed processes have left goes, too', async () => {
  // No process has this number.
  const left = join(tmpdir(), 'loomdesk-work-2147483647-a')
  mkdirSync(left)
  const folder = await withTemporaryFolder(async (lent) => {
    expect(existsSync(lent)).toBe(true)
    return lent
  })
  expect([dirname(folder), existsSync(folder)]).toEqual([tmpdir(), false])
  // The loan does not wait for this clearing, which may end later.
  await expect.poll(() => existsSync(left)).toBe(false)
})
