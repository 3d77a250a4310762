/*
 * Drives the artifact, category, design and external-file services through the window's channels,
 * against real files on disk. `open` builds a fresh set of services over the shared `base` and
 * `folder`, so a test that calls it twice gets two instances that meet only in the files. The
 * tests steer the doubles through module variables: `living` decides which sessions exist,
 * `trashed` records what went to the trash, and `base.events` holds what was announced. These are
 * set anew before each test, so `open` has to be called inside one.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { openDocuments } from '../documents/index.ts'
import { FolderStore } from '../folders/index.ts'
import { ExternalFileRegistry } from './externalFiles.ts'
import { openArtifacts } from './index.ts'

/**
 * The doubles read these variables when they are called, not when `open` runs, so a test can
 * replace `living` midway and the services see it at once.
 */
let base: TestBase
let folder: string
let artifacts: string
/**
 * Base names in the order in which they were moved, so a test can also check what went first.
 */
let trashed: string[]
/** The session that is `alone` belongs to no project. */
let living: Set<string>

beforeEach(() => {
  base = openTestBase()
  folder = join(base.root, 'shop')
  artifacts = join(folder, 'docs', 'artefactos')
  // Only the project folder is made. The artifacts folder below it comes into being with the first
  // artifact, so a test must create one before it writes there itself.
  mkdirSync(folder)
  trashed = []
  living = new Set(['a', 'b', 'alone'])
})

/**
 * `printed` runs while a PDF is being rendered and is awaited before the renderer answers, which
 * lets a test change the artifact in the middle of an export.
 */
function open({ printed = async (_html: string): Promise<void> => {} } = {}) {
  // The same single folder is readable and writable, with no rules besides. A path outside it can
  // therefore be read only by approval.
  const roots = [{ path: folder, origin: 'project' as const }]
  const scope = { readRoots: roots, writeRoots: roots, rules: [] }
  const approvals = { buildSessionScope: () => scope, buildProjectScope: () => scope }
  const folders = new FolderStore(base)
  const moveToTrash = async (paths: readonly string[]) => {
    for (const path of paths) {
      // The number is taken before the push, so the first file becomes `trashed-0` and equal names
      // cannot collide. A path that is already gone makes `renameSync` throw, so removing the same
      // file twice would not go unnoticed.
      renameSync(path, join(base.root, `trashed-${trashed.length}`))
      trashed.push(basename(path))
    }
  }
  const documents = openDocuments({
    ...base,
    approvals,
    folders,
    moveToTrash,
    askOnce: async () => {
      throw new Error('Nobody answers.')
    },
    projects: { readProject: async () => ({ ok: true, project: { repoPath: folder } }), findCopy: () => undefined },
    providers: { findChosen: () => undefined, listModelOptions: () => [] },
    sessions: {
      resolveFolder: () => folder,
      store: {
        // Answers for deleted sessions too, because it does not look at `living`. The project
        // hangs on the id alone: 'a' and 'b' belong to 'p', 'alone' to none.
        requireRecord: (id) => ({
          projectPath: folder,
          environmentId: 'local',
          ...(id !== 'alone' && { projectId: 'p' }),
        }),
      },
      changes: { charge: async () => {} },
      creation: { getDefaultModel: () => undefined },
    },
  })
  const renderer = {
    async renderHtmlToPdf(html: string) {
      await printed(html)
      // The HTML goes into the bytes as it is, so a test can look for an artifact's content in the
      // exported file.
      return Buffer.from(`%PDF ${html}`)
    },
    captureHtml: async () => Buffer.of(),
    dispose: async () => {},
  }
  const changedByPerson: string[] = []
  const opened = openArtifacts({
    ...base,
    onPersonChange: (sessionId) => changedByPerson.push(sessionId),
    approvals: { ...approvals, approve: async () => ({ approved: false }), findCopy: () => undefined },
    documents: documents.service,
    folders,
    moveToTrash,
    renderer,
    sessions: {
      resolveFolder: () => folder,
      store: { get: (id) => (living.has(id) ? { environmentId: 'local' } : null) },
    },
  })
  // Vitest runs these hooks in reverse order, so the artifacts are disposed of before the
  // documents that they use.
  onTestFinished(() => documents.dispose())
  onTestFinished(() => opened.dispose())
  const { services } = opened
  // Goes straight to the library as an agent would, not through the window's channels, so these
  // creations do not show up in `changedByPerson`.
  const create = async (sessionId: string, title: string, content = '<p>Text</p>') =>
    services.library.create(await services.view({ sessionId }), { title, content, createdBy: 'agent' })
  const invoke = connectWindow(opened.channels)
  return { ...services, changedByPerson, create, invoke, removal: opened.sessionModule.removal! }
}

