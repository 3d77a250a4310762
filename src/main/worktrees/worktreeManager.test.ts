/*
 * Drives a real `WorktreeManager` over real git repositories, so that what counts is what lies on
 * the disk and what git reports afterwards. Before each test the base, the folder store, the
 * manager and the project `shop` are made anew, and the tests share them through the variables of
 * the module. Most steps run in a fixed order within a test, since a later expectation builds on
 * the commits, lost folders or settings of an earlier one. Refusals are recognized by a part of
 * their message, and are often followed by a look at what had to stay.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { worktreesRoot } from '@loomdesk/ipc/areas/worktree'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { FolderStore } from '../folders/index.ts'
import { createRepository, gitIn } from '../../../test/support/repository.ts'
import { WorktreeFolders } from './worktreeFolders.ts'
import { WorktreeManager } from './worktreeManager.ts'

// With `spy`, the functions still do their real work, but a single call can be given another
// result. The test of the full disk needs that for `statfs`.
vi.mock(import('node:fs/promises'), { spy: true })

let base: TestBase
let folders: FolderStore
let manager: WorktreeManager
let repository: ReturnType<typeof createRepository>
let projectPath: string

beforeEach(() => {
  base = openTestBase()
  folders = new FolderStore(base)
  // The manager gets its folders through the same store that the tests hold, so a worktrees path
  // set there later counts for it at once.
  manager = new WorktreeManager({ ...base, folders: new WorktreeFolders({ ...base, folders }) })
  // The last part of this path names the folder for the worktrees: those of `shop` go to
  // `worktrees/shop`.
  projectPath = join(base.root, 'shop')
  repository = createRepository(projectPath)
})

/**
 * The options come last, so they can add to the project and the branch or replace them.
 */
const create = (newBranch: string, options = {}) => manager.createWorktree({ projectPath, newBranch, ...options })
const merge = ({ path }: { path: string }) => manager.integrate({ worktreePath: path, baseBranch: 'main' })
/**
 * Lists the branches that a worktree has checked out, not all of the repository. A branch that
 * merely exists does not appear here.
 */
const listBranches = async () => (await manager.listWorktrees(projectPath)).map(({ branch }) => branch)

test('A worktree has the branch and the files of its project, and goes again while it holds nothing of its own', async () => {
  const { path, branch } = await create('loom/añadir-1')
  // The slash becomes a hyphen, while the ñ stays: `loom/añadir-1` lies in `loom-añadir-1`.
  expect(path).toBe(join(base.dataDir, 'worktrees', 'shop', 'loom-añadir-1'))
  expect(readFileSync(join(path, 'a.txt'), 'utf8')).toBe('one\n')
  // For arrays, `toMatchObject` also compares the length, so a third worktree would fail here.
  expect(await manager.listWorktrees(projectPath)).toMatchObject([
    { path: projectPath, branch: 'main', isCurrent: true, isDetached: false },
    { path, branch, isCurrent: false, isLocked: false, commitHash: repository.git('rev-parse', 'HEAD') },
  ])
  // No force is needed, because the branch still points to the commit of `main` and no file has
  // changed.
  await manager.removeWorktree(path)
  expect([existsSync(path), await listBranches()]).toEqual([false, ['main']])
})

test('Work that is nowhere else goes only by force', async () => {
  const { path } = await create('work')
  // The second argument makes the commit in the worktree, so `main` does not have it yet.
  repository.commit({ 'b.txt': 'new' }, path)
  await expect(manager.removeWorktree(path)).rejects.toThrow('holds commits that no other branch has')
  // Once `main` holds the commit, the first reason to refuse is gone. The file written next has to
  // be refused for a reason of its own.
  repository.git('merge', '--quiet', 'work')
  repository.write({ 'c.txt': 'not committed' }, path)
  await expect(manager.removeWorktree(path)).rejects.toThrow('has uncommitted changes')
  expect(existsSync(join(path, 'c.txt'))).toBe(true)
  await manager.removeWorktree(path, { force: true, projectPath })
  expect(await listBranches()).toEqual(['main'])
})

test('Nothing is merged without room on the disk', async () => {
  const worktree = await create('work')
  repository.commit({ 'a.txt': 'two' }, worktree.path)
  // The inner `statfs` runs before the false result is queued, so it reads the real disk. One of
  // 1000 blocks is left, which is 4 KiB with blocks of 4096 bytes. The result serves one call, so
  // the second merge sees the real room again.
  vi.mocked(statfs).mockResolvedValueOnce(Object.assign(await statfs(projectPath), { blocks: 1000, bavail: 1 }))
  await expect(merge(worktree)).rejects.toThrow('The disk is full')
  expect(await merge(worktree)).toMatchObject({ merged: true })
})

