/*
 * Checks the design store against real files in a folder, and the accent colour functions on plain
 * texts. The set-up before each test renews the folder, the store, the list of reported ids and
 * the clock. Further stores opened on the same folder share that clock and list but nothing in
 * memory, so they play the part of other processes. Several tests compare digests before and after
 * a refused change to show that the file was not touched.
 */
import { copyFileSync, existsSync, readdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DesignScopeKind } from '@loomdesk/ipc/areas/artifacts'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { readDesignColor, withDesignColor } from './designColor.ts'
import { DesignStore } from './designStore.ts'

/**
 * The two places differ in all three ids, so a default made here for a folder, project or session
 * does not apply elsewhere.
 */
const here = { sessionId: 's1', projectId: 'p1', folderPath: '/work/shop' }
const elsewhere = { sessionId: 's2', projectId: 'p2', folderPath: '/work/other' }
/**
 * The styles hold "red" twice and "top:0" once, which gives the edit tests an ambiguous text and a
 * unique one.
 */
const layout = { template: '<b>{{contenido}}</b>', styles: 'a{color:red} b{color:red} i{top:0}' }

let dataDir: string
let store: DesignStore
let changes: string[]
let time: number

const open = () =>
  new DesignStore({
    dataDir,
    // Each reading is one millisecond later than the last, so no two timestamps are equal.
    now: () => time++,
    // Takes the first path only, which is enough because the store hands over one file at a time.
    moveToTrash: async ([path]) => renameSync(path!, join(dataDir, 'trashed')),
    onChange: (id) => void changes.push(id),
  })

beforeEach(() => {
  dataDir = useFolder()
  changes = []
  time = 0
  store = open()
})

const create = (name: string, scope: DesignScopeKind = 'global', isDefault = false) =>
  store.create({ name, scope, context: here, ...layout, isDefault })
const listDefaults = async () => {
  const { items } = await store.list()
  return items.filter(({ isDefault }) => isDefault).map(({ name }) => name)
}

test('the nearest default of a place is what its artifacts get, unless the person prefers another', async () => {
  for (const scope of ['global', 'folder', 'project', 'session'] as const) {
    // Looks before the default of this round exists, so it expects that of the round before. In
    // the first round the table has no entry for "global", and undefined matches the absent
    // design.
    expect((await store.effectiveFor(here))?.name).toBe(
      { folder: 'global', project: 'folder', session: 'project' }[scope as never],
    )
    await create(scope, scope, true)
  }
  // It has the nearest scope but no mark, so the session default still wins until the preference
  // names it.
  const other = await create('not a default', 'session')
  expect((await store.effectiveFor(here))?.name).toBe('session')
  expect((await store.effectiveFor(elsewhere))?.name).toBe('global')
  await store.setPreference({ designId: other.id })
  // Gives the colour alone: the design chosen one line earlier has to survive.
  await store.setPreference({ color: '#306450' })
  // A new store has to get both values from the disk.
  expect(open().preferences()).toEqual({ designId: other.id, color: '#306450' })
  expect((await store.effectiveFor(here))?.name).toBe('not a default')
  // The slash makes the id invalid, so no path outside the folder is tried.
  await expect(store.setPreference({ designId: '../preference' })).rejects.toThrow('No existe el diseño')
})

test('two processes that make two defaults at once leave one', async () => {
  const designs = await Promise.all(['a', 'b', 'c'].map((name) => create(name)))
  // Each call has its own store, so just the lock on the folder keeps them apart. All three
  // designs are global and compete for one mark.
  await Promise.all(designs.map(({ id }) => open().setDefault(id, true)))
  expect(await listDefaults()).toHaveLength(1)
})

test('a change that fails leaves the default its mark', async () => {
  const { id, digest } = await create('first', 'global', true)
  // It asks to be the default but has no slot. It has to fail before "first" loses its mark.
  const broken = {
    name: 'x',
    scope: 'global',
    context: here,
    template: 'no slot',
    styles: '',
    isDefault: true,
  } as const
  await expect(store.create(broken)).rejects.toThrow('has no {{contenido}} slot')
  const second = await create('second')
  // This gives the second design a new digest, so the one in second.digest is out of date for the
  // next call.
  await store.update(second.id, { name: ' renamed ' })
  await expect(store.setDefault(second.id, true, second.digest)).rejects.toMatchObject({ code: 'conflict' })
  expect(await listDefaults()).toEqual(['first'])
  expect((await store.read(id)).item.digest).toBe(digest)
})