const project = { projectId: 'p' }
/**
 * Sorted, so that comparisons do not depend on the order in which a list comes.
 */
const titles = (items: readonly { title: string }[]) => items.map(({ title }) => title).toSorted()
const countChanges = () => base.events.filter(({ kind }) => kind === 'artifacts-changed').length

test('sessions and projects see their own, and what deleted sessions have left', async () => {
  const { create, invoke } = open()
  // Accents, punctuation and the double space test the file name: the title shrinks to
  // `informe-de-ventas-ano`, and the first eight characters of the id follow, which keeps equal
  // titles apart.
  const own = await create('a', 'Informe  de Ventas: ¡Año!')
  expect(own).toMatchObject({
    fileName: `informe-de-ventas-ano-${own.id.slice(0, 8)}.loomart`,
    owner: { kind: 'session', sessionId: 'a', projectId: 'p' },
    section: 'session',
    actions: { edit: true, delete: true, moveToProject: true, returnToSession: false, categorize: true },
  })
  expect(countChanges()).toBe(1)
  await create('b', 'of b')
  await create('alone', 'of nobody')
  expect(titles((await invoke('artifacts:list', { sessionId: 'a' })).items)).toEqual([own.title])
  // While their sessions exist, artifacts stay hidden from the project, even those whose session
  // belongs to it. Knowing the id does not help either, as the refused compose shows.
  expect((await invoke('artifacts:list', project)).items).toEqual([])
  await expect(invoke('artifacts:compose', { ...project, artifactId: own.id })).rejects.toThrow('en esta vista')

  // Now 'b' and 'alone' are gone. The artifact of 'b' falls to its project 'p', while that of
  // 'alone' has no project and is shown as unowned. Both can be moved to the project but not
  // edited until then.
  living = new Set(['a'])
  const { items } = await invoke('artifacts:list', project)
  expect(items.map(({ title, section, actions }) => [title, section, actions.edit, actions.moveToProject])).toEqual(
    expect.arrayContaining([
      ['of b', 'project', false, true],
      ['of nobody', 'unowned', false, true],
    ]),
  )
  // The folder list holds what the view itself would not show, and `openAs` says where each item
  // opens: in its living session, else in its project, else in the project of the view. For 'of
  // nobody' all three are missing, hence null.
  const all = await invoke('artifacts:listFolder', { sessionId: 'alone' })
  expect(Object.fromEntries(all.items.map(({ title, openAs }) => [title, openAs]))).toEqual({
    [own.title]: { sessionId: 'a' },
    'of b': project,
    'of nobody': null,
  })
})

test('an artifact goes to its project and back, while its session is there', async () => {
  const { create, invoke } = open()
  const { id: artifactId, digest, fileName } = await create('a', 'Report')
  const moved = await invoke('artifacts:setOwner', {
    sessionId: 'a',
    artifactId,
    owner: 'project',
    expectedDigest: digest,
  })
  expect(moved).toMatchObject({ owner: { kind: 'project', sessionId: 'a' }, actions: { edit: false } })
  // The digest from after the move is used, so the refusals below come from the missing actions
  // and not from a stale read.
  const change = { artifactId, expectedDigest: moved.digest }
  await expect(invoke('artifacts:update', { sessionId: 'a', ...change, title: 'X' })).rejects.toThrow('no admite edit')
  await expect(invoke('artifacts:delete', { sessionId: 'a', ...change })).rejects.toThrow('no se puede borrar')

  living.delete('a')
  // The same digest serves for the refused and the accepted return, which also shows that refused
  // calls leave the artifact unchanged.
  const back = { ...project, ...change, owner: 'session' as const }
  await expect(invoke('artifacts:setOwner', back)).rejects.toThrow('no admite returnToSession')
  living.add('a')
  expect(await invoke('artifacts:setOwner', back)).toMatchObject({ owner: { kind: 'session', sessionId: 'a' } })

  const alone = await create('alone', 'Alone')
  const toNowhere = {
    sessionId: 'alone',
    artifactId: alone.id,
    expectedDigest: alone.digest,
    owner: 'project' as const,
  }
  await expect(invoke('artifacts:setOwner', toNowhere)).rejects.toThrow('no está en ningún proyecto')
  // The file name is still the one from creation: changing the owner twice has not renamed the
  // file.
  expect(readdirSync(artifacts)).toContain(fileName)
})