test('An interrupted removal is finished by the next one', async () => {
  const { path } = await create('lost')
  // The folder is gone, but git still has its record of the worktree, as after a removal that
  // stopped halfway.
  rmSync(path, { recursive: true })
  await manager.removeWorktree(path)
  // Nothing is left to remove by now, and asking again must not fail.
  await manager.removeWorktree(path, { force: true, projectPath })
  expect(await listBranches()).toEqual(['main'])

  // This time it is the other way round: a folder without a record in git. The project has to be
  // named, as no record leads to it any more.
  mkdirSync(path)
  writeFileSync(join(path, 'left.txt'), '')
  await expect(manager.removeWorktree(path, { projectPath })).rejects.toThrow('not empty')
  await manager.removeWorktree(path, { force: true, projectPath })
  // A missing folder needs no force, even though the one with a file in it did.
  await manager.removeWorktree(path, { projectPath })
  expect(existsSync(path)).toBe(false)
})

test('Nothing outside of managed storage is removed', async () => {
  const outside = join(base.root, 'outside')
  // The comma makes the folder first and then gives the path of the file in it.
  writeFileSync((mkdirSync(outside), join(outside, 'kept.txt')), '')
  const link = join(base.dataDir, 'worktrees', 'shop', 'link')
  mkdirSync(dirname(link), { recursive: true })
  symlinkSync(outside, link)
  const linkedFolder = join(base.dataDir, 'worktrees', 'linked')
  // By its text, `linked/outside` lies below the managed folder, but the link leads to `outside`
  // in the base folder. Comparing the paths as written would let it pass.
  symlinkSync(base.root, linkedFolder)
  for (const [path, reason] of [
    [projectPath, 'outside LoomDesk managed storage'],
    [outside, 'outside LoomDesk managed storage'],
    [join(base.dataDir, 'worktrees'), 'outside LoomDesk managed storage'],
    [link, 'Refusing to remove a symlink'],
    [join(linkedFolder, 'outside'), 'escapes LoomDesk managed storage'],
  ] as const) {
    // Force is given, so the refusal comes from the place of the folder and not from what it
    // holds.
    await expect(manager.removeWorktree(path, { force: true, projectPath })).rejects.toThrow(reason)
  }
  expect([existsSync(join(outside, 'kept.txt')), existsSync(join(projectPath, 'a.txt'))]).toEqual([true, true])
})

test('Projects of the same name do not remove the worktrees of each other as unknown folders', async () => {
  const other = createRepository(join(base.root, 'other', 'shop'))
  // Both projects are named `shop`, so this worktree lies in `worktrees/shop`, which also counts
  // as a managed folder of the first project.
  const { path } = await manager.createWorktree({ projectPath: other.folder, newBranch: 'theirs' })
  other.commit({ 'b.txt': '' }, path)
  // The first project is named, and yet the commits of the other are found. The worktree is judged
  // by the repository it belongs to.
  await expect(manager.removeWorktree(path, { projectPath })).rejects.toThrow('no other branch has')
  await manager.removeWorktree(path, { force: true, projectPath })
  // The one line left is the main checkout, so the record went from the other repository too.
  expect(other.git('worktree', 'list').split('\n')).toHaveLength(1)
})

test('A branch whose folder was lost is taken up with its commits, unless somebody has locked it', async () => {
  const { path } = await create('plan')
  repository.commit({ 'b.txt': 'kept' }, path)
  const { path: stale } = await create('stale')
  for (const folder of [path, stale]) rmSync(folder, { recursive: true })
  await expect(create('plan')).rejects.toThrow('already exists')
  expect(await create('plan', { reuseExisting: true })).toEqual({ path, branch: 'plan' })
  // The second time the folder is there already, and the same worktree is handed back.
  expect(await create('plan', { reuseExisting: true })).toEqual({ path, branch: 'plan' })
  expect(readFileSync(join(path, 'b.txt'), 'utf8')).toBe('kept')
  // `stale` is still listed though its folder is gone: taking up one branch must not prune the
  // records of others.
  expect(await listBranches()).toEqual(['main', 'plan', 'stale'])

  repository.git('worktree', 'lock', path)
  rmSync(path, { recursive: true })
  await expect(create('plan', { reuseExisting: true })).rejects.toThrow(
    `Cannot recover locked worktree registration for branch "plan": ${path}`,
  )
  // The refusal leaves both the record and its lock in place.
  expect((await manager.listWorktrees(projectPath))[1]).toMatchObject({ branch: 'plan', isLocked: true })
})

