/*
 * Runs ProjectPurge against real git repositories, worktrees and folders in a temporary base.
 * beforeEach wires the purge to a WorktreeManager and a folder store, and gives it a clock and a
 * session list that tests change while they run. Most tests create copies, put them aside by label
 * through a new preview, then restore them or let them expire. They check both the disk and what
 * git still knows, since a copy is whole only when the two agree.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createRepository, gitIn } from '../../../test/support/repository.ts'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { SmallDisk } from '../../../test/support/smallDisk.ts'
import { FolderStore } from '../folders/index.ts'
import { ProjectPurge } from './projectPurge.ts'
import { WorktreeFolders } from './worktreeFolders.ts'
import { WorktreeManager } from './worktreeManager.ts'

let base: TestBase
let now: number
let purge: ProjectPurge
let manager: WorktreeManager
let repository: ReturnType<typeof createRepository>
let sessions: { archived: boolean; workspaceRoot: string; worktreePath?: string }[]
let projectId: string

beforeEach(() => {
  now = Date.parse('2027-01-01')
  sessions = []
  base = openTestBase()
  const folders = new WorktreeFolders({ ...base, folders: new FolderStore(base) })
  manager = new WorktreeManager({ ...base, folders })
  // Both arrow functions read the outer variables at call time, so a test may move the clock or
  // replace the session list after this.
  purge = new ProjectPurge({ ...base, folders, manager, now: () => now, listSessions: () => sessions })
  projectId = join(base.root, 'shop')
  repository = createRepository(projectId)
})

const create = async (newBranch: string) => (await manager.createWorktree({ projectPath: projectId, newBranch })).path
/**
 * Each call takes a new preview, because apply accepts ids only together with the preview that
 * listed them. A label that matches nothing is dropped here without an error.
 */
async function putAside(...labels: string[]) {
  const { previewId, items } = await purge.preview(projectId)
  const itemIds = items.filter(({ label }) => labels.includes(label)).map(({ id }) => id)
  return purge.apply({ previewId, projectId, itemIds, retentionDays: 30 })
}

test('Copies that no session needs are put aside with their work, and are whole when they are restored', async () => {
  const [old, used, archived] = [await create('loom/old'), await create('loom/used'), await create('loom/archived')]
  sessions = [
    { archived: false, workspaceRoot: join(used, 'src'), worktreePath: used },
    { archived: true, workspaceRoot: archived, worktreePath: archived },
  ]
  repository.write({ 'new.txt': 'x'.repeat(1000) }, old)
  mkdirSync(join(old, 'folder'))
  // The link points at the copy that holds it, so a measurement that followed links would go round
  // in circles.
  symlinkSync(old, join(old, 'folder/itself'))
  const { items } = await purge.preview(projectId)
  expect(items).toMatchObject([
    { label: 'loom/old', path: old, changes: 2, commits: 0 },
    { label: 'loom/archived', changes: 0, commits: 0 },
  ])
  // The 1000 bytes of new.txt and the few small files beside it round down to 1, and the untouched
  // copy to 0. Exact sizes would depend on the length of the temporary path.
  expect(items.map(({ bytes }) => Math.floor(bytes / 1000))).toEqual([1, 0])

  const { operationId, ...recovery } = await putAside('loom/old')
  expect(recovery).toMatchObject({ expiresAt: '2027-01-31T00:00:00.000Z', restored: false, itemCount: 1 })
  expect(existsSync(old)).toBe(false)
  // Prune drops worktrees whose folders are missing, unless they are locked. The git status after
  // the restore works only if the lock from apply has held.
  repository.git('worktree', 'prune')
  expect((await purge.preview(projectId)).recoveries).toMatchObject([{ operationId }])

  expect(await purge.restore(operationId)).toMatchObject({ restored: true })
  // The second call finds the manifest marked as restored and answers from it without moving
  // anything.
  expect(await purge.restore(operationId)).toMatchObject({ restored: true })
  expect(gitIn(old, 'status', '--short', '--branch').split('\n')).toEqual(['## loom/old', '?? folder/', '?? new.txt'])
  await manager.removeWorktree(old, { force: true, projectPath: projectId })
})

test('Copies of a project that was moved or deleted can go as well, but not while only its drive is missing', async () => {
  const copy = await create('loom/old')
  repository.write({ 'new.txt': '' }, copy)
  renameSync(projectId, `${projectId}-moved`)
  // This project has the same folder name, shop, so a search that went by name alone would list
  // its copy too.
  const other = join(base.root, 'other/shop')
  createRepository(other)
  await manager.createWorktree({ projectPath: other, newBranch: 'loom/other' })
  const { items } = await purge.preview(projectId)
  // With the project gone no branch is read, so the label is the folder name loom-old instead of
  // loom/old.
  expect(items).toMatchObject([{ label: 'loom-old', path: copy, isLeft: true }])
  const { operationId } = await putAside('loom-old')
  expect(existsSync(copy)).toBe(false)
  await purge.restore(operationId)
  expect(existsSync(join(copy, 'new.txt'))).toBe(true)
  await putAside('loom-old')
  // 31 days is one more than the retention of 30 that putAside asks for.
  now += 31 * 24 * 60 * 60 * 1000
  await purge.removeExpired()
  expect((await purge.preview(projectId)).recoveries).toEqual([])
  // Here the folder above the project is missing as well, which has to count as an absent drive
  // and not as a deleted project.
  const onDrive = join(base.root, 'drive/shop')
  await expect(purge.preview(onDrive)).rejects.toThrow(onDrive)
})

