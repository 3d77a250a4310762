/*
 * Runs the document libraries against real folders on disk, mostly through the channels of a
 * connected window, and sometimes through the service itself where a test needs a library object
 * or its own clock. Before each test a fresh base and an empty project folder are set in shared
 * variables. The stubs and helpers read those variables when they are called, so they can be
 * declared once for all tests. `open` has to run before `removal` or `tools` are used, because it
 * fills them in. The expectations look at the answers and errors, and often at what lies on disk
 * or in the trash afterwards.
 */
import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { AgentTool } from '@loomdesk/engine-shared'
import type { DocumentEntry } from '@loomdesk/ipc/areas/documents'
import sharp from 'sharp'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { temporaryFile } from '../../shared/documents/temporaryFile.ts'
import { FolderStore } from '../folders/index.ts'
import type { SessionModule, SessionRecord } from '../sessions/index.ts'
import { DocumentService } from './documentService.ts'
import { openDocuments } from './openDocuments.ts'
import { removeExpiredFiles } from './temporaryFiles.ts'

type Needs = Parameters<typeof openDocuments>[0]

let base: TestBase
let folder: string
let docs: string
let trashed: string[]
/** What goes with a deleted session. */
let removal: NonNullable<SessionModule['removal']>
/** The tools of an agent in the project. */
let tools: AgentTool[]
/**
 * Accepts any id: `ofProject` belongs to the project `p1`, and every other id is a session without
 * a project. The folder is read inside the functions because `beforeEach` assigns it only after
 * this object exists.
 */
const sessions: Needs['sessions'] = {
  resolveFolder: () => folder,
  store: {
    requireRecord: (id) => ({
      projectPath: folder,
      environmentId: 'local',
      ...(id === 'ofProject' && { projectId: 'p1' }),
    }),
  },
  changes: { charge: async () => {} },
  creation: { getDefaultModel: () => undefined },
}
/**
 * Knows `p1` alone. Any other id ends in `not_found`, which the first test expects to see in the
 * message for `p2`.
 */
const projects: Needs['projects'] = {
  readProject: async (id) =>
    id === 'p1' ? { ok: true, project: { repoPath: folder } } : { ok: false, error: 'not_found' },
  findCopy: () => undefined,
}
/**
 * Lies outside the folders that the tests use. The test of linked folders still reads through an
 * agent's tool, although its folder is not among these roots.
 */
const roots = [{ path: '/elsewhere', origin: 'project' as const }]
const scope = { readRoots: roots, writeRoots: roots, rules: [] }
const approvals = { buildSessionScope: () => scope, buildProjectScope: () => scope }
/**
 * Throws at once, so a call that needs an approval fails instead of waiting for an answer.
 */
const askOnce = async () => {
  throw new Error('Nobody answers.')
}
const providers = { findChosen: () => undefined, listModelOptions: () => [] }

// Makes the project folder but not `docs` in it, because several tests check that merely asking
// does not create `docs`.
beforeEach(async () => {
  base = openTestBase()
  folder = join(base.root, 'shop')
  docs = join(folder, 'docs')
  mkdirSync(folder)
  trashed = []
})

/**
 * Starts the documents as the application has them and returns the function that calls their
 * channels. The folder is registered first, since libraries addressed by `folderPath` are refused
 * for folders that are not open.
 */
async function open() {
  const folders = new FolderStore(base)
  await folders.add(folder)
  // `push` answers the new length, so the first path ends as `trashed-1` and the second as
  // `trashed-2`, and equal names cannot collide. The original paths stay in `trashed` for the
  // expectations.
  const moveToTrash = async (paths: readonly string[]) => {
    for (const path of paths) renameSync(path, join(base.root, `trashed-${trashed.push(path)}`))
  }
  const { channels, dispose, sessionModule } = openDocuments({
    ...base,
    approvals,
    askOnce,
    folders,
    moveToTrash,
    projects,
    providers,
    sessions,
  })
  // Registered with the test itself, so it also runs when an expectation fails.
  onTestFinished(dispose)
  removal = sessionModule.removal!
  // Wrapping and flattening treats one family of tools and a list of them alike.
  tools = [sessionModule.tools!('ofProject')].flat().flatMap((family) => family.tools)
  return connectWindow(channels)
}