test('a design goes to places that it knows, and loses its mark where there is a default', async () => {
  await create('global', 'global', true)
  const { id, fileName } = await create('moved', 'project', true)
  // There is a global default already, so the design arrives without its mark. The file name
  // stays, as it comes from the id.
  expect(await store.setScope(id, 'global')).toMatchObject({ isDefault: false, fileName, scope: { kind: 'global' } })
  expect(await listDefaults()).toEqual(['global'])

  const copy = await store.copy(undefined, 'Mine', '#ab493f')
  // A copy of a built-in design starts without any ids, so it knows no place but the global one.
  expect(copy.availableScopes).toEqual(['global'])
  expect(readDesignColor((await store.read(copy.id)).parts.styles)).toBe('#ab493f')
  await expect(store.setScope(copy.id, 'project')).rejects.toThrow('No se puede usar el ámbito project: ')
  // The given context supplies all three ids. The design remembers them, which opens all four
  // kinds of scope.
  const moved = await store.setScope(copy.id, 'project', { context: elsewhere })
  expect(moved.scope).toEqual({ kind: 'project', ...elsewhere })
  expect(moved.availableScopes).toEqual(['global', 'folder', 'project', 'session'])
})

test.each([
  [{}, 'Nada que cambiar'],
  [{ styles: '', stylesEdits: [{ find: 'a', replace: 'b' }] }, 'estilos enteros o reemplazos'],
  [{ stylesEdits: [{ find: 'blue', replace: '' }] }, 'stylesEdits[0]: no aparece "blue"'],
  [{ stylesEdits: [{ find: 'red', replace: '' }] }, 'stylesEdits[0]: aparece 2 veces'],
  [{ templateEdits: [{ find: '{{contenido}}', replace: '' }] }, 'has no {{contenido}} slot'],
  [{ removeAssets: ['a.png'] }, 'El diseño no tiene el asset "a.png"'],
])('the change %j is refused', async (change, reason) => {
  const { id, digest } = await create('x')
  await expect(store.update(id, change)).rejects.toThrow(reason)
  expect((await store.read(id)).item.digest).toBe(digest)
})

test('edits replace what they find as it stands', async () => {
  const { id } = await create('x')
  // As a replacement pattern, "$&" would put "red" back. The result has to hold those two
  // characters as they are.
  const stylesEdits = [
    { find: 'red', replace: '$&', all: true },
    { find: 'top:0', replace: 'top:1' },
  ]
  await store.update(id, { stylesEdits, assets: [{ name: 'a.png', bytes: Uint8Array.of(1) }] })
  const { item, parts } = await store.read(id)
  expect(parts.styles).toBe('a{color:$&} b{color:$&} i{top:1}')
  expect(item.assets).toEqual(['a.png'])
})

test('unreadable files are named, and the others are there', async () => {
  const { id, fileName } = await create('sound')
  // One creation reports one id and leaves nothing in the folder but the package.
  expect([changes, readdirSync(store.directory)]).toEqual([[id], [fileName]])
  // The copy still holds the id of the original, which no longer matches its file name.
  copyFileSync(join(store.directory, fileName), join(store.directory, 'copy.loomdesign'))
  writeFileSync(join(store.directory, 'text.loomdesign'), 'text')
  const { items, invalid } = await store.list()
  expect(items.map(({ name }) => name)).toEqual(['sound'])
  expect(invalid.map((file) => file.fileName).toSorted()).toEqual(['copy.loomdesign', 'text.loomdesign'])

  await expect(store.delete(id, 'old')).rejects.toMatchObject({ code: 'conflict' })
  await store.delete(id)
  expect(existsSync(join(dataDir, 'trashed'))).toBe(true)
  await expect(store.read(id)).rejects.toMatchObject({ code: 'not_found' })
})

test('styles have one chosen colour at a time', () => {
  const once = withDesignColor(layout.styles, '#245b91')
  // The second colour takes the place of the first, as if the first had never been set.
  expect(withDesignColor(once, '#98631b')).toBe(withDesignColor(layout.styles, '#98631b'))
  expect(withDesignColor(once, null)).toBe(layout.styles)
  expect(readDesignColor(`:root { --loom-accent : #AABBCC ; }`)).toBe('#aabbcc')
})