test('All of an operation comes back, or nothing', async () => {
  const [first, second] = [await create('loom/1'), await create('loom/2')]
  const { operationId } = await putAside('loom/1', 'loom/2')
  const folder = join(base.dataDir, 'purge-quarantine', operationId)
  // An empty folder in the old place is enough for the item to exist twice, and restore must not
  // choose between them.
  mkdirSync(second)
  await expect(purge.restore(operationId)).rejects.toThrow(`La recuperación tiene dos copias de: ${second}`)
  rmSync(second, { recursive: true })
  // The quarantine names start with the item's index, so 1- is the second copy.
  const moved = join(folder, readdirSync(folder).find((name) => name.startsWith('1-')) ?? '')
  renameSync(moved, `${moved}-elsewhere`)
  await expect(purge.restore(operationId)).rejects.toThrow('Falta el elemento en cuarentena: loom/2')
  // The first copy had already gone back when the second was found missing, so this checks that it
  // was returned to quarantine.
  expect(existsSync(first)).toBe(false)
  renameSync(`${moved}-elsewhere`, moved)
  await purge.restore(operationId)
  expect([existsSync(first), existsSync(second)]).toEqual([true, true])
  await expect(purge.restore('../x')).rejects.toThrow('La operación no es válido.')
})

test('Files are whole in one place when copies go to another drive, which is full, or cannot be deleted', async (run) => {
  const quarantine = join(base.dataDir, 'purge-quarantine')
  const disk = SmallDisk.mount(quarantine, 8) ?? run.skip('This process may not mount a disk.')
  run.onTestFinished(() => disk.unmount())
  const [first, second] = [await create('loom/1'), await create('loom/2')]
  // The disk has room for one copy with its 5 MB file but not for two, so the failure comes after
  // the first copy has arrived.
  const fill = { 'notes.txt': 'mine', 'large.bin': 'x'.repeat(5e6) }
  for (const path of [first, second]) repository.write(fill, path)
  const listFiles = () => [first, second].map((path) => existsSync(path) && readdirSync(path).toSorted())
  const before = listFiles()

  await expect(putAside('loom/1', 'loom/2')).rejects.toThrow('ENOSPC')
  expect(listFiles()).toEqual(before)
  // Once all sources are back, apply deletes the operation's folder together with its manifest.
  expect(readdirSync(quarantine)).toEqual([])

  // An immutable file can be read and copied but not deleted, not even by root, so the original
  // cannot be cleared away completely.
  execFileSync('chattr', ['+i', join(first, 'notes.txt')])
  // The flag is cleared from the parent folder down, because the file is no longer under its first
  // path by then.
  run.onTestFinished(() => void execFileSync('chattr', ['-R', '-i', dirname(first)]))
  const { operationId } = await putAside('loom/1')
  expect(listFiles()).toEqual([false, before[1]])
  // A crash has come before the last step.
  const folder = join(quarantine, operationId)
  // With this name the copy is at neither its source nor its destination, which is the case that
  // restore hands to finishMove.
  renameSync(join(folder, '0-loom-1'), join(folder, '.0-loom-1.arriving'))
  await purge.restore(operationId)
  expect(listFiles()).toEqual(before)
  expect(gitIn(first, 'status', '--short').split('\n')).toEqual(['?? large.bin', '?? notes.txt'])
})

test('What has changed since the search is not put aside', async () => {
  const path = await create('loom/old')
  const { previewId, items } = await purge.preview(projectId)
  // One request serves all attempts: a refused apply keeps its preview, so each refusal below
  // comes from the state of the copy.
  const request = { previewId, projectId, itemIds: items.map(({ id }) => id), retentionDays: 30 }
  sessions = [{ archived: false, workspaceRoot: path }]
  await expect(purge.apply(request)).rejects.toThrow('A session works in this copy again')
  sessions = []
  renameSync(path, `${path}-moved`)
  await expect(purge.apply(request)).rejects.toThrow('El elemento ya no existe')
  symlinkSync(`${path}-moved`, path)
  await expect(purge.apply(request)).rejects.toThrow(`No se mueve un enlace simbólico: ${path}`)
  await expect(purge.apply({ ...request, previewId: 'other' })).rejects.toThrow('La vista previa ya no vale')
})

test('What has expired is gone for good, but for commits that are nowhere else', async () => {
  const [, ahead] = [await create('loom/idle'), await create('loom/ahead')]
  // This commit is on no other branch, while loom/idle has nothing that main lacks.
  repository.commit({ 'b.txt': '' }, ahead)
  const { operationId } = await putAside('loom/idle', 'loom/ahead')
  const folder = join(base.dataDir, 'purge-quarantine', operationId)
  // At this time nothing has expired, so the manifest must still be there afterwards.
  await purge.removeExpired()
  expect(JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8'))).toMatchObject({ projectId })
  now += 31 * 24 * 60 * 60 * 1000
  // A plain file among the quarantines has no manifest to read. It must be skipped without keeping
  // the others from being removed.
  writeFileSync(join(base.dataDir, 'purge-quarantine', 'stray'), '')
  await purge.removeExpired()
  expect(existsSync(folder)).toBe(false)
  expect(repository.git('branch', '--format=%(refname:short)').split('\n')).toEqual(['loom/ahead', 'main'])
  // The one entry left is the main checkout, so git has forgotten both worktrees, even the one
  // whose branch stays.
  expect(await manager.listWorktrees(projectId)).toHaveLength(1)
})