test('nobody overwrites what another one has written meanwhile', async () => {
  // Two instances over one folder stand for two programs that know nothing of each other's writes.
  const [first, second] = [open(), open()]
  const { id: artifactId, digest: expectedDigest } = await first.create('a', 'Old')
  const view = { sessionId: 'a', artifactId }
  // The first instance reads the folder before the second one writes. The list after the change
  // must show 'New', so it cannot answer from what it read here.
  await first.invoke('artifacts:list', { sessionId: 'a' })
  const changed = await second.invoke('artifacts:update', { ...view, expectedDigest, title: 'New' })
  expect(titles((await first.invoke('artifacts:list', { sessionId: 'a' })).items)).toEqual(['New'])
  const stale = { ...view, expectedDigest }
  // Functions rather than promises, so that each attempt starts only when the one before has been
  // refused.
  const attempts = [
    () => first.invoke('artifacts:update', { ...stale, title: 'Mine' }),
    () => first.invoke('artifacts:applyDesign', { ...stale, color: '#245b91' }),
    () => first.invoke('artifacts:exportPdf', stale),
    () => first.invoke('artifacts:delete', stale),
  ]
  for (const attempt of attempts) await expect(attempt()).rejects.toThrow('cambió desde la lectura')
  expect((await first.invoke('artifacts:compose', view)).artifact.digest).toBe(changed.digest)
  // Only the accepted update counts as a person's change. The refused attempts of the first
  // instance leave no trace, nor does the creation by an agent.
  expect([first.changedByPerson, second.changedByPerson]).toEqual([[], ['a']])
  expect(trashed).toEqual([])
})

test('an export lies beside its artifact, and goes with it', async () => {
  // Unset for the first two exports, which therefore run undisturbed. The third one finds it set.
  let change: (() => Promise<unknown>) | undefined
  const { create, invoke } = open({
    async printed() {
      await change?.()
    },
  })
  const { id: artifactId, digest, fileName: packageName } = await create('a', 'Report', '<b>First</b>')
  const view = { sessionId: 'a', artifactId }
  const exported = await invoke('artifacts:exportPdf', { ...view, expectedDigest: digest })
  const { fileName } = exported
  expect([exported.artifact.exports, fileName]).toEqual([[fileName], packageName.replace('.loomart', '.pdf')])
  expect(readFileSync(join(artifacts, fileName), 'utf8')).toContain('<b>First</b>')
  // Exporting again replaces the PDF under the same name, so `exports` still has one entry. It
  // takes the digest that the first export returned.
  const again = await invoke('artifacts:exportPdf', { ...view, expectedDigest: exported.artifact.digest })
  expect(again.artifact.exports).toEqual([fileName])
  expect(await invoke('artifacts:readExport', { ...view, fileName })).toMatchObject({ mime: 'application/pdf' })
  // The package lies in the same folder, but only names of exports can be read this way.
  await expect(invoke('artifacts:readExport', { ...view, fileName: packageName })).rejects.toThrow(
    'no es una exportación',
  )

  const { digest: expectedDigest } = again.artifact
  // The digest is right when this export begins and stale when the rendering ends. The export must
  // notice that before it writes, or the PDF would show 'First' beside an artifact that says
  // 'Second'.
  change = () => invoke('artifacts:update', { ...view, expectedDigest, content: '<b>Second</b>' })
  await expect(invoke('artifacts:exportPdf', { ...view, expectedDigest })).rejects.toThrow('cambió desde la lectura')
  expect(readFileSync(join(artifacts, fileName), 'utf8')).toContain('<b>First</b>')

  const { artifact } = await invoke('artifacts:compose', view)
  await invoke('artifacts:delete', { ...view, expectedDigest: artifact.digest })
  // Exports go before the package they belong to.
  expect(trashed).toEqual([fileName, packageName])
})

