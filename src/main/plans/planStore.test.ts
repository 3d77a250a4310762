/*
 * Runs PlanStore against real files in the data folder of a test base, and checks both its answers
 * and what it leaves on the disk. Edits built by `add` and `set` go in through `plan` as an
 * agent's or through `userEdit` as a person's, and are read back with `getPlan` or `getRevisions`.
 * A second store on the same folder starts with an empty cache, so its answers come from the
 * files. Where times matter, a test passes its own `now` and moves it between the steps, whose
 * order therefore counts.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { PLAN_FULL_REVISIONS, reopenTasks } from './planHistory.ts'
import { PlanStore } from './planStore.ts'

/**
 * Title, status and type are what the store demands of a new item. `fields` is spread last and so
 * replaces these defaults, as in `add('early', { status: 'done' })`.
 */
const add = (id: string, fields: Partial<PlanEdit> = {}): PlanEdit => ({
  op: 'add',
  id,
  title: id,
  status: 'pending',
  type: 'task',
  ...fields,
})
const set = (id: string, fields: Partial<PlanEdit>): PlanEdit => ({ op: 'update', id, ...fields })

/**
 * The helpers share the key 's', so its file is s.json and its pictures are in s.pictures. `plan`
 * makes one revision of all the edits it is given, however many they are.
 */
function openStore() {
  const base = openTestBase()
  const store = new PlanStore(base)
  const folder = join(base.dataDir, 'plans')
  return {
    base,
    store,
    folder,
    file: join(folder, 's.json'),
    plan: (...edits: PlanEdit[]) => store.update('s', () => edits),
  }
}

test('two processes each add 50 tasks to one plan, which then has 100', async () => {
  const { base, store } = openStore()
  // Separate processes share no memory and no cache, so only the lock on the file keeps one from
  // overwriting what the other has just added. Values are put in with JSON.stringify to become
  // valid string literals.
  const script = `
    const { PlanStore } = await import(${JSON.stringify(import.meta.resolve('./planStore.ts'))})
    const log = { info() {}, error() {} }
    const store = new PlanStore({ dataDir: ${JSON.stringify(base.dataDir)}, log, now: Date.now })
    const type = 'task', status = 'pending'
    for (let n = 0; n < 50; n++) {
      const id = process.argv[1] + n
      await store.update('s', () => [{ op: 'add', id, title: id, type, status }])
    }`
  // With `-e`, the first argument after the script is `process.argv[1]`. The ids thus run from a0
  // to a49 and from b0 to b49, and never collide.
  const run = (name: string) => promisify(execFile)(process.execPath, ['--input-type=module', '-e', script, name])
  await Promise.all([run('a'), run('b')])
  // Revisions count from 0, so the hundredth change has the number 99.
  expect(store.getPlan('s')).toMatchObject({ currentRevision: 99, revisionCount: 100 })
  expect(new Set(store.getPlan('s').items.map(({ id }) => id)).size).toBe(100)
})

test('older revisions keep what has changed, and the newest ones all that they had', async () => {
  const { base, store, plan } = openStore()
  await plan(add('a'), add('dropped'))
  await store.userEdit('s', [{ op: 'remove', id: 'dropped' }])
  // Makes as many revisions as keep their items. That pushes revisions 0 and 1 out of the range
  // and leaves revision 2, with the note '0', as the oldest full one.
  for (let count = 0; count < PLAN_FULL_REVISIONS; count++) await plan(set('a', { note: `${count}` }))
  const revisions = new PlanStore(base).getRevisions('s')
  expect(revisions.map(({ revision }) => revision)).toEqual(revisions.map((_, index) => index))
  expect(revisions.slice(0, 3)).toMatchObject([
    { itemsTrimmed: true, items: [], changes: { added: 2, changed: 0, removed: 0, taskIds: ['a', 'dropped'] } },
    { itemsTrimmed: true, source: 'user', changes: { removed: 1, taskIds: ['dropped'] } },
    { items: [{ id: 'a', note: '0' }] },
  ])
})

