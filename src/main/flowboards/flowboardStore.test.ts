/*
 * Runs the board store against real files in a test folder and checks what callers get, and often
 * what the file itself holds afterwards. Two helpers set up each world: one gives a bare folder
 * with a store, the other also creates board `b` in project `p`. Tests then change the board
 * through `store`, write into its file by hand, or look at it through `reopen()`, which shares the
 * disk but no memory with the first store. Within a test the steps build on each other, since
 * revisions, staged deletions and damaged copies carry over from one line to the next.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { createEmptyDiagram, createNode, deleteNodes, updateNode } from '../../shared/flowboards/diagram.ts'
import { FlowboardRevisionConflictError, FlowboardStore } from './flowboardStore.ts'

const agent = { source: 'agent' } as const
const user = { source: 'user' } as const

/**
 * Builds the diagram by adding one box after the other to an empty one, so equal ids give diagrams
 * that can be compared with what the store answers.
 */
const draw = (...ids: string[]) =>
  ids.reduce((diagram, id) => createNode(diagram, { id, position: { x: 0, y: 0 } }).diagram, createEmptyDiagram())

/**
 * Repeats the path the store makes from data folder, project and board id. Tests can therefore
 * write `b.json` before any board was created, which is why the folder is made here.
 */
function openStore() {
  let now = Date.parse('2026-01-01T00:00:00.000Z')
  // Each call moves the clock on by one second, so a timestamp tells how many were taken before
  // it: the first is 00:00:01.
  const base = openTestBase({ now: () => (now += 1000) })
  const folder = join(base.dataDir, 'flowboards', 'p')
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'b.json')
  return {
    base,
    folder,
    file,
    store: new FlowboardStore(base),
    // A new store starts with empty caches and has to read the disk, as after a restart or in
    // another process.
    reopen: () => new FlowboardStore(base),
    readJson: () => JSON.parse(readFileSync(file, 'utf8')) as { revisions: { diagram: FlowboardDiagram }[] },
  }
}

async function openBoard() {
  const world = openStore()
  await world.store.create('p', 'Board', { flowboardId: 'b' })
  return world
}

test('a board keeps how it began and its latest 50 revisions, in plain JSON', async () => {
  const { store, reopen, file, readJson } = await openBoard()
  // Revision 0 comes from the creation, and these saves make 1 to 60. The latest 50 are 11 to 60,
  // so 1 to 10 are dropped while 0 stays.
  for (let count = 1; count <= 60; count++) {
    await store.save('p', 'b', draw(`n${count}`), { ...agent, reason: `${count}` })
  }
  const revisions = await reopen().getRevisions('p', 'b')
  expect(revisions.map(({ revision }) => revision)).toEqual([
    0,
    ...Array.from({ length: 50 }, (_, index) => index + 11),
  ])
  expect(revisions.at(-1)).toMatchObject({ source: 'agent', reason: '60', diagram: draw('n60') })
  expect(readJson().revisions).toEqual(revisions)
  // Compares the text and not only the values: the file has to be exactly what `JSON.stringify`
  // gives with an indent of two.
  expect(readFileSync(file, 'utf8')).toBe(JSON.stringify(readJson(), null, 2))
  // The creation took the first tick, 00:00:01, and 60 saves took one each, which ends at
  // 00:01:01.
  expect(await reopen().get('p', 'b')).toMatchObject({
    revision: 60,
    diagram: draw('n60'),
    createdAt: '2026-01-01T00:00:01.000Z',
    updatedAt: '2026-01-01T00:01:01.000Z',
  })
})

test('two processes each draw 20 boxes on one board, which then has 40', async () => {
  const { base, store } = await openBoard()
  // The children run this as inline code, which has no place in this folder, so the imports are
  // resolved here and put in as whole addresses. Each `change` edits the diagram it finds once it
  // holds the lock. If it were read before, one process would overwrite boxes of the other.
  const script = `
    const { FlowboardStore } = await import(${JSON.stringify(import.meta.resolve('./flowboardStore.ts'))})
    const { createNode } = await import(${JSON.stringify(import.meta.resolve('../../shared/flowboards/diagram.ts'))})
    const store = new FlowboardStore({ dataDir: ${JSON.stringify(base.dataDir)}, log: {}, now: Date.now })
    for (let n = 0; n < 20; n++) {
      await store.change('p', 'b', { source: 'agent' }, (diagram) => createNode(diagram, { position: { x: n, y: 0 } }))
    }`
  // A child that exits with an error rejects its promise, so a failed change in there fails this
  // test too.
  const run = () => promisify(execFile)(process.execPath, ['--input-type=module', '-e', script])
  await Promise.all([run(), run()])
  // This store still remembers revision 0. The file has another stamp by now, so it is read again.
  const board = await store.get('p', 'b')
  expect(board).toMatchObject({ revision: 40 })
  expect(board?.diagram.nodes).toHaveLength(40)
})