test('a new artifact keeps the look that its place had', async () => {
  const { create, designs, invoke, library, view } = open()
  const context = { sessionId: 'a', projectId: 'p', folderPath: folder }
  // The bytes 1, 2, 3 are `AQID` in base64, which is how the tests below find the logo in composed
  // HTML.
  const [template, logo] = ['<head></head><img src="assets/logo.png">{{contenido}}', Uint8Array.of(1, 2, 3)]
  const assets = [{ name: 'logo.png', bytes: logo }]
  const look = { template, styles: 'b{}', assets }
  const design = await designs.create({ name: 'House', scope: 'project', context, ...look, isDefault: true })
  await designs.setPreference({ color: '#306450' })
  const { id: artifactId, designId, digest } = await create('a', 'Report')
  expect(designId).toBe(design.id)
  // The design is deleted before the artifact is composed. Logo and colour still appear, so the
  // artifact carries its own copy of the look and does not depend on the design.
  await designs.delete(design.id)
  const request = { sessionId: 'a', artifactId }
  const composed = await invoke('artifacts:compose', request)
  expect([composed.color, composed.html]).toEqual(['#306450', expect.stringContaining('base64,AQID')])

  const other = await designs.create({ name: 'Other', scope: 'global', context, template: '{{contenido}}', styles: '' })
  // An appearance given to compose counts for that one answer: the logo is missing from it, but
  // the digest stays the same because nothing was saved.
  const shown = await invoke('artifacts:compose', { ...request, appearance: { designId: other.id } })
  expect(shown.html).not.toContain('AQID')
  expect(shown.artifact.digest).toBe(digest)
  // Makes a design out of the look inside the artifact, including its logo, though the design it
  // came from is gone.
  const saved = await invoke('artifacts:saveFormat', { ...request, name: 'Saved', scope: 'session' })
  expect(saved).toMatchObject({ assets: ['logo.png'], scope: { kind: 'session', sessionId: 'a' } })

  const own = { title: 'Own', content: '<img src="assets/a.png">', createdBy: 'agent', ...look } as const
  // `logo.png` is used by the template and `a.png` by the content. Applying another design drops
  // the first with the old template and must keep the second, or the content would lose its image.
  const more = [...assets, { name: 'a.png', bytes: Uint8Array.of(9) }]
  const { id } = await library.create(await view({ sessionId: 'a' }), { ...own, assets: more })
  await library.applyDesign(await view({ sessionId: 'a' }), id, other.id)
  expect([...(await library.read(await view({ sessionId: 'a' }), id)).parts.assets.keys()]).toEqual(['a.png'])
  const { html } = await invoke('designs:compose', { sessionId: 'a', designId: saved.id })
  // The `s` flag lets the dot cross line breaks between the logo and the sample text.
  expect(html).toMatch(/AQID.*Lorem ipsum/s)

  const coral = await designs.copy(undefined, 'Coral', '#ab493f')
  // The preferred colour has to be cleared, since the one set earlier would otherwise still apply.
  // With null, the colour of the chosen design counts.
  await designs.setPreference({ designId: coral.id, color: null })
  const last = await create('a', 'Last')
  expect(await invoke('artifacts:compose', { sessionId: 'a', artifactId: last.id })).toMatchObject({ color: '#ab493f' })
})

