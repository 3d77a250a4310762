/*
 * Polls the target's size between event loop turns while 50 MB are copied, then checks that a
 * second copy fails, keeps the target and leaves no temporary file behind.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { copyNewFile } from './copyNewFile.ts'

test('nobody finds half a copy, and none takes the place of another file', async () => {
  const folder = useFolder()
  const [source, target] = [join(folder, 'source'), join(folder, 'target')]
  writeFileSync(source, Buffer.alloc(50_000_000))
  const copying = copyNewFile(source, target).then(() => 'copied')
  const sizes = new Set<number | undefined>()
  while ((await Promise.race([copying, nextTurn('copying')])) === 'copying') {
    sizes.add(statSync(target, { throwIfNoEntry: false })?.size)
  }
  // The last poll may or may not meet the finished copy, so the full size is allowed; a size of 0
  // or 20,000,000 would stay in the set and fail.
  sizes.delete(50_000_000)
  expect([...sizes]).toEqual([undefined])

  writeFileSync(target, 'mine')
  await expect(copyNewFile(source, target)).rejects.toMatchObject({ code: 'EEXIST' })
  expect([readFileSync(target, 'utf8'), readdirSync(folder).toSorted()]).toEqual(['mine', ['source', 'target']])
})