test('work that is taken back opens the tasks again that it has finished, and no others', async () => {
  let now = 1
  const store = new PlanStore({ ...openTestBase(), now: () => now })
  await store.update('s', () => [add('early', { status: 'done' }), add('begun', { status: 'in_progress' }), add('own')])
  now = 2
  const work = [
    set('early', { note: 'Seen' }),
    set('begun', { status: 'done' }),
    set('own', { note: 'Look' }),
    add('new', { status: 'done' }),
  ]
  await store.update('s', () => work)
  // Has the same timestamp as the agent's work, so time alone cannot tell the two apart.
  await store.userEdit('s', [set('own', { status: 'done' })])
  // `begun` returns to the status it had at time 1, and `new`, which did not exist then, to
  // pending. `early` was done before time 2 and `own` was finished by the person, so neither is
  // named.
  expect(reopenTasks(store.getRevisions('s'), now)).toEqual([
    set('begun', { status: 'in_progress' }),
    set('new', { status: 'pending' }),
  ])
})

test.each<[string, PlanEdit[], string]>([
  ['a known id', [add('b'), add('a')], 'already exists'],
  ['an unknown item', [add('b'), set('x', { note: 'y' })], 'no item with that id'],
  ['an item without a title', [add('b'), { op: 'add', id: 'x' }], 'requires title, status and type'],
  ['a removal', [add('b'), { op: 'remove', id: 'a' }], 'Only the user'],
  ['the release of a field', [add('b'), set('a', { unpin: ['title'] })], 'only a user edit can unpin'],
  ['an unknown dependency', [add('b', { dependsOn: ['x'] })], '"b" depends on unknown task(s): x'],
  ['a cycle', [add('b', { dependsOn: ['a'] }), set('a', { dependsOn: ['b'] })], 'dependency cycle: a → b → a'],
])('an agent that brings in %s changes nothing', async (_, edits, reason) => {
  const { store, plan } = openStore()
  await plan(add('a'))
  await expect(plan(...edits)).rejects.toThrow(reason)
  // `toMatchObject` also compares the length of arrays, so a `b` left over from a batch that
  // failed halfway would show here.
  expect(store.getPlan('s')).toMatchObject({ revisionCount: 1, items: [{ id: 'a' }] })
})

test('a task says when it was begun and finished, whoever does so, and no longer once it is opened again', async () => {
  let now = 1
  const store = new PlanStore({ ...openTestBase(), now: () => now })
  const read = () => store.getPlan('s').items.map(({ startedAt, completedAt }) => [startedAt, completedAt])
  await store.update('s', () => [add('a'), add('b', { status: 'done' })])
  now = 2
  await store.update('s', () => [set('a', { status: 'in_progress' }), set('b', { note: 'Seen' })])
  now = 3
  await store.userEdit('s', [set('a', { status: 'done' }), set('b', { status: 'pending' })])
  // `a` was begun at 2 and done at 3. `b` was done from the start, and opening it again at 3
  // leaves it neither time.
  expect(read()).toEqual([
    [2, 3],
    [undefined, undefined],
  ])
  const others = { dependsOn: [], origin: 'planned' }
  const tasks = [
    { id: 'a', title: 'a', status: 'in_progress', ...others },
    { id: 'b', title: 'b', status: 'done', ...others },
  ] as const
  now = 4
  // The callback says that the tasks are not outdated. If it answered true, `followTasks` would
  // return before reading the plan.
  await store.followTasks('s', tasks, () => false)
  // Going back to in_progress clears the end of `a` but keeps its start at 2. `b` goes straight
  // from pending to done, so it gets an end and no start.
  expect(read()).toEqual([
    [2, undefined],
    [undefined, 4],
  ])
})

test('what a person removes leaves its children, and nothing waits for it', async () => {
  const { store, plan } = openStore()
  await plan(add('a'), add('b', { parentId: 'a', dependsOn: ['a'] }))
  const { items } = await store.userEdit('s', [{ op: 'remove', id: 'a' }])
  expect(items).toMatchObject([{ id: 'b', parentId: '', dependsOn: [] }])
  // A removal is a revision of its own, so revision 0 still has `a` and the links to it.
  expect(store.getRevisions('s')[0]?.items).toMatchObject([{ id: 'a' }, { parentId: 'a', dependsOn: ['a'] }])
})