/**
 * Builds the service without channels. Every session lies in the project folder and has no
 * project, no project can be read, the trash does nothing and changes are told to nobody.
 */
function openService(): DocumentService {
  return new DocumentService({
    ...base,
    folders: new FolderStore(base),
    moveToTrash: async () => {},
    onChange() {},
    getSession: () => ({ projectPath: folder }),
    readProject: async () => ({ ok: false, error: 'not_found' }),
  })
}

/**
 * Writes past the service, as another program would. Paths start at the project folder, not at
 * `docs`, and missing parent folders are made.
 */
function write(...files: [path: string, content: string | Uint8Array][]): void {
  for (const [path, content] of files) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
}

/**
 * A function and not a value, so that `expect.poll` looks at the events anew on each attempt.
 */
const changes = () => base.events.filter(({ kind }) => kind === 'documents-changed').map(({ payload }) => payload)
/**
 * Turns a listing into nested names: a file becomes its name, a folder a pair of its name and its
 * content. An empty folder still counts as a folder, because an empty array is truthy, and gives
 * `[name, []]`.
 */
const names = (entries: readonly DocumentEntry[]): unknown[] =>
  entries.map(({ name, children }) => (children ? [name, names(children)] : name))

test('each library has its place, and begins with its first document', async () => {
  const invoke = await open()
  for (const library of [{ sessionId: 'alone' }, { sessionId: 'ofProject' }, { projectFilesId: 'p1' }]) {
    expect(await invoke('documents:list', library)).toEqual([])
  }
  expect(existsSync(docs)).toBe(false)

  const content = 'text'
  await invoke('documents:write', { sessionId: 'alone', path: 'a.md', content })
  await invoke('documents:write', { sessionId: 'ofProject', path: 'b.md', content })
  // The slash at the end must not matter: the folder was registered without one.
  await invoke('documents:write', { folderPath: `${folder}/`, path: 'c.md', content })
  // The session `ofProject` wrote this document, yet it is found under the project, since both
  // share one library. The 4 bytes are those of `text`.
  expect(await invoke('documents:list', { projectFilesId: 'p1' })).toMatchObject([{ path: 'b.md', bytes: 4 }])
  // None of these may show up in the listing below: neither the artifacts, nor `node_modules`, nor
  // a link that points to itself and can never be resolved.
  write(['docs/artefactos/x.loomart', ''], ['docs/node_modules/x.js', ''])
  symlinkSync('itself', join(docs, 'itself'))
  expect(names(await invoke('documents:list', { projectId: 'p1' }))).toEqual([
    ['loom', [['sesiones', [['alone', ['a.md']]]]]],
    ['proyects', [['p1', ['b.md']]]],
    'c.md',
  ])
  // With the project folder gone, a write has to fail. Creating missing parents here would bring
  // back an empty project under the old path.
  renameSync(folder, `${folder}-old`)
  await expect(invoke('documents:write', { sessionId: 'alone', path: 'b.md', content })).rejects.toThrow('carpeta raíz')
  expect(existsSync(folder)).toBe(false)
  await expect(invoke('documents:list', { projectId: 'p2' })).rejects.toThrow('"p2": not_found')
  await expect(invoke('documents:list', { folderPath: base.root })).rejects.toThrow('no está abierta en LoomDesk')
  await expect(invoke('documents:list', {})).rejects.toThrow('Falta el alcance de la biblioteca documental')
})

test('no path leads out of a library, nor into the folder of the artifacts', async () => {
  const invoke = await open()
  write(['docs/a.md', 'a'], ['docs/artefactos/x', 'x'], ['secret', 'secret'])
  // One link leads out of `docs`, the other stays inside but leads to the artifacts. Comparing
  // path texts would notice neither, so the links have to be resolved.
  symlinkSync(join(folder, 'secret'), join(docs, 'out'))
  symlinkSync('artefactos', join(docs, 'art'))
  const library = { folderPath: folder }
  const refused = [
    '../secret',
    'a/../../secret',
    join(folder, 'secret'),
    'out',
    'artefactos/x',
    './artefactos',
    'art/x',
  ]
  // Lists the refusals that count. A plain `ENOENT` does not match, so a path that merely happens
  // to be missing cannot make the test pass.
  const reason = /inválida|fuera de docs|sale de docs|artefactos/
  for (const path of [...refused, 'a\0']) {
    await expect(invoke('documents:read', { ...library, path })).rejects.toThrow(reason)
    await expect(invoke('documents:write', { ...library, path, content: '' })).rejects.toThrow(reason)
    // `a.md` exists, so the target must be what is refused.
    await expect(invoke('documents:move', { ...library, fromPath: 'a.md', toPath: path })).rejects.toThrow(reason)
  }
  await expect(invoke('documents:list', library)).rejects.toThrow(/sale de docs|reservada/)
  for (const path of ['', '.']) await expect(invoke('documents:delete', { ...library, path })).rejects.toThrow('raíz')
  expect(readFileSync(join(folder, 'secret'), 'utf8')).toBe('secret')
})