test('Worktrees whose names would give the same folder get folders of their own, also after one was lost', async () => {
  const other = createRepository(join(base.root, 'other', 'shop'))
  const theirs = await manager.createWorktree({ projectPath: other.folder, newBranch: 'fix/a' })
  // Both names give `fix-a`, which the other project has taken already. They are made one after
  // the other, so the first gets `-2` and the second `-3`.
  const [first, second] = [await create('fix/a'), await create('fix-a')]
  const folder = join(base.dataDir, 'worktrees', 'shop', 'fix-a')
  expect([theirs, first, second].map(({ path }) => path)).toEqual([folder, `${folder}-2`, `${folder}-3`])

  repository.commit({ 'b.txt': 'kept' }, second.path)
  // With both folders gone, `fix-a-2` is free on the disk as well. The branch must still come back
  // to `-3`, where its own record points.
  for (const { path } of [first, second]) rmSync(path, { recursive: true })
  expect(await create('fix-a', { reuseExisting: true })).toEqual(second)
  expect(readFileSync(join(second.path, 'b.txt'), 'utf8')).toBe('kept')

  // One of the person's own, on a drive that is missing, keeps what is staged there.
  const own = join(base.root, 'drive/own')
  // This worktree is made by git alone and lies outside of the managed folders.
  repository.git('worktree', 'add', '--quiet', '-b', 'own', own)
  rmSync(join(base.root, 'drive'), { recursive: true })
  await expect(create('own', { reuseExisting: true })).rejects.toThrow(`The branch "own" is checked out at ${own}`)
  expect(await listBranches()).toContain('own')
})

test('Where a branch has the name of a folder of others, people hear which one is in the way', async () => {
  // Git cannot keep a branch `loom` beside `loom/mend-1`, as one name would have to be both a
  // branch and a folder of branches. The two cases here cover both directions.
  repository.git('branch', 'loom')
  repository.git('branch', 'fix/a')
  await expect(create('loom/mend-1')).rejects.toThrow('The branch "loom" is in the way of "loom/mend-1"')
  await expect(create('fix')).rejects.toThrow('The branch "fix/a" is in the way of "fix"')
  // `loom` and `fix/a` exist without a worktree and so are not listed. What this shows is that the
  // failed attempts left no worktree behind.
  expect(await listBranches()).toEqual(['main'])
})

test('A worktree leaves out what the project leaves out, and belongs to the innermost repository', async () => {
  repository.commit({ 'big/film.txt': '', 'b.txt': '' })
  // The first pattern takes everything in, and the second takes the one file out again.
  repository.git('sparse-checkout', 'set', '--no-cone', '/*', '!/big/film.txt')
  const { path } = await create('sparse')
  expect([existsSync(join(path, 'b.txt')), existsSync(join(path, 'big/film.txt'))]).toEqual([true, false])

  // The inner repository lies within the project's folder. Its own file in the new worktree tells
  // that the outer one was not used.
  const inner = createRepository(join(projectPath, 'inner'), { 'inner.txt': '' })
  const ofInner = await manager.createWorktree({ projectPath: inner.folder, newBranch: 'inner' })
  expect(existsSync(join(ofInner.path, 'inner.txt'))).toBe(true)
})

test('A branch without commits of its own begins anew where the project is by now', async () => {
  repository.git('branch', 'plan')
  // `plan` stays on the older commit while `main` moves on, so `new.txt` can only come from a
  // fresh start.
  repository.commit({ 'new.txt': '' })
  const { path } = await create('plan', { reuseExisting: true })
  expect(existsSync(join(path, 'new.txt'))).toBe(true)
})