test('categories belong to all of a folder, and their artifacts outlive them', async () => {
  const { create, invoke } = open()
  const [sales, team] = await Promise.all([create('a', 'Sales'), create('b', 'Team')])
  await invoke('categories:create', { sessionId: 'a', name: 'Reports' })
  // The answer lists the categories of the whole folder, so the one made from session 'a' comes
  // back to the project too. Names are trimmed, and compared without regard to case, as the next
  // call shows.
  const [reports, letters] = await invoke('categories:create', { ...project, name: ' Letters ' })
  await expect(invoke('categories:create', { ...project, name: 'letters' })).rejects.toThrow('Ya existe')
  // Only one of the two ids is given. The named category moves to order 0, and the one left out
  // follows with order 1.
  await invoke('categories:reorder', { ...project, categoryIds: [letters!.id] })
  const listed = await invoke('categories:rename', { ...project, categoryId: letters!.id, name: 'Mail' })
  expect(listed).toEqual([
    { ...letters, name: 'Mail', order: 0 },
    { ...reports, order: 1 },
  ])

  const categoryId = reports!.id
  for (const [sessionId, { id: artifactId, digest: expectedDigest }] of [
    ['a', sales],
    ['b', team],
  ] as const) {
    const filed = await invoke('artifacts:setCategory', { sessionId, artifactId, expectedDigest, categoryId })
    // Filing an artifact in a category hands it to the project, although its session is still
    // there. That is why the project lists both of them below.
    expect(filed).toMatchObject({ categoryId, owner: { kind: 'project' } })
  }
  expect(await invoke('categories:delete', { ...project, categoryId })).toMatchObject({ uncategorized: 2 })
  const { items } = await invoke('artifacts:list', project)
  expect(items.map((item) => item.categoryId)).toEqual([null, null])

  // A merge conflict leaves a file that is not JSON. The artifacts must still be listed, with the
  // error beside them, and creating a category must fail rather than overwrite what somebody may
  // still want to resolve.
  writeFileSync(join(artifacts, 'categorias.json'), '<<<<<<< HEAD')
  expect(await invoke('artifacts:list', project)).toMatchObject({
    items: [{}, {}],
    categories: [],
    categoriesError: expect.stringContaining('No se pudieron leer las categorías'),
  })
  await expect(invoke('categories:create', { ...project, name: 'X' })).rejects.toThrow('No se pudieron leer')
  expect(readFileSync(join(artifacts, 'categorias.json'), 'utf8')).toBe('<<<<<<< HEAD')
})

test('what a deleted session leaves goes to the trash, once', async () => {
  const { create, invoke, library, removal } = open()
  const kept = await create('a', 'Kept')
  await invoke('artifacts:setOwner', {
    sessionId: 'a',
    artifactId: kept.id,
    expectedDigest: kept.digest,
    owner: 'project',
  })
  const gone = await create('a', 'Gone')
  await create('b', 'Of b')
  // Only 'Gone' counts for session 'a', since 'Kept' now belongs to the project.
  expect(await invoke('artifacts:countOwned', { sessionIds: ['a'], projectIds: [] })).toEqual({ count: 1 })
  // 'Gone' matches by session and by project but is counted once. With 'Kept' and 'Of b' that
  // makes three, and the unknown session 'x' adds none.
  expect(await invoke('artifacts:countOwned', { sessionIds: ['a', 'x'], projectIds: ['p'] })).toEqual({ count: 3 })
  const targets = removal.listTargets!({ id: 'a', environmentId: 'local', projectPath: folder } as never, {
    removeWorktree: true,
  })
  // Removing the same targets again must do nothing, so a removal can be repeated. 'Kept' stays,
  // because it is no longer the session's.
  await removal.remove(targets)
  await removal.remove(targets)
  expect(trashed).toEqual([gone.fileName])
  living.delete('b')
  // Takes what the project owns and what its deleted sessions have left: 'Kept' and 'Of b', hence
  // two. The second call finds nothing and answers 0.
  const left = { kind: 'project', projectPath: folder, projectId: 'p', sessions: 'gone' } as const
  expect([await library.trashOwnedBy(left), await library.trashOwnedBy(left)]).toEqual([2, 0])
})

test('unreadable files and folders elsewhere keep nothing else from working', async () => {
  const { create, invoke } = open()
  const { fileName } = await create('a', 'Sound')
  // Three ways to be invalid: content that cannot be read, under an extension in capitals that
  // still counts; a second file with the same id; and a symbolic link. Each is reported by name,
  // and the sound artifact is listed all the same.
  writeFileSync(join(artifacts, 'broken.LOOMART'), 'text')
  copyFileSync(join(artifacts, fileName), join(artifacts, 'copy.loomart'))
  symlinkSync(join(artifacts, fileName), join(artifacts, 'link.loomart'))
  const { items, invalid } = await invoke('artifacts:list', { sessionId: 'a' })
  expect(items.map((item) => item.fileName)).toEqual([fileName])
  expect(invalid.map((file) => file.fileName).toSorted()).toEqual(['broken.LOOMART', 'copy.loomart', 'link.loomart'])

  // When the artifacts folder itself is a link that leads out of the project, the whole list is
  // refused, even though the same files lie behind it.
  renameSync(artifacts, join(base.root, 'outside'))
  symlinkSync(join(base.root, 'outside'), artifacts)
  await expect(invoke('artifacts:list', { sessionId: 'a' })).rejects.toThrow('sale de docs/')
})

