/*
 * Checks the file index on real folders: which files a list holds, how long it is reused, and what
 * happens when listing fails. Each test gets a folder from `beforeEach`, fills it with `write` and
 * asks `getFileIndex`, or the worker client directly. Results are compared sorted, since no order
 * is promised. A new folder matters because the index remembers lists by path for as long as the
 * module lives.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, symlink, unlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { FileIndexWorkerClient } from './fileIndexWorkerClient.ts'
import { getFileIndex, watchIndexedFolders } from './index.ts'

let root: string

beforeEach(() => {
  root = useFolder()
})

async function write(...paths: string[]): Promise<void> {
  for (const path of paths) {
    await mkdir(dirname(join(root, path)), { recursive: true })
    await writeFile(join(root, path), '')
  }
}

test('a folder lists what a person works on, by the exact names', async () => {
  await write('a.ts', 'deep/er/b c.ts', ' blank ', '.env', '.git/HEAD', 'ignored/x.ts')
  await writeFile(join(root, '.gitignore'), 'ignored\n')
  // Following this link would list the whole file system. The expected list lacks the link itself
  // as well, since it is no regular file.
  await symlink('/', join(root, 'outside'))
  expect((await getFileIndex(root)).toSorted()).toEqual([' blank ', '.env', '.gitignore', 'a.ts', 'deep/er/b c.ts'])
})

test('packages that a new project installs do not bury its own files', async () => {
  await write('a.ts', 'web/b.ts', 'node_modules/x/x.ts', 'web/node_modules/x/x.ts', '.venv/lib/x.py', 'build/x.ts')
  expect((await getFileIndex(root)).toSorted()).toEqual(['a.ts', 'build/x.ts', 'web/b.ts'])

  // From then on, it is the project that says what belongs to it.
  await writeFile(join(root, '.gitignore'), '/node_modules\nbuild\n.venv\n')
  // The first list is younger than the default 3000 ms and not empty, so without `ttlMs: 0` it
  // would come back unchanged.
  const files = await getFileIndex(root, { ttlMs: 0 })
  // The leading slash ties `/node_modules` to the top folder, so the one below `web` is listed
  // now.
  expect(files.toSorted()).toEqual(['.gitignore', 'a.ts', 'web/b.ts', 'web/node_modules/x/x.ts'])
})

test('the ignore files of folders above count in a repository that holds the project', async () => {
  const project = join(root, 'home', 'project')
  const list = async () => (await getFileIndex(project, { ttlMs: 0 })).toSorted()
  await write('home/project/a.ts', 'home/project/build/x.ts')
  await writeFile(join(root, 'home', '.gitignore'), '*')
  // No repository holds the project yet, so the "*" above it has no effect.
  expect(await list()).toEqual(['a.ts', 'build/x.ts'])

  // People keep the settings in their home like this, each added by hand.
  execFileSync('git', ['init', '-q', join(root, 'home')])
  expect(await list()).toEqual(['a.ts', 'build/x.ts'])
  await writeFile(join(root, 'home', '.gitignore'), 'build')
  expect(await list()).toEqual(['a.ts'])

  await writeFile(join(root, 'home', '.gitignore'), '*')
  execFileSync('git', ['init', '-q', project])
  // The project is now a repository of its own, which ends the reach of the ignore file in `home`.
  expect(await list()).toEqual(['a.ts', 'build/x.ts'])
  expect(await getFileIndex(join(project, 'build'))).toEqual(['x.ts'])
})

test('a list is kept for a moment, unless it is empty or a new one is asked for', async () => {
  expect(await getFileIndex(root)).toEqual([])
  await write('a')
  expect(await getFileIndex(root)).toEqual(['a'])
  await write('b')
  expect(await getFileIndex(root)).toEqual(['a'])
  // Both calls reach `#pending` before either listing can finish, so the second joins the first.
  // `toBe` proves it: both get the same array.
  const [first, second] = await Promise.all([getFileIndex(root, { ttlMs: 0 }), getFileIndex(root, { ttlMs: 0 })])
  expect(first).toHaveLength(2)
  expect(second).toBe(first)
})

test('a listing that failed is tried again', async () => {
  const folder = join(root, 'loop')
  // The link points to itself, so opening it ends in ELOOP, which is not among the errors that a
  // walk skips.
  await symlink('loop', folder)
  await expect(getFileIndex(folder)).rejects.toThrow('ELOOP')
  await unlink(folder)
  await write('loop/a')
  expect(await getFileIndex(folder)).toEqual(['a'])
})

test('without ripgrep a worker thread lists the files, and says why it cannot', async () => {
  await write('a', 'deep/b', 'node_modules/c')
  await symlink('loop', join(root, 'loop'))
  const client = new FileIndexWorkerClient()
  const [files, deepFiles] = await Promise.all([client.requestIndex(root), client.requestIndex(join(root, 'deep'))])
  expect(files?.toSorted()).toEqual(['a', 'deep/b'])
  expect(deepFiles).toEqual(['b'])
  await expect(client.requestIndex(join(root, 'loop'))).rejects.toThrow('ELOOP')

  // Nothing may be awaited between these two calls, or the worker could answer before it is
  // disposed of.
  const unanswered = client.requestIndex(root)
  client.dispose()
  await expect(unanswered).rejects.toThrow('File index worker disposed')
})

test('the list of a watched folder is kept until something comes or goes', async () => {
  const endWatch = vi.fn<() => void>()
  const watch = vi.fn<Parameters<typeof watchIndexedFolders>[0]>(() => endWatch)
  watchIndexedFolders(watch)
  // The watcher is module state and cannot be unset, so one that does nothing takes its place for
  // later tests.
  onTestFinished(() => watchIndexedFolders(() => () => {}))
  // Must come before the first `getFileIndex`, which starts the timer that forgets the folder.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())

  await write('a')
  await getFileIndex(root)
  const tell = watch.mock.lastCall![1]
  tell('rescan')
  expect(await getFileIndex(root)).toEqual(['a'])
  await write('b')
  await vi.advanceTimersByTimeAsync(60_000)
  // New contents do not alter a list of names, so "b" stays unknown even after a minute, far
  // beyond the 3000 ms.
  tell([{ path: 'a', kind: 'changed' }])
  expect(await getFileIndex(root)).toEqual(['a'])
  tell([{ path: 'b', kind: 'added' }])
  expect(await getFileIndex(root)).toHaveLength(2)

  expect(endWatch).not.toHaveBeenCalled()
  // Each `getFileIndex` restarts the five minutes after which a folder is forgotten and its watch
  // ended. Ten minutes without a call exceed them.
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(endWatch).toHaveBeenCalledOnce()
})