test('A branch that others have published begins there, and only remotes and branches of the repository count', async () => {
  const remote = createRepository(join(base.root, 'remote'))
  remote.git('checkout', '--quiet', '-b', 'plan')
  remote.commit({ 'published.txt': '' })
  repository.git('remote', 'add', 'origin', remote.folder)
  const { path } = await create('plan', { fetchRemote: 'origin' })
  expect(gitIn(path, 'rev-parse', 'HEAD')).toBe(remote.git('rev-parse', 'plan'))
  remote.commit({ 'later.txt': '' })
  // The worktree is in place and has no commits beyond the published ones, so it moves on to the
  // later commit.
  expect(await create('plan', { fetchRemote: 'origin', reuseExisting: true })).toMatchObject({ path })
  expect(gitIn(path, 'rev-parse', 'HEAD')).toBe(remote.git('rev-parse', 'plan'))
  // The exclude file counts for all worktrees of the repository, so `.env` is ignored in this one
  // too. The remote then publishes a file of that name, and the one that lies there has to outlast
  // the update.
  repository.write({ '.git/info/exclude': '.env' })
  repository.write({ '.env': 'own' }, path)
  remote.commit({ '.env': 'published' })
  await create('plan', { fetchRemote: 'origin', reuseExisting: true })
  expect(readFileSync(join(path, '.env'), 'utf8')).toBe('own')
  // The remote has no branch `merged`, so it begins at the project's own commit.
  const merged = await create('merged', { fetchRemote: 'origin' })
  expect(gitIn(merged.path, 'rev-parse', 'HEAD')).toBe(repository.git('rev-parse', 'HEAD'))

  // Git would read a remote of this form as an option that names a program to run. The file `ran`
  // would give away that it did.
  const program = `--upload-pack=touch ${join(base.root, 'ran')};`
  await expect(create('x', { fetchRemote: program })).rejects.toThrow('no remote')
  // Some of these read as options, `@{-1}` means the branch checked out before, and `a..b` is a
  // range of commits.
  for (const branch of ['--detach', '-b', 'a b', '@{-1}', 'a..b']) {
    await expect(create(branch)).rejects.toThrow('not a valid branch name')
  }
  await expect(create('x', { baseBranch: '--all' })).rejects.toThrow('There is no branch')
  expect(existsSync(join(base.root, 'ran'))).toBe(false)
  expect(repository.git('branch', '--list', 'x')).toBe('')
})

test('Of two worktrees that change one line, the first is merged, and the second leaves the project as it was', async () => {
  const [first, second] = [await create('first'), await create('second')]
  repository.commit({ 'a.txt': 'first\n' }, first.path)
  repository.write({ 'a.txt': 'second\n' }, second.path)
  await expect(merge(second)).rejects.toThrow('has uncommitted changes')
  // Nothing new is written; this commits the change already lying in the worktree.
  repository.commit({}, second.path)

  repository.write({ 'a.txt': 'of the person' })
  await expect(merge(first)).rejects.toThrow('worktree.unsaved {"files":"a.txt"}')
  repository.git('checkout', '--quiet', 'a.txt')
  // `main` has not moved since the worktree was made, so it only has to be moved forward.
  expect(await merge(first)).toEqual({ merged: true, fastForward: true })
  repository.write({ 'own.txt': 'of the person' })
  // Size alone would not tell a file left alone from one written and put back. The times in the
  // result do.
  const untouched = statSync(join(projectPath, 'a.txt'))
  await expect(merge(second)).rejects.toThrow(/conflicted and was aborted.*: a\.txt/)
  expect(statSync(join(projectPath, 'a.txt'))).toEqual(untouched)

  // With options of the person's own, only the merge itself shows whether there are conflicts.
  repository.git('config', 'branch.main.mergeoptions', '--no-ff')
  await expect(merge(second)).rejects.toThrow(/conflicted and was aborted.*: a\.txt/)
  expect(repository.git('status', '--porcelain')).toBe('?? own.txt')
  // With this option git settles the conflict in favour of the merged branch. It is no
  // fast-forward, since `main` already has the commit of `first`.
  repository.git('config', 'branch.main.mergeoptions', '-X theirs')
  expect(await merge(second)).toEqual({ merged: true, fastForward: false })
  expect(readFileSync(join(projectPath, 'a.txt'), 'utf8')).toBe('second\n')
})

// Each row gives the kind for the title, the person's ignored path, the path that the branch
// brings, and options for merges into `main`.
test.each([
  ['file', '.env', '.env', ''],
  ['folder, where a file comes', 'data/own.db', 'data', ''],
  ['file, where a folder comes', 'data', 'data/new.txt', ''],
  ['file, with options of the person for merges', '.env', '.env', '--no-ff'],
])('A merge never replaces an ignored %s', async (_, own, theirs, options) => {
  repository.commit({ '.gitignore': '.env\ndata\n', tracked: '' })
  const { path } = await create('work')
  // The branch no longer ignores anything, so it can commit a file where the person has an ignored
  // one.
  repository.commit({ '.gitignore': '', [theirs]: 'of the agent' }, path)
  // The person's file is ignored here and stays out of the commit. `later.txt` goes in, so the two
  // branches part and a fast-forward is not possible.
  repository.commit({ 'later.txt': '', [own]: 'of the person' })
  if (options !== '') repository.git('config', 'branch.main.mergeoptions', options)
  await expect(merge({ path })).rejects.toThrow('worktree.unsaved')
  expect(readFileSync(join(projectPath, own), 'utf8')).toBe('of the person')

  // What git tracks may change its kind.
  rmSync(join(projectPath, own.split('/')[0] ?? ''), { recursive: true })
  // `tracked` turns from a file into a folder. With the person's ignored file out of the way, this
  // change of kind must not be taken for a loss.
  rmSync(join(path, 'tracked'))
  repository.commit({ 'tracked/new.txt': '' }, path)
  await merge({ path })
  expect(existsSync(join(projectPath, 'tracked/new.txt'))).toBe(true)
})