test('of two changes to the same revision one is refused, and a missing board is not brought back', async () => {
  const { store } = await openBoard()
  const save = (id: string) => store.save('p', 'b', draw(id), { ...user, expectedRevision: 0 })
  // Both start before either is done, and both expect revision 0. The first makes revision 1, and
  // the second then finds 1 instead of 0. `allSettled` keeps the refusal as a value to look at.
  const [first, second] = await Promise.allSettled([save('x'), save('y')])
  expect(first).toMatchObject({ status: 'fulfilled', value: { flowboard: { revision: 1, diagram: draw('x') } } })
  expect(second).toMatchObject({ reason: new FlowboardRevisionConflictError('b', 0, 1) })
  // A save never creates a board: without a file the answer is undefined, and the list below shows
  // that none was made.
  expect(await store.save('p', 'gone', draw('x'), user)).toBeUndefined()
  expect(await store.list('p')).toMatchObject({ flowboards: [{ id: 'b', revision: 1 }], damaged: [] })
})

test('what a person has sized by hand stays after a restart, and the size of a shape is no choice', async () => {
  const { store, reopen } = await openBoard()
  const drawn = draw('a', 'b')
  // Saved as an agent, so that nothing is pinned yet and only the sizes set next count as a
  // person's change.
  await store.save('p', 'b', drawn, agent)
  // Box `a` gets a width and a height, box `b` only a width. Just the latter is kept as a choice
  // of the person.
  const measured = updateNode(updateNode(drawn, 'a', { width: 160, height: 60 }), 'b', { width: 210 })
  await store.save('p', 'b', measured, user)
  // An empty diagram asks for both boxes to go. `a` goes, while `b` stays and is named as refused.
  // The pins are read from the file, as this store has no memory of the user's save.
  const answer = await reopen().save('p', 'b', createEmptyDiagram(), agent)
  expect(answer).toMatchObject({
    flowboard: { diagram: { nodes: [{ id: 'b', width: 210 }] } },
    refused: [{ kind: 'nodes', id: 'b' }],
  })
})

test.each<[string, (diagram: FlowboardDiagram) => FlowboardDiagram, string]>([
  ['two boxes of one id', ({ nodes }) => ({ nodes: [...nodes, ...nodes], edges: [] }), 'Two boxes have the id "a"'],
  [
    'a line to nowhere',
    ({ nodes }) => ({
      nodes,
      edges: [{ id: 'e', source: 'a', target: 'x', routing: 'step', markerStart: 'none', markerEnd: 'none' }],
    }),
    'There is no box with the id "x"',
  ],
  ['an unknown shape', (diagram) => updateNode(diagram, 'a', { data: { shape: 'blob' } }), 'shape "blob"'],
])('a diagram with %s never reaches the file', async (_, change, message) => {
  // The diagram is checked before anything is written, so a refusal leaves the earlier file as it
  // was, down to the byte.
  const { store, file } = await openBoard()
  await store.save('p', 'b', draw('a'), user)
  const before = readFileSync(file, 'utf8')
  await expect(store.save('p', 'b', change(draw('a')), user)).rejects.toThrow(message)
  expect(readFileSync(file, 'utf8')).toBe(before)
})

test('what a later version has drawn stays, and comes back when it is undone', async () => {
  const { store, reopen, file, readJson } = await openBoard()
  await store.save('p', 'b', draw('a', 'b'), user)
  const later = readJson()
  // Changes the first box of revision 1, the latest, to hold a field and values this version does
  // not know.
  Object.assign(later.revisions[1]!.diagram.nodes[0]!, {
    glow: 1,
    data: { label: '', shape: 'blob', icon: 'new:x', font: 2 },
  })
  writeFileSync(file, JSON.stringify({ ...later, theme: 'dark' }))

  const drawn = (await reopen().get('p', 'b'))!.diagram
  // Only the label is changed. The unknown shape passes the check because the latest revision has
  // it already.
  await store.save('p', 'b', updateNode(drawn, 'a', { data: { label: 'A' } }), user)
  // The empty objects stand for revisions 0 and 1, whose contents do not matter here, but the
  // number of revisions does.
  expect(readJson()).toMatchObject({
    theme: 'dark',
    revisions: [{}, {}, { diagram: { nodes: [{ glow: 1, data: { label: 'A', shape: 'blob', font: 2 } }, {}] } }],
  })
  // With `a` deleted, the latest revision no longer has the unknown values. Putting the box back
  // is allowed because the check then looks through the earlier revisions too.
  await store.save('p', 'b', deleteNodes(drawn, ['a']), user)
  expect(await store.save('p', 'b', drawn, user)).toMatchObject({ flowboard: { diagram: drawn } })

  const newer = JSON.stringify({ ...readJson(), version: 2 }, null, 2)
  writeFileSync(file, newer)
  await expect(store.save('p', 'b', drawn, user)).rejects.toThrow('written by a newer LoomDesk')
  // A newer file is not damaged, so no copy is set aside, and the path named is that of the board
  // file itself.
  expect((await store.list('p')).damaged).toEqual([{ id: 'b', projectId: 'p', copy: file }])
  expect(readFileSync(file, 'utf8')).toBe(newer)
})