test('nobody overwrites what they have not read, and a text keeps its encoding', async () => {
  const invoke = await open()
  const library = { folderPath: folder }
  // Leaving out `expectedDigest` says that the document should be new, which fails when there is
  // one already. Giving it says which content the writer has read.
  const save = (path: string, content: string, expectedDigest?: string) =>
    invoke('documents:write', { ...library, path, content, expectedDigest })
  const first = await save('deep/a.md', 'uno')
  const second = await save('deep/a.md', 'dos', first.digest)
  await expect(save('deep/a.md', 'tres', first.digest)).rejects.toThrow('cambió desde la lectura')
  await expect(save('deep/a.md', 'tres')).rejects.toThrow('requiere expectedDigest')
  await expect(save('gone.md', 'tres', first.digest)).rejects.toThrow('ya no existe')
  // Both writers have read the same text and start at once. Exactly one may win, but not a certain
  // one, hence the sorting. Without a lock around check and write, both could pass the check.
  const both = await Promise.allSettled([save('deep/a.md', 'x', second.digest), save('deep/a.md', 'y', second.digest)])
  expect(both.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected'])

  // In Latin-1 the `ñ` is a single byte, which makes 7 bytes in all; UTF-8 would need 8. The later
  // write must come out in Latin-1 again, or other programs would show wrong letters.
  const latin = Buffer.from('señal\r\n', 'latin1')
  // Has 18,000,000 bytes, a multiple of 3, so its Base64 text is exactly 24,000,000 characters
  // long without padding. The content is plain letters, yet the document is expected to be
  // reported as binary.
  const scan = Buffer.from('only text'.repeat(2_000_000))
  write(['docs/latin.txt', latin], ['docs/scan.pdf', scan])
  const reading = await invoke('documents:read', { ...library, path: 'latin.txt' })
  expect(reading).toMatchObject({ content: 'señal\r\n', mime: 'text/plain', bytes: 7, binary: false })
  await save('latin.txt', 'mañana', reading.digest)
  expect(readFileSync(join(docs, 'latin.txt'))).toEqual(Buffer.from('mañana', 'latin1'))
  // Interfaces tell by the digest whether they have to show it anew.
  const digest = hash('sha256', scan)
  expect(await invoke('documents:read', { ...library, path: 'scan.pdf' })).toMatchObject({
    binary: true,
    content: '',
    digest,
  })
  const { contentBase64, ...read } = await invoke('documents:readBinary', { ...library, path: 'scan.pdf' })
  expect(read).toMatchObject({ mime: 'application/pdf', digest })
  expect(contentBase64.length).toBe(scan.length / 0.75)
})

test('patches refer to the text as it was, and one that does not fit keeps all from being written', async () => {
  const library = await openService().open({ sessionId: 'alone' })
  await library.write('a.md', 'hola mundo')
  const patch = (...ranges: [start: number, end: number, text: string][]) =>
    library.patch(
      'a.md',
      ranges.map(([start, end, text]) => ({ start, end, text })),
    )
  // All ranges count in `hola mundo`: 0 to 1 becomes `H`, `gran ` is inserted at 5, and 5 to 10,
  // which is `mundo`, becomes `mar`. The insertion does not shift the range after it, and the
  // result is `Hola gran mar`.
  await patch([0, 1, 'H'], [5, 5, 'gran '], [5, 10, 'mar'])
  expect((await library.read('a.md')).content).toBe('Hola gran mar')
  // The text now has 13 characters. The wrong ranges end behind it, start before it, overlap the
  // valid range from 5 to 6, or have a fraction. Each comes with that valid patch, so a partial
  // write would show in the last expectation.
  for (const wrong of [[5, 14, ''] as const, [-1, 2, ''] as const, [0, 6, ''] as const, [1.5, 2, ''] as const]) {
    await expect(patch([5, 6, 'x'], [...wrong])).rejects.toThrow('Parche fuera de rango')
  }
  expect((await library.read('a.md')).content).toBe('Hola gran mar')
})

test('documents are moved, copied in and thrown away, but never over others', async () => {
  const invoke = await open()
  write(['docs/a/b.md', 'b'], ['docs/c.md', 'c'], ['photo.png', 'png'])
  const library = { folderPath: folder }
  const sourcePath = join(folder, 'photo.png')
  await expect(invoke('documents:move', { ...library, fromPath: 'c.md', toPath: 'a/b.md' })).rejects.toThrow(
    'Ya existe',
  )
  await invoke('documents:move', { ...library, fromPath: 'c.md', toPath: 'new/c.md' })
  await invoke('documents:import', { ...library, sourcePath, path: 'new/photo.png' })
  // On Linux, the second one is a file that not even administrators can read.
  for (const source of [sourcePath, '/proc/sys/vm/compact_memory']) {
    // The target exists, which has to be noticed before the source is opened; otherwise the
    // unreadable file would give another error. `ENOENT` is admitted for systems that have no such
    // file.
    await expect(invoke('documents:import', { ...library, sourcePath: source, path: 'a/b.md' })).rejects.toThrow(
      /Ya existe|ENOENT/,
    )
    expect(readFileSync(join(docs, 'a/b.md'), 'utf8')).toBe('b')
  }
  // Unlike writing, moving and importing, this does not make missing parents.
  await expect(invoke('documents:createFolder', { ...library, path: 'x/y' })).rejects.toThrow('No existe')
  await invoke('documents:createFolder', { ...library, path: 'x' })
  await expect(invoke('documents:delete', { ...library, path: 'a' })).rejects.toThrow('no está vacía')
  // A folder with content needs `recursive` and goes to the trash. The empty `x` is deleted
  // without going there, so `trashed` holds only `a`.
  await invoke('documents:delete', { ...library, path: 'a', recursive: true })
  await invoke('documents:delete', { ...library, path: 'x' })
  expect(names(await invoke('documents:list', library))).toEqual([['new', ['c.md', 'photo.png']]])
  expect(trashed).toEqual([join(docs, 'a')])
})

test('the documents of a session go with it, and those of its project stay', async () => {
  const invoke = await open()
  await invoke('documents:write', { sessionId: 'alone', path: 'a.md', content: '' })
  await invoke('documents:write', { sessionId: 'ofProject', path: 'b.md', content: '' })
  // True as soon as one of the sessions has documents of its own. What `ofProject` wrote belongs
  // to the project and does not count.
  const areOwned = (...sessionIds: string[]) => invoke('documents:areOwned', { sessionIds })
  expect([await areOwned('ofProject'), await areOwned('ofProject', 'alone')]).toEqual([false, true])
  // Stands where the documents of a session `linked` would be, but leads to the whole project
  // folder. Removing that session must not throw the project away.
  symlinkSync(folder, join(docs, 'loom', 'sesiones', 'linked'))
  // `alone` comes twice because a second removal finds nothing left and must pass quietly. Only
  // its first removal may put something into the trash.
  for (const session of ['alone', 'ofProject', 'alone', 'linked']) {
    const record = { id: session, ...sessions.store.requireRecord(session) } as SessionRecord
    await removal.remove(removal.listTargets!(record, { removeWorktree: false }))
  }
  expect(trashed).toEqual([join(docs, 'loom', 'sesiones', 'alone')])
})

test('interfaces hear of changes where git looks away, and of the first document', async () => {
  execFileSync('git', ['init', '-q', folder])
  // Git ignores all of `docs` here, so a watcher that relied on what git reports would miss these
  // changes.
  write(['.gitignore', 'docs/'], ['docs/deep/a.md', 'a'])
  const invoke = await open()
  await invoke('documents:list', { folderPath: folder })
  // Waits for the notice without a path before the file is changed. The change itself is then
  // expected with its path below `docs`.
  await expect.poll(changes).toContainEqual({ folderPath: folder })
  write(['docs/deep/a.md', 'b'])
  await expect.poll(changes).toContainEqual({ folderPath: folder, path: 'deep/a.md' })

  // This library has no folder yet when it is listed. Its first document must be reported all the
  // same.
  await invoke('documents:list', { sessionId: 'alone' })
  await invoke('documents:write', { sessionId: 'alone', path: 'first.md', content: '' })
  await expect.poll(changes).toContainEqual({ sessionId: 'alone' })

  // Empties the array in place, so that only notices after the broadcast count. Both libraries
  // listed above have to be told, in any order.
  base.events.length = 0
  base.broadcast({ kind: 'folders-updated', payload: { folderPath: folder } })
  await expect.poll(changes).toEqual(expect.arrayContaining([{ folderPath: folder }, { sessionId: 'alone' }]))
})

test('a linked folder is read, perhaps written, and known again', async () => {
  const invoke = await open()
  const path = join(base.root, 'notes')
  mkdirSync(path)
  // Gives the project a library on disk, so that linking its folder can be refused as owned.
  write(['docs/proyects/p1/a.md', ''])
  const link = (linked: string, readOnly = true) =>
    invoke('documents:linkFolder', { projectId: 'p1', path: linked, readOnly })
  const { id: linkedFolderId } = await link(path)
  await expect(link(path)).rejects.toThrow('linked_folder_overlap')
  await expect(link(join(docs, 'proyects', 'p1'))).rejects.toThrow('linked_folder_owned')
  await expect(link(join(docs, 'proyects', 'p1', 'a.md'))).rejects.toThrow('no es una carpeta')
  expect(await invoke('documents:linkedFolders', { projectId: 'p1' })).toEqual([
    { id: linkedFolderId, path, readOnly: true },
  ])

  const library = { projectFilesId: 'p1', linkedFolderId }
  writeFileSync(join(path, 'plan.md'), 'plan')
  // The link points to a file in the same folder and is refused even so: the listing leaves it out
  // and reading it fails.
  symlinkSync('plan.md', join(path, 'link.md'))
  expect(names(await invoke('documents:list', library))).toEqual(['plan.md'])
  await expect(invoke('documents:read', { ...library, path: 'link.md' })).rejects.toThrow('Ruta no admitida')
  expect(await invoke('documents:read', { ...library, path: 'plan.md' })).toMatchObject({ isReadOnly: true })
  await expect(invoke('documents:write', { ...library, path: 'new.md', content: '' })).rejects.toThrow(
    'linked_folder_read_only',
  )
  // Runs a tool as the main agent of `ofProject`. The tools word their errors for a model, while
  // the channels answer with codes such as `linked_folder_read_only`.
  const call = (name: string, input: object) =>
    tools
      .find((tool) => tool.name === name)!
      .execute({ ...input, linkedFolderId }, { sessionId: 'ofProject', agentId: 'main', iteration: 1 })
  expect(await call('documents_read', { path: 'plan.md' })).toMatchObject({ content: 'plan' })
  await expect(call('documents_write', { path: 'new.md', content: '' })).rejects.toThrow('linked for reading only')

  // Another folder now lies at the same path. The link must not pass over to it, so the path alone
  // cannot decide whether it is the linked one.
  renameSync(path, `${path}-old`)
  mkdirSync(path)
  await expect(invoke('documents:list', library)).rejects.toThrow('linked_folder_unavailable')
  await expect(call('documents_read', { path: 'plan.md' })).rejects.toThrow('The linked folder is gone')
})

test('others find where the documents of somebody lie, and make no folder by asking', async () => {
  const service = openService()
  expect(await service.findRoot({ sessionId: 'alone' })).toBeUndefined()
  // Only computes the path, which is why it answers while `docs` does not exist.
  expect(service.locateArtifacts(folder)).toBe(join(docs, 'artefactos'))
  expect(await service.resolveOwnerFolder({ sessionId: 'alone' })).toEqual({ projectPath: folder })
  expect(existsSync(docs)).toBe(false)
  write(['docs/a.md', ''])
  const root = { folderPath: folder }
  await expect(service.findRoot(root)).rejects.toThrow('no está abierta')
  // Registers the folder through a second store. The service holds another one and still sees the
  // entry, so both share what the base keeps.
  await new FolderStore(base).add(folder)
  expect(await service.findRoot(root)).toBe(docs)
})

test('a temporary document is there for a day, unless a person keeps it', async () => {
  const start = 1_800_000_000_000
  let now = start
  // Replaces the base from `beforeEach`, since the clock has to be given when it is opened. `docs`
  // still points into the former base and must not be used in this test.
  base = openTestBase({ now: () => now })
  folder = join(base.root, 'shop')
  mkdirSync(folder)
  const service = openService()
  const library = await service.open({ sessionId: 'alone' })
  await expect(library.writeTemporary('..', Buffer.from(''))).rejects.toThrow('Invalid temporary filename')
  const expiring = await library.writeTemporary('deep/report.md', Buffer.from('report'))
  const kept = await library.writeTemporary('kept.md', Buffer.from('kept'))
  // Only the last part of `deep/report.md` is kept as the name, and the path itself carries the
  // time of expiry.
  expect(temporaryFile(expiring.path)).toEqual({ name: 'report.md', expiresAt: start + 86_400_000 })
  expect(temporaryFile(`${expiring.path}/more`)).toBeNull()
  // One digit less, and the path no longer counts as that of a temporary document.
  expect(temporaryFile(expiring.path.replace('18', '8'))).toBeNull()
  // Moving a document out of the temporary folder is what keeps it.
  library.move(kept.path, 'kept.md')

  // One millisecond before the day is over the file is still there. At 86,400,000 exactly it goes,
  // so the limit itself counts as expired.
  now = start + 86_399_999
  removeExpiredFiles(base)
  expect(existsSync(library.locate(expiring.path))).toBe(true)
  now += 1
  removeExpiredFiles(base)
  expect(names(await library.list())).toEqual([['.loom-temporary', []], 'kept.md'])
  expect(base.logged).toEqual([])
})

async function measure(path: string) {
  const { width, height, format } = await sharp(join(docs, path)).metadata()
  return [width, height, format]
}

test('a picture is cut, resized and turned as people see it, into another file', async () => {
  const invoke = await open()
  const library = { folderPath: folder }
  // As a phone stores it: 60 wide and 40 high, to be turned by a quarter.
  const photo = sharp({ create: { width: 60, height: 40, channels: 3, background: '#f00' } })
  write(['docs/photo.jpg', await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer()])
  const change = (outputPath: string, how: object = {}) =>
    invoke('documents:image', { ...library, inputPath: 'photo.jpg', outputPath, ...how })
  // Orientation 6 means that the 60 by 40 pixels are shown as 40 by 60, so the result without any
  // change is already upright.
  await change('upright.webp')
  expect(await measure('upright.webp')).toEqual([40, 60, 'webp'])
  // The order shows in the size: a crop 60 high fits only the upright picture, resizing makes it
  // 30 by 30, and turning that by 45 degrees needs 30 × √2, about 42, on each side.
  await change('all.png', { crop: { width: 20, height: 60 }, resize: { width: 30, height: 30 }, rotate: 45 })
  expect(await measure('all.png')).toEqual([42, 42, 'png'])
  await expect(change('all.png')).rejects.toThrow('requiere expectedDigest')
  // The upright picture is 40 wide, so 41 is too much, although 60 pixels are stored in that
  // direction.
  await expect(change('x.png', { crop: { width: 41, height: 10 } })).rejects.toThrow('El recorte supera')
  await expect(change('x.png', { resize: { height: 100_000 } })).rejects.toThrow('demasiado grande')
  await expect(change('x.gif')).rejects.toThrow('Formato de imagen no soportado: .gif')
  await expect(change('x')).rejects.toThrow('sin extensión')
})

test('a spreadsheet begins with its first cells, and nobody changes one that they have not read', async () => {
  const invoke = await open()
  const file = { folderPath: folder, path: 'new.xlsx' }
  const save = (value: string, expectedDigest?: string) =>
    invoke('documents:writeSpreadsheet', {
      ...file,
      expectedDigest,
      sheets: [{ name: 'A', cells: [{ row: 0, column: 0, value }] }],
    })
  const { digest } = await save('first')
  await expect(save('second')).rejects.toThrow('requiere expectedDigest')
  await save('second', digest)
  // This digest belongs to the first content, which the second save has replaced. The reading
  // below shows that `third` was not written.
  await expect(save('third', digest)).rejects.toThrow('cambió desde la lectura')
  expect(await invoke('documents:readSpreadsheet', file)).toMatchObject({ sheets: [{ rows: [['second']] }] })
})