test('A merge that the person is in the middle of stays, and so does a project on another branch', async () => {
  const { path } = await create('work')
  repository.commit({ 'b.txt': '' }, path)
  repository.git('branch', 'theirs')
  // `main` and `theirs` change the same line from the same start, which makes the conflict needed
  // below.
  repository.commit({ 'a.txt': 'mine\n' })
  repository.git('checkout', '--quiet', 'theirs')
  repository.commit({ 'a.txt': 'theirs\n' })
  await expect(merge({ path })).rejects.toThrow('(currently on "theirs")')
  repository.git('checkout', '--quiet', 'main')
  // Git fails on the conflict and leaves the merge open, which is the state wanted here.
  expect(() => repository.git('merge', 'theirs')).toThrow('Command failed')
  await expect(merge({ path })).rejects.toThrow('A merge is already under way')
  // `UU` marks a file changed on both sides and not yet settled, so the person's merge was not
  // aborted.
  expect(repository.git('status', '--porcelain')).toBe('UU a.txt')
})

test('Submodules are there without being fetched, and commits made in them come back', async () => {
  const library = createRepository(join(base.root, 'library'), { 'lib.txt': 'one\n' })
  // Git by default refuses to clone submodules from local paths, so this one command allows it.
  repository.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.folder, 'lib')
  repository.commit({})
  // With the source gone, the worktree can get the submodule only from what the project already
  // has.
  rmSync(library.folder, { recursive: true })
  const { path } = await create('work')
  expect(readFileSync(join(path, 'lib/lib.txt'), 'utf8')).toBe('one\n')
  repository.write({ 'lib/lib.txt': 'two\n' }, path)
  await expect(manager.removeWorktree(path)).rejects.toThrow('has uncommitted changes')
  // The name and the address are given for this one commit, so it does not depend on settings of
  // the submodule.
  gitIn(join(path, 'lib'), '-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '--quiet', '--all', '--message=Two')
  repository.commit({}, path)
  await merge({ path })
  await manager.removeWorktree(path)
  // Neither the library nor the worktree exists any more. The update succeeds only if the merge
  // brought the submodule's commit into the project.
  repository.git('submodule', '--quiet', 'update')
  expect(readFileSync(join(projectPath, 'lib/lib.txt'), 'utf8')).toBe('two\n')
})

test('Files that only a program of the repository can write are not copied', async () => {
  // Git runs the smudge command while it writes files into a checkout. The worktree is refused
  // before that could matter.
  repository.git('config', 'filter.crypt.smudge', 'decrypt')
  await expect(create('a')).rejects.toThrow('pass through programs that its settings name')
})

test('Worktrees lie where the person wants them, and not below a drive that is missing', async () => {
  const root = join(base.root, 'drive', 'copies')
  // The folder does not exist yet, which stands for a drive that is missing. It must be refused
  // and not made.
  await base.config.set(worktreesRoot, root)
  await expect(create('a')).rejects.toThrow(`The folder for worktrees is not available: ${root}`)
  mkdirSync(root, { recursive: true })
  const configured = await create('a')
  expect(dirname(configured.path)).toBe(join(root, 'shop'))

  await folders.add(projectPath)
  // The project's own folder goes before the common root and is used as it is, without `shop`
  // below it.
  await folders.setWorktreesPath(projectPath, join(root, 'own'))
  const own = await create('b')
  expect(dirname(own.path)).toBe(join(root, 'own'))
  // The first worktree lies under the common root and the second in the project's own folder. Both
  // places still count as managed.
  for (const { path } of [configured, own]) await manager.removeWorktree(path)

  // The common root is read even for a project with a folder of its own, so a relative one stops
  // the removal too.
  await base.config.set(worktreesRoot, 'relative')
  await expect(manager.removeWorktree(own.path, { projectPath })).rejects.toThrow(
    'The worktrees folder must be an absolute path: relative',
  )
})
