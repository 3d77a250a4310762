/*
 * Checks the folder list on a real data directory: how it is seeded, how parallel changes combine,
 * how a folder is described and which events go out. Several stores on the same base stand for
 * separate windows or a later start, since what they share is the stored file.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { FolderStore, openFolders } from './index.ts'

let base: TestBase
beforeEach(() => void (base = openTestBase()))

const paths = (store: FolderStore) => store.list().map(({ path }) => path)

test('folders that hold work enter the list once, and what a person removes stays away', async () => {
  const store = new FolderStore(base)
  // The third path resolves to the first, so two folders enter.
  await store.seedOnce(['/work/a', '/work/b', '/work/a/'])
  await store.remove('/work/b')
  await store.add('/work/c')
  // This folder is already listed, so it keeps its place before the new one and is not doubled.
  await store.add('/work/a')
  expect(paths(store)).toEqual(['/work/a', '/work/c'])

  const later = new FolderStore(base)
  // The mark that seeding is done lies in the file, so a new store does not bring back the removed
  // folder.
  await later.seedOnce(['/work/a', '/work/b'])
  expect(paths(later)).toEqual(['/work/a', '/work/c'])
})

test('two windows that add a folder at the same moment both keep theirs', async () => {
  // Each store reads and writes for itself, so an addition based on an outdated list would drop
  // another. The order in which they finish is open, hence the sorting below.
  await Promise.all(['/x', '/y', '/z'].map((path) => new FolderStore(base).add(path)))
  expect(paths(new FolderStore(base)).toSorted()).toEqual(['/x', '/y', '/z'])
})

test('a folder says where its documents lie, and refuses itself as the place', async () => {
  const store = new FolderStore(base)
  const folder = join(base.root, 'project')
  mkdirSync(folder)
  await store.add(folder)
  expect(store.describe()).toEqual([{ path: folder, name: 'project', diskEmpty: true }])

  mkdirSync(join(folder, 'soporte'))
  // Normalizing removes the leading dot and the closing slash, which leaves "soporte".
  await store.setDocsPath(folder, './soporte/')
  const described = { path: folder, name: 'project', diskEmpty: false, docsPath: 'soporte' }
  // The documents of its projects are theirs, and artifacts have a list of their own.
  for (const name of ['proyects', 'artefactos']) mkdirSync(join(folder, 'soporte', name))
  // Both new directories belong to others and do not count, so hasDocuments is absent until a file
  // lies beside them.
  expect(store.describe()).toEqual([described])
  writeFileSync(join(folder, 'soporte', 'a.txt'), '')
  expect(store.describe()).toEqual([{ ...described, hasDocuments: true }])
  // The blank is trimmed to nothing and the other two normalize to the folder itself. Both
  // refusals begin with the same words.
  for (const place of [' ', '.', './']) {
    await expect(store.setDocsPath(folder, place)).rejects.toThrow('La carpeta de documentos')
  }
  await store.setDocsPath(folder, null)
  // Null removes the field instead of storing an empty value.
  expect(store.describe()[0]).not.toHaveProperty('docsPath')

  rmSync(folder, { recursive: true })
  // The missing directory still counts as empty, and isGone tells it from one that merely has no
  // entries.
  expect(store.describe()).toEqual([{ path: folder, name: 'project', diskEmpty: true, isGone: true }])
})

test('every interface hears of each change of the list', async () => {
  const invoke = connectWindow(openFolders({ ...base, listSessionFolders: () => [] }).channels)
  const path = '/work/a'
  await invoke('folder:add', { path })
  await invoke('folder:setDocsPath', { path, docsPath: 'docs' })
  await invoke('folder:setWorktreesPath', { path, worktreesPath: null })
  await invoke('folder:remove', { path })
  // Four changes give four equal events, and setting a path to null counts as one too.
  expect(base.events.map(({ kind, payload }) => [kind, payload])).toEqual(
    Array.from({ length: 4 }, () => ['folders-updated', { folderPath: path }]),
  )
})
