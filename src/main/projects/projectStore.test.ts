/*
 * Runs the store against real files under a fixed clock, so times can be compared exactly. The
 * tests also look into the folder themselves, where a project is "<id>.json" and its plans are
 * "<id>/plans.json". They cover writing, reading and removal, damaged content, ids that would lead
 * elsewhere, and a folder that cannot be written.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { newPlan, newProject } from './projects.fixture.ts'
import { ProjectStore } from './projectStore.ts'

const NOW = '2026-08-15T10:00:00.000Z'

function openStore() {
  const base = openTestBase({ now: () => Date.parse(NOW) })
  const folder = join(base.dataDir, 'projects')
  return { store: new ProjectStore(base), folder }
}

test('A copy says when it was taken, and is gone with all that belongs to it', () => {
  const { store, folder } = openStore()
  expect([store.listPlanIds(), store.readProject('a'), store.readSessionSnapshots('a')]).toEqual([
    [],
    undefined,
    undefined,
  ])
  for (const [id, organizationId] of Object.entries({ c: 'org1', b: 'org2', a: 'org1' })) {
    store.writeProject(newProject(id, { organizationId }), 'ana')
  }
  expect(store.readProject('a')).toEqual({ project: newProject('a'), readers: ['ana'], lastSyncedAt: NOW })

  const plans = [newPlan('p2', { updatedAt: 'later' }), newPlan('p1')]
  store.writeSessionSnapshots('a', plans, 'ana')
  // The version is built from sorted entries, so p1 leads there although the plans keep their
  // given order. The same plans in another order would give the same version.
  expect(store.readSessionSnapshots('a')).toEqual({
    plans,
    source: 'server',
    version: `p1:${NOW}|p2:later`,
    readers: ['ana'],
    lastSyncedAt: NOW,
  })
  expect(store.listPlanIds()).toEqual(['p2', 'p1'])
  // The second round finds nothing left and must not throw.
  for (let time = 0; time < 2; time++) store.removeProject('a')
  expect(readdirSync(folder).toSorted()).toEqual(['b.json', 'c.json'])
  expect(existsSync(join(folder, 'a'))).toBe(false)
})

test('A damaged copy is never an empty project', () => {
  const { store, folder } = openStore()
  mkdirSync(join(folder, 'p1'), { recursive: true })
  const path = join(folder, 'p1.json')
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text)

  write('p1.json', '{ not json')
  expect(() => store.readProject('p1')).toThrow(`Project file "p1" is not valid JSON (${path})`)
  // The unreadable text is kept beside the original path, so the damage can still be examined.
  expect(readFileSync(`${path}.corrupt-0`, 'utf8')).toBe('{ not json')

  write('p1.json', JSON.stringify({ project: newProject('p1') }))
  expect(() => store.readProject('p1')).toThrow('is missing "lastSyncedAt"')
  // Gets past the metadata check although it names no readers, so a copy without them still
  // counts. Only the project itself fails here.
  write('p1.json', JSON.stringify({ project: { id: 'p1' }, lastSyncedAt: NOW }))
  expect(() => store.readProject('p1')).toThrow(`is malformed (${path})`)
  write('p1/plans.json', JSON.stringify({ plans: [], lastSyncedAt: NOW }))
  expect(() => store.readSessionSnapshots('p1')).toThrow('is missing metadata')
})

// Ids become file and folder names: "" and "." would mean the folder of all projects, and ".." its
// parent. "a..b" is refused too, because two dots in a row are enough.
test.each(['', '.', '..', 'a/b', String.raw`a\b`, 'a..b'])('"%s" names no folder of a project', (id) => {
  const { store, folder } = openStore()
  store.writeProject(newProject('kept'), 'ana')
  expect(() => store.removeProject(id)).toThrow('Invalid project id')
  expect(existsSync(folder)).toBe(true)
})

test('What the service says counts also where no copy can be kept', () => {
  const { store, folder } = openStore()
  // A plain file takes the place of the folder, so no copy can be written below it. The caller
  // must still get the value that would have been stored.
  writeFileSync(folder, 'no folder')
  expect(store.writeProject(newProject('a'), 'ana')).toMatchObject({ project: { id: 'a' } })
  expect(store.writeSessionSnapshots('a', [newPlan('p')], 'ana')).toMatchObject({ plans: [{ id: 'p' }] })
})
