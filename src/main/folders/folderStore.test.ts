import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { FolderStore } from './index.ts'

let dataDir: string
beforeEach(() => void (dataDir = mkdtempSync(join(tmpdir(), 'folders-'))))
afterEach(() => rmSync(dataDir, { recursive: true }))

const paths = (store: FolderStore) => store.list().map(({ path }) => path)

test('folders that hold work enter the list once, and what a person removes stays away', async () => {
  const store = new FolderStore({ dataDir })
  await store.seedOnce(['/work/a', '/work/b', '/work/a/'])
  await store.remove('/work/b')
  await store.add('/work/c')
  await store.add('/work/a')
  expect(paths(store)).toEqual(['/work/a', '/work/c'])

  const later = new FolderStore({ dataDir })
  await later.seedOnce(['/work/a', '/work/b'])
  expect(paths(later)).toEqual(['/work/a', '/work/c'])
})

test('two windows that add a folder at the same moment both keep theirs', async () => {
  await Promise.all(['/x', '/y', '/z'].map((path) => new FolderStore({ dataDir }).add(path)))
  expect(paths(new FolderStore({ dataDir })).toSorted()).toEqual(['/x', '/y', '/z'])
})

test('a folder says where its documents lie, and refuses itself as the place', async () => {
  const store = new FolderStore({ dataDir })
  const folder = join(dataDir, 'project')
  mkdirSync(folder)
  await store.add(folder)
  expect(store.describe()).toEqual([{ path: folder, name: 'project', diskEmpty: true }])

  writeFileSync(join(folder, 'a.txt'), '')
  await store.setDocsPath(folder, './soporte/')
  expect(store.describe()).toEqual([{ path: folder, name: 'project', diskEmpty: false, docsPath: 'soporte' }])
  for (const place of [' ', '.', './']) {
    await expect(store.setDocsPath(folder, place)).rejects.toThrow('La carpeta de documentos')
  }
  await store.setDocsPath(folder, null)
  expect(store.describe()[0]).not.toHaveProperty('docsPath')
})
