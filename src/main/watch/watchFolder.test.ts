/*
 * Tests the folder watch on real folders, with real events from the system. `follow` gathers what
 * a listener is told, and the tests take turns between changing files and waiting for the reports.
 * Each wait empties the collection, so a later step sees only what has come since.
 */
import { execFileSync } from 'node:child_process'
import fs, { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { listUnwatchedFolders, watchFolder } from './index.ts'

/** Watches a folder, and answers what was told since the last question as "kind path". */
async function follow(folder: string) {
  const told = new Set<string>()
  const close = watchFolder(folder, (changes) => {
    if (changes === 'rescan') told.add('rescan')
    else for (const { kind, path } of changes) told.add(`${kind} ${path}`)
  })
  // Some tests close earlier themselves. A second call finds its listener gone and leaves a newer
  // watch of the same folder alone.
  onTestFinished(close)
  const expectTold = async (...expected: string[]) => {
    // Waits only until the expected reports are among those told. A test that allows no others
    // compares the returned list as well.
    await expect.poll(() => [...told]).toEqual(expect.arrayContaining(expected))
    const all = [...told]
    told.clear()
    return all
  }
  await expectTold('rescan')
  return { expectTold, close, told }
}

function write(root: string, ...paths: string[]): void {
  for (const path of paths) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), 'text')
  }
}

function refuseNextWatch(): void {
  const watch = vi.spyOn(fs, 'watch').mockImplementationOnce(() => {
    throw Object.assign(new Error('System limit for number of file watchers reached'), { code: 'ENOSPC' })
  })
  // `folderWatch.ts` imports `watch` by name, and such a binding sees the replaced function only
  // after this call. The same holds for the way back.
  syncBuiltinESMExports()
  onTestFinished(() => {
    watch.mockRestore()
    syncBuiltinESMExports()
  })
}

test('tells what comes, changes and goes, in folders that have just been made or moved here, too', async () => {
  const base = useFolder()
  const root = join(base, 'root')
  write(root, 'src/old.ts')
  write(base, 'elsewhere/deep/moved.ts')
  const { expectTold } = await follow(root)

  write(root, 'src/old.ts', 'new/deep/er/file.ts')
  await expectTold('changed src/old.ts', 'added new', 'added new/deep/er/file.ts')
  write(root, 'new/deep/er/file.ts')
  await expectTold('changed new/deep/er/file.ts')

  renameSync(join(base, 'elsewhere'), join(root, 'here'))
  await expectTold('added here/deep/moved.ts')
  renameSync(join(root, 'here'), join(root, 'there'))
  await expectTold('removed here', 'added there/deep/moved.ts')
  write(root, 'there/deep/moved.ts')
  // The exact list shows that no watcher from before the move still reports the file under `here`.
  expect(await expectTold('changed there/deep/moved.ts')).toEqual(['changed there/deep/moved.ts'])

  rmSync(join(root, 'there'), { recursive: true })
  write(root, 'there/other.ts')
  // Deletion and return fall into one collecting period of 50 ms. The removal is told first, so
  // that a listener drops the old content before it adds the new.
  expect(await expectTold('added there/other.ts')).toEqual(['removed there', 'added there', 'added there/other.ts'])

  rmSync(join(root, 'there'), { recursive: true })
  await expectTold('removed there')
})

test('leaves out history, installed packages and the folders that git ignores', async () => {
  const root = useFolder()
  execFileSync('git', ['init', '-q', root])
  write(root, 'node_modules/x/a.js', 'web/build/a.js')
  writeFileSync(join(root, '.gitignore'), 'build\nout/\n')
  const { expectTold } = await follow(root)
  write(root, 'node_modules/x/a.js', 'web/build/a.js', 'web/out/a.js', 'web/node_modules/y/a.js', '.git/x', 'web/a.ts')
  await expectTold('added web/a.ts')
  write(root, 'web/out/a.js', 'web/node_modules/y/a.js', 'web/a.ts')
  // `web/build` was there at the start, while `web/out` came later. Neither may report what
  // happens inside.
  expect(await expectTold('changed web/a.ts')).toEqual(['changed web/a.ts'])
})

test('a folder may vanish and come back while the system has no watchers left', async () => {
  const root = join(useFolder(), 'root')
  write(root, 'a/b.ts')
  const { expectTold } = await follow(root)
  // Set before the deletion, because the next folder to be watched is the root when the watch
  // begins anew.
  refuseNextWatch()
  rmSync(root, { recursive: true })
  await expectTold('rescan')
  expect(listUnwatchedFolders()).toEqual([root])
  write(root, 'a/b.ts')
  await expectTold('rescan')
  await expect.poll(listUnwatchedFolders).toEqual([])
  write(root, 'a/b.ts')
  expect(await expectTold('changed a/b.ts')).toEqual(['changed a/b.ts'])
})

test('says when the system has dropped events', async () => {
  const root = useFolder()
  const { expectTold } = await follow(root)
  // These writes never yield to the event loop, so their events arrive together and exceed the
  // 8000 at which all watches are renewed.
  for (let index = 0; index < 10_000; index++) writeFileSync(join(root, String(index)), 'text')
  write(root, 'behind/all.ts')
  await expectTold('rescan')
  write(root, 'behind/all.ts')
  expect(await expectTold('changed behind/all.ts')).toEqual(['changed behind/all.ts'])
})

test('all who listen to a folder share its watch, until the last one has left', async () => {
  const root = useFolder()
  const first = await follow(root)
  const second = await follow(root)
  first.close()
  write(root, 'a')
  await second.expectTold('added a')
  second.close()
  write(root, 'b')
  // The last listener has left, so this opens a new watch under the same key.
  const third = await follow(root)
  write(root, 'c')
  await third.expectTold('added c')
  // Once `c` has reached the third listener, a report to the closed ones would have come, too.
  expect([...first.told, ...second.told]).toEqual([])
})