test('whoever looks at artifacts and designs is told when another program changes them', async () => {
  const { create, designs, invoke } = open()
  const { fileName } = await create('a', 'Sales')
  await designs.copy(undefined, 'Plain')
  for (const [kind, where, list] of [
    ['artifacts-changed', artifacts, () => invoke('artifacts:list', { sessionId: 'a' })],
    ['designs-changed', designs.directory, () => invoke('designs:list', {})],
  ] as const) {
    base.events.length = 0
    // Listing is what starts the watch, so it has to come before the wait.
    await list()
    const isTold = () => base.events.some((event) => event.kind === kind)
    // All counts as changed when the watch begins.
    await expect.poll(isTold, { timeout: 30_000 }).toBe(true)
    // Drops the event from the start of the watch, so that the next poll waits for the rename.
    base.events.length = 0
    const from =
      kind === 'artifacts-changed' ? fileName : readdirSync(where).find((name) => name.endsWith('.loomdesign'))!
    // Renames on disk, past the services, as another program would. The prefix leaves the
    // extension as it was.
    renameSync(join(where, from), join(where, `moved-${from}`))
    await expect.poll(isTold, { timeout: 30_000 }).toBe(true)
  }
})

test('a file that an agent has opened follows the rules of its session', async () => {
  const { create, designs, externalFiles, invoke, protectedStoreOf } = open()
  const [path, other] = [join(folder, 'notes.md'), join(folder, 'other.md')]
  for (const file of [path, other]) writeFileSync(file, 'text')
  const { fileId } = externalFiles.register('a', path, false)
  // Registering a path again keeps its id and can add the approval to read.
  expect(externalFiles.register('a', path, true)).toMatchObject({ fileId, readApproved: true })
  // After a restart, the window finds the unsaved text by it.
  expect(new ExternalFileRegistry().register('a', path, false).fileId).toBe(fileId)
  const file = { sessionId: 'a', fileId }
  const { digest } = await invoke('externalFile:read', file)
  await expect(invoke('externalFile:write', { ...file, content: 'x' })).rejects.toThrow('requiere expectedDigest')
  await invoke('externalFile:write', { ...file, content: 'new', expectedDigest: digest })
  expect(readFileSync(path, 'utf8')).toBe('new')
  // An id is good only in the session that opened the file, even where another session has the
  // same folder.
  await expect(invoke('externalFile:read', { ...file, sessionId: 'b' })).rejects.toThrow('external_file_not_open')

  renameSync(path, `${path}.old`)
  // The path now leads to another file. That one lies in the same readable folder, yet the read is
  // refused, because it is not the file that was opened.
  symlinkSync(other, path)
  await expect(invoke('externalFile:read', file)).rejects.toThrow('now points elsewhere')
  const outside = join(base.root, 'outside.md')
  writeFileSync(outside, 'secret')
  // Registering a file outside the readable folder succeeds, but reading it fails until it is
  // registered again as approved. The id from before then works.
  const { fileId: unapproved } = externalFiles.register('a', outside, false)
  await expect(invoke('externalFile:read', { sessionId: 'a', fileId: unapproved })).rejects.toThrow('No se puede leer')
  externalFiles.register('a', outside, true)
  expect(await invoke('externalFile:read', { sessionId: 'a', fileId: unapproved })).toMatchObject({ content: 'secret' })

  const { fileName } = await create('a', 'Report')
  const stored = externalFiles.register('a', join(artifacts, fileName), false)
  const write = { sessionId: 'a', fileId: stored.fileId, content: '' }
  // Files of the store cannot be written as external files, even by the session that owns the
  // artifact. `protectedStoreOf` tells such paths from ordinary ones like `notes.md`.
  await expect(invoke('externalFile:write', write)).rejects.toThrow('is in an artifacts folder')
  expect(protectedStoreOf(join(artifacts, fileName))).toMatchObject({ kind: 'artifacts', projectPath: folder })
  expect(protectedStoreOf(path)).toBeUndefined()
  const design = await designs.copy(undefined, 'Mine')
  expect(protectedStoreOf(join(designs.directory, design.fileName))).toMatchObject({ kind: 'designs' })
  expect(existsSync(`${path}.old`)).toBe(true)
})