test('boards of before there were revisions open as they were, and are not rewritten by that', async () => {
  const { store, file } = openStore()
  // There is no creation date in this form, so the date of the last change has to serve for both,
  // and the diagram becomes revision 0.
  const old = {
    title: 'Viejo',
    updatedAt: '2026-01-02T00:00:00.000Z',
    diagram: {
      version: '1.0',
      nodes: [
        { id: 'a', type: 'shape', shape: 'rounded-rect', x: 1, y: 2, width: 30, height: 40, label: 'A', fill: '#fff' },
        { id: 'b', type: 'shape', shape: 'diamond', x: 5, y: 6, width: 7, height: 8, label: '' },
      ],
      edges: [
        {
          id: 'e',
          fromNodeId: 'a',
          toNodeId: 'b',
          lineType: 'orthogonal',
          startArrow: 'none',
          endArrow: 'arrow',
          label: 'x',
          strokeStyle: 'dashed',
        },
      ],
      viewport: { panX: 1, panY: 2, zoom: 3 },
    },
  }
  writeFileSync(file, JSON.stringify(old))
  const line = {
    id: 'e',
    source: 'a',
    target: 'b',
    routing: 'smoothstep',
    markerStart: 'none',
    markerEnd: 'arrowclosed',
  }
  expect(await store.get('p', 'b')).toMatchObject({
    title: 'Viejo',
    revision: 0,
    createdAt: old.updatedAt,
    updatedAt: old.updatedAt,
    diagram: {
      nodes: [
        {
          id: 'a',
          position: { x: 1, y: 2 },
          width: 30,
          height: 40,
          data: { label: 'A', shape: 'rounded', fill: '#fff' },
        },
        { id: 'b', data: { label: '', shape: 'diamond' } },
      ],
      edges: [{ ...line, label: 'x', dashed: true }],
      viewport: { x: 1, y: 2, zoom: 3 },
    },
  })
  // Reading converts the board in memory only. The file keeps its old form until something is
  // written.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(old)
  writeFileSync(file, JSON.stringify({ title: 'Empty', diagram: null }))
  expect(await store.get('p', 'b')).toMatchObject({ title: 'Empty', diagram: createEmptyDiagram() })
})

test.each([
  ['text', 'no JSON'],
  ['another shape', '{"title":"x"}'],
  ['a revision that is broken off', undefined],
])('a board damaged by %s closes no other, and can be deleted without its copy', async (_, damage) => {
  const { store, reopen, folder, file } = await openBoard()
  await store.create('p', 'Other', { flowboardId: 'other' })
  // Without a given damage, the board's own file is used with the quotes taken off its first
  // `"timestamp"`, which leaves the rest intact but is no JSON.
  const contents = damage ?? readFileSync(file, 'utf8').replace('"timestamp"', 'timestamp')
  writeFileSync(file, contents)
  const copy = `${file}.corrupt-0`
  // The second store meets what the first has left behind. It has to report the same damage and
  // the same copy, and not make a board that is simply missing out of it.
  for (const opened of [store, reopen()]) {
    await expect(opened.get('p', 'b')).rejects.toThrow(/^Flowboard ilegible b \(proyecto p\).*b\.json\.corrupt-0/s)
    expect(await opened.list('p')).toMatchObject({ flowboards: [{ id: 'other' }], damaged: [{ id: 'b', copy }] })
  }

  // There is no board file left to move, so an empty file marks the deletion. While it is there,
  // the copy no longer counts as a damaged board, and restoring only takes the mark away.
  const staged = await store.stageDelete('p', 'b')
  expect((await store.list('p')).damaged).toEqual([])
  await store.restoreDelete(staged!)
  expect((await store.list('p')).damaged).toHaveLength(1)
  await store.stageDelete('p', 'b')
  // As a copy exists, this leaves a lasting mark. Without it, the copy's name would bring `b` back
  // into the next list as damaged.
  expect(await store.commitDelete(staged!)).toBe(true)
  expect(await reopen().list('p')).toMatchObject({ flowboards: [{ id: 'other' }], damaged: [] })
  expect(await reopen().get('p', 'b')).toBeUndefined()
  expect(readdirSync(folder)).toContain('b.json.corrupt-0')
  expect(readFileSync(copy, 'utf8')).toBe(contents)
})