test('a picture is on the disk once, and goes with the last revision that shows it', async () => {
  const { store, plan, folder } = openStore()
  const picture = `data:image/png;base64,${'QUJD'.repeat(1000)}`
  const listPictures = () => readdirSync(join(folder, 's.pictures'))
  await store.userEdit('s', [add('a', { images: [picture, picture] })])
  await plan(add('b'))
  expect(store.getPlan('s').items[0]?.images).toEqual([picture, picture])
  // The picture is 4,022 characters long (22 of prefix and 4 × 1000), so a shorter file cannot
  // contain it and must refer to it by name.
  expect(readFileSync(join(folder, 's.json'), 'utf8').length).toBeLessThan(picture.length)
  expect(listPictures()).toHaveLength(1)

  await store.userEdit('s', [set('a', { images: [] })])
  // The first two revisions still show the picture after it is taken from the item. It can go once
  // newer revisions have pushed them out of those that keep their items.
  for (let count = 0; count < PLAN_FULL_REVISIONS; count++) await plan(set('b', { note: `${count}` }))
  expect(listPictures()).toEqual([])
})

test('a damaged plan never passes for an empty one, until a person starts it anew', async () => {
  const { base, store, plan, file, folder } = openStore()
  await plan(add('a'))
  writeFileSync(file, '{"revisions": [{')
  const copy = `${file}.corrupt-0`
  expect(() => store.getPlan('s')).toThrow('is not valid JSON')
  // The first read has moved the broken file aside. From then on the file is missing, and the copy
  // beside it is what tells a damaged plan from one that never existed.
  for (const reader of [store, new PlanStore(base)]) expect(() => reader.getPlan('s')).toThrow(copy)
  await expect(plan(add('b'))).rejects.toThrow(copy)
  expect(readdirSync(folder)).toEqual(['s.json.corrupt-0'])

  expect(await store.startAnew('s')).toMatchObject({ items: [], revisionCount: 0 })
  await plan(add('b'))
  // The plan is sound by now, so a second new beginning must leave `b` alone.
  expect(await store.startAnew('s')).toMatchObject({ items: [{ id: 'b' }] })
  expect(readFileSync(copy, 'utf8')).toBe('{"revisions": [{')

  // This is valid JSON with a malformed revision. Reading it throws but does not move the file, so
  // `startAnew` has to set it aside itself, as the second copy.
  writeFileSync(file, '{"revisions": [{ "revision": 0 }]}')
  expect(() => store.getPlan('s')).toThrow('Plan revision #0')
  expect(await store.startAnew('s')).toMatchObject({ items: [] })

  // The person has removed the first copy.
  writeFileSync(file, '{')
  expect(() => store.getPlan('s')).toThrow('is not valid JSON')
  rmSync(copy)
  // Copies 1 and 2 are left, and the newer one is named.
  expect(() => store.getPlan('s')).toThrow('.corrupt-2')

  await store.deletePlan('s')
  await store.deletePlan('s')
  // The copies have to be gone too, or `getPlan` would throw instead of answering an empty plan.
  expect([readdirSync(folder), store.getPlan('s').revisionCount]).toEqual([[], 0])
})

test('a damaged plan can be mended and put back after a new beginning, with its pictures', async () => {
  const { store, plan, file, folder } = openStore()
  const images = ['data:image/png;base64,QUJD', 'data:image/png;base64,REVG']
  await store.userEdit('s', [add('a', { images })])
  const text = readFileSync(file, 'utf8')
  writeFileSync(file, text.slice(0, -1))
  await store.startAnew('s')
  // This plan shows no pictures, yet its write must not delete those of `a`: `#write` skips the
  // cleanup as long as a damaged copy exists.
  await plan(add('b'))
  writeFileSync(file, text)
  expect(store.getPlan('s').items).toMatchObject([{ id: 'a', images }])

  // A picture whose file is gone is left out, and the rest of the plan still loads.
  const [lost = ''] = readdirSync(join(folder, 's.pictures'))
  rmSync(join(folder, 's.pictures', lost))
  expect(store.getPlan('s').items[0]?.images).toHaveLength(1)
})

test('a plan that cannot be read at the moment stays where it is', async () => {
  const { store, plan, file } = openStore()
  await plan(add('a'))
  const text = readFileSync(file)
  rmSync(file)
  // A folder in the file's place makes reading fail with EISDIR. That is no damage, so `startAnew`
  // passes the error on instead of replacing the plan.
  mkdirSync(file)
  await expect(plan(add('b'))).rejects.toThrow('EISDIR')
  await expect(store.startAnew('s')).rejects.toThrow('EISDIR')
  rmSync(file, { recursive: true })
  writeFileSync(file, text)
  expect(store.getPlan('s').items).toHaveLength(1)
  // Keys become file names, so one that could lead out of the folder is refused before anything is
  // read.
  expect(() => store.getPlan('../s')).toThrow('Invalid sessionId for PlanStore: "../s"')
})