test('a board that cannot be read closes no other', async () => {
  const { store, file } = await openBoard()
  await store.create('p', 'Other', { flowboardId: 'other' })
  rmSync(file)
  // A folder in the place of the file makes reading fail in the system itself, not in the parser.
  // The list reports the path and goes on.
  mkdirSync(file)
  expect(await store.list('p')).toMatchObject({ flowboards: [{ id: 'other' }], damaged: [{ id: 'b', copy: file }] })
})

test('a board that is set aside is gone until it is put back, byte for byte', async () => {
  const { store, reopen, file } = await openBoard()
  await store.save('p', 'b', draw('a'), user)
  const before = readFileSync(file, 'utf8')
  const staged = await store.stageDelete('p', 'b')
  expect(staged).toEqual({ projectId: 'p', flowboardId: 'b' })
  // Staging again gives the same answer, so a caller that was interrupted can repeat it.
  expect(await reopen().stageDelete('p', 'b')).toEqual(staged)
  expect(await store.get('p', 'b')).toBeUndefined()
  await store.restoreDelete(staged!)
  expect(readFileSync(file, 'utf8')).toBe(before)
  // The board is back and nothing is staged, so a second restore does nothing.
  await store.restoreDelete(staged!)

  await store.stageDelete('p', 'b')
  expect(await store.commitDelete(staged!)).toBe(true)
  expect(await store.commitDelete(staged!)).toBe(false)
  await expect(store.restoreDelete(staged!)).rejects.toThrow('tombstone is missing')
  expect(await store.stageDelete('p', 'b')).toBeUndefined()
})

test('after a crash, set-aside boards come back or go for good', async () => {
  const { store, reopen } = await openBoard()
  await store.create('p', 'Needed', { flowboardId: 'a' })
  for (const id of ['a', 'b']) await store.stageDelete('p', id)
  // Only `a` is still needed, so it is put back and `b` is deleted for good.
  const recovery = await reopen().recoverStagedDeletes('p', (id) => id === 'a')
  expect(recovery).toEqual({ restored: ['a'], committed: ['b'] })
  expect((await store.list('p')).flowboards).toMatchObject([{ id: 'a', title: 'Needed' }])
  expect(await store.recoverStagedDeletes('none', () => true)).toEqual({ restored: [], committed: [] })
})

test('a new board gets the conversation that was chosen for it, even if another process looks for one meanwhile', async () => {
  const { store, reopen } = openStore()
  const begun = Promise.withResolvers<void>()
  const chosen = Promise.withResolvers<void>()
  const conversations: string[] = []
  const created = store.create('p', 'Board', {
    flowboardId: 'b',
    // By now the board is in its file, but `create` still holds the lock. This callback stays open
    // until the other process has asked for the same board.
    async createConversation() {
      begun.resolve()
      await chosen.promise
      conversations.push('chosen')
    },
  })
  await begun.promise
  const other = reopen().complete('p', 'b', async () => void conversations.push('default'))
  chosen.resolve()
  await Promise.all([created, other])
  // The order is the point: had the lock been let go between writing the board and this callback,
  // `default` could have come first.
  expect(conversations).toEqual(['chosen', 'default'])
})

test('the request for a board waits in its file, and neither that nor the title makes a revision', async () => {
  const { store, reopen } = openStore()
  await store.create('p', 'Old', { flowboardId: 'b', pendingSummary: '  Draw it ' })
  const begun: unknown[] = []
  const begin = async (board: object) => void begun.push(board)
  // The request is only taken out of the file after the conversation has begun, so a failure keeps
  // it for the next try.
  await expect(reopen().complete('p', 'b', () => Promise.reject(new Error('No engine')))).rejects.toThrow('No engine')
  for (let times = 0; times < 2; times++) await reopen().complete('p', 'b', begin)
  // The first call gets the trimmed request and removes it, so the second gets the title alone.
  expect(begun).toEqual([{ title: 'Old', pendingSummary: 'Draw it' }, { title: 'Old' }])
  expect(await store.rename('p', 'b', 'New')).toMatchObject({ title: 'New', revision: 0 })
  expect(await reopen().getRevisions('p', 'b')).toHaveLength(1)
  await expect(store.complete('p', 'x', begin)).rejects.toThrow('canonical file is missing')
  await expect(store.create('p', 'x', { pendingSummary: ' ' })).rejects.toThrow('cannot be empty')
  await expect(store.create('..', 'x')).rejects.toThrow('not a safe relative path component')
})
