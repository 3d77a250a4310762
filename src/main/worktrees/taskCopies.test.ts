/*
 * Runs TaskCopies against real git repositories in temporary folders, with the engine's parts
 * wired together as openCopies does it. A test takes a copy of a project, changes files in the
 * copy and often in the project too, then calls integrate and compares the status it answers with
 * history, index and files. The order matters: what the project holds when the copy is made counts
 * as its starting point, and what changes there later counts as the person's own work. The three
 * outcomes checked are integrated, conflict and waiting.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createRepository, gitIn } from '../../../test/support/repository.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { FolderStore } from '../folders/index.ts'
import { TaskCopies } from './taskCopies.ts'
import { UnfinishedCopies } from './unfinishedCopies.ts'
import { WorktreeFolders } from './worktreeFolders.ts'
import { WorktreeManager } from './worktreeManager.ts'

// With spy, the module keeps its real functions, and a test can still replace a single call. Only
// the test about disk space does so, for statfs.
vi.mock(import('node:fs/promises'), { spy: true })

/**
 * Each call builds its own repository and managers, so tests share no state.
 */
function openCopies() {
  const base = openTestBase()
  const projectPath = join(base.root, 'shop')
  // The blank lines keep the first and the last line in separate hunks. One side can change "one"
  // and the other "two" without a conflict.
  const lines = 'one\n\n\n\ntwo\n'
  const repository = createRepository(projectPath, {
    'a.txt': lines,
    'b.txt': lines,
    'c.txt': lines,
    '.gitignore': 'x\n',
  })
  const folders = new WorktreeFolders({ ...base, folders: new FolderStore(base) })
  const manager = new WorktreeManager({ ...base, folders })
  const copies = new TaskCopies({ ...base, folders, manager, unfinished: new UnfinishedCopies(base) })
  const place = { projectPath, workspaceRoot: projectPath }
  // The assignment id follows from the item unless a test passes one, which it needs for two
  // copies of the same item.
  const create = (itemId = 'tests', assignmentId = `s:${itemId}:12345678`) =>
    copies.create({ ...place, sessionId: 's', itemId, assignmentId })
  const read = (name: string, folder = projectPath) => readFileSync(join(folder, name), 'utf8')
  const status = () => repository.git('status', '--porcelain')
  return { ...repository, copies, projectPath, create, read, status }
}

test('A task becomes one commit, and what the person has staged, changed and ignored stays as it is', async () => {
  const { copies, create, git, projectPath, read, status, write } = openCopies()
  write({ 'b.txt': 'staged\n', 'new.txt': 'new\n' })
  git('add', 'b.txt')
  const copy = await create()
  expect([read('b.txt', copy.worktreePath), read('new.txt', copy.worktreePath)]).toEqual(['staged\n', 'new\n'])
  expect([await copies.isOf(projectPath, copy), await copies.isOf(dirname(projectPath), copy)]).toEqual([true, false])
  // The copy already differs from the last commit by b.txt and new.txt, but these came with it and
  // are not work of the task.
  expect(await copies.hasWork(copy)).toBe(false)

  write({ 'a.txt': 'three\n\n\n\ntwo\n' }, copy.worktreePath)
  // One change is committed in the copy and the next is left untracked. Both have to arrive in the
  // same single commit.
  gitIn(copy.worktreePath, 'commit', '--all', '--message=Three')
  write({ 'made.txt': 'made\n' }, copy.worktreePath)
  expect(await copies.hasWork(copy)).toBe(true)
  // Meanwhile, the person goes on.
  write({ 'b.txt': 'staged\nand changed\n', x: 'ignored\n' })
  write({ 'c.txt': 'committed\n' })
  // With --only, the commit takes c.txt and leaves the staged b.txt in the index, so the branch
  // moves on while staged work is pending.
  git('commit', '--quiet', '--only', 'c.txt', '--message=Mine')
  const before = status()

  const result = await copies.integrate(projectPath, copy, 'Write\n the tests')
  expect(result).toEqual({ status: 'integrated', commit: git('rev-parse', 'HEAD') })
  // The line break in the title becomes part of one subject line, and the copy's own commit
  // "Three" does not show up in the project's history.
  expect(git('log', '--format=%s')).toBe('Write the tests\nMine\nChange')
  // b.txt and new.txt were in the copy as well, but they are the person's and must stay out of the
  // commit.
  expect(git('show', '--name-only', '--format=')).toBe('a.txt\nmade.txt')
  // ":b.txt" reads the index, which still holds "staged" although the file has a further line by
  // now.
  expect([status(), git('show', ':b.txt'), read('x')]).toEqual([before, 'staged', 'ignored\n'])
  // After a crash, nobody knows of it.
  expect(await copies.integrate(projectPath, copy, 'Write the tests')).toEqual(result)
  // The session has gone elsewhere meanwhile.
  await copies.remove(dirname(projectPath), copy)
  expect([existsSync(copy.worktreePath), git('branch', '--format=%(refname:short)')]).toEqual([false, 'main'])
})

test('A task that changes what the person has not committed goes to the files alone', async () => {
  const { copies, create, git, projectPath, read, status, write } = openCopies()
  write({ 'b.txt': 'one\n\n\n\ntwo\nmine\n' })
  git('add', 'b.txt')
  const copy = await create()
  // These two bytes are not valid UTF-8, so a file that passed through a decoded string would come
  // out different.
  const text = Buffer.from([0xe9, 0x0a])
  writeFileSync(join(copy.worktreePath, 'latin.txt'), text)
  write({ 'b.txt': 'one\n\n\n\ntwo\nmine\ntheirs\n' }, copy.worktreePath)
  const head = git('rev-parse', 'HEAD')
  // The person changes the first line after the copy was made, while the task has added a last
  // one. The merged file must hold both.
  write({ 'b.txt': 'later\n\n\n\ntwo\nmine\n' })
  // No commit is answered, since one with b.txt would have to include lines that the person has
  // not committed.
  expect(await copies.integrate(projectPath, copy, 'Add theirs')).toEqual({ status: 'integrated' })
  expect(read('b.txt')).toBe('later\n\n\n\ntwo\nmine\ntheirs\n')
  // The index keeps the version staged before, the file has moved on, and HEAD is unchanged.
  expect([git('rev-parse', 'HEAD'), status()]).toEqual([head, 'MM b.txt\n?? latin.txt'])
  expect(readFileSync(join(projectPath, 'latin.txt'))).toEqual(text)
})

test.each(['committed', 'saved'])('A conflict with what the person has %s is solved in the copy', async (state) => {
  const { copies, create, git, projectPath, read, status, write } = openCopies()
  const copy = await create()
  write({ 'a.txt': 'theirs\n\n\n\ntwo\n', 'made.txt': 'made\n' }, copy.worktreePath)
  write({ 'a.txt': 'mine\n\n\n\ntwo\n', 'b.txt': 'mine\n' })
  if (state === 'committed') git('commit', '--quiet', '--all', '--message=Mine')
  const before = [git('rev-parse', 'HEAD'), status(), read('a.txt')]
  // The second round integrates with the markers still in the file. It must report the same
  // conflict, neither taking the markers for a solution nor nesting new ones.
  for (const _ of ['first', 'without a solution']) {
    const result = await copies.integrate(projectPath, copy, 'Change')
    expect(result).toMatchObject({ status: 'conflict', reason: expect.stringContaining('a.txt') })
    expect(read('a.txt', copy.worktreePath)).toMatch(/^<{7} .+\nmine\n={7}\ntheirs\n>{7} /)
    expect([git('rev-parse', 'HEAD'), status(), read('a.txt')]).toEqual(before)
  }
  // Saving the file without markers is enough to solve the conflict; nothing is staged or
  // committed in the copy.
  write({ 'a.txt': 'both\n\n\n\ntwo\n' }, copy.worktreePath)
  expect(await copies.integrate(projectPath, copy, 'Change')).toMatchObject({ status: 'integrated' })
  expect([read('a.txt'), read('b.txt'), read('made.txt')]).toEqual(['both\n\n\n\ntwo\n', 'mine\n', 'made\n'])
  // In the "saved" case a.txt and b.txt are both changed but unstaged. The first entry lacks its
  // leading blank only because the helper's output is trimmed.
  expect(status()).toBe(state === 'committed' ? '' : 'M a.txt\n M b.txt\n?? made.txt')
})

test('While one agent solves a conflict, others that change the same file wait, but not it for them', async () => {
  const { copies, create, projectPath, read, write } = openCopies()
  const [first, second, third] = [await create('first'), await create('second'), await create('third')]
  // Each copy writes its own path into a.txt, so any two of them collide there.
  for (const { worktreePath } of [first, second, third]) write({ 'a.txt': `${worktreePath}\n` }, worktreePath)
  write({ 'c.txt': 'third\n' }, third.worktreePath)
  const integrate = async (copy: typeof first, ...others: (typeof first)[]) =>
    (await copies.integrate(projectPath, copy, 'Change', others)).status
  expect(await integrate(first, second, third)).toBe('integrated')
  expect(await integrate(second, third)).toBe('conflict')
  // The second copy is still solving its conflict in a.txt, so the third is held back instead of
  // getting a conflict that would soon be outdated.
  expect(await integrate(third, second)).toBe('waiting')
  write({ 'a.txt': 'solved\n' }, second.worktreePath)
  // The third copy changes a.txt too, but it is merely waiting. If it held up the second, neither
  // could ever go on.
  expect(await integrate(second, third)).toBe('integrated')
  expect(await integrate(third)).toBe('conflict')
  write({ 'a.txt': 'solved again\n' }, third.worktreePath)
  expect(await integrate(third)).toBe('integrated')
  expect([read('a.txt'), read('c.txt')]).toEqual(['solved again\n', 'third\n'])
})

test('An agent may rename the branch of its copy, and what the person has undone meanwhile does not come back', async () => {
  const { copies, create, git, projectPath, read, status, write } = openCopies()
  write({ 'b.txt': 'tried\n' })
  const copy = await create()
  write({ 'a.txt': 'theirs\n' }, copy.worktreePath)
  gitIn(copy.worktreePath, 'branch', '--move', 'feature')
  // The copy began with "tried" in b.txt. Only what differs from that beginning may be carried
  // back, or this undone text would return.
  git('checkout', '--quiet', 'b.txt')
  expect(await copies.integrate(projectPath, copy, 'Change')).toMatchObject({ status: 'integrated' })
  expect([read('a.txt'), read('b.txt'), status()]).toEqual(['theirs\n', 'one\n\n\n\ntwo\n', ''])
})

test('A task never overwrites what the person has told git to ignore', async () => {
  const { copies, create, projectPath, read, write } = openCopies()
  const copy = await create()
  // Emptying .gitignore makes x an ordinary new file in the copy, while the project still ignores
  // its own x. Git by itself treats ignored files as expendable when it merges.
  write({ '.gitignore': '', x: 'theirs\n' }, copy.worktreePath)
  write({ x: 'mine\n' })
  expect(await copies.integrate(projectPath, copy, 'Add x')).toMatchObject({ status: 'conflict' })
  expect(read('x')).toBe('mine\n')
})

test('A task waits while the person is merging, or has no branch', async () => {
  const { copies, create, git, projectPath, status, write } = openCopies()
  const copy = await create()
  write({ 'made.txt': 'made\n' }, copy.worktreePath)
  git('checkout', '--quiet', '--detach')
  expect(await copies.integrate(projectPath, copy, 'Add')).toMatchObject({ status: 'waiting' })
  git('checkout', '--quiet', 'main')
  git('switch', '--quiet', '--create', 'other')
  // The commit is empty, so the open merge changes no file and can be noticed only by git's own
  // merge state. Without --no-ff, main would simply move forward and no merge would be open.
  git('commit', '--allow-empty', '--quiet', '--message=Other')
  git('switch', '--quiet', 'main')
  git('merge', '--no-ff', '--no-commit', '--quiet', 'other')
  expect(await copies.integrate(projectPath, copy, 'Add')).toMatchObject({ status: 'waiting' })
  git('merge', '--abort')
  expect(await copies.integrate(projectPath, copy, 'Add')).toMatchObject({ status: 'integrated' })
  expect(status()).toBe('')
})

test('A task waits while the disk has no room for its files', async () => {
  const { copies, create, projectPath, read, write } = openCopies()
  write({ 'b.txt': 'not committed\n' })
  const copy = await create()
  write({ 'b.txt': 'not committed\ntwo\n' }, copy.worktreePath)
  const space = await statfs(projectPath)
  // Only the next call sees a nearly full disk, with 1 of 1000 blocks available. The second
  // attempt gets real numbers again.
  vi.mocked(statfs).mockResolvedValueOnce(Object.assign(space, { blocks: 1000, bavail: 1 }))
  const integrate = () => copies.integrate(projectPath, copy, 'Write the tests')
  expect(await integrate()).toMatchObject({ status: 'waiting' })
  expect(read('b.txt')).toBe('not committed\n')
  expect(await integrate()).toEqual({ status: 'integrated' })
  expect(read('b.txt')).toBe('not committed\ntwo\n')
})

test('A task waits for git commands of others, and tasks of the same name in two sessions each have their copy', async () => {
  const { copies, create, git, projectPath, write } = openCopies()
  const [copy, other] = [await create('tests', 's:tests:11111111'), await create('tests', 't:tests:22222222')]
  write({ 'a.txt': 'first\n' }, copy.worktreePath)
  write({ 'b.txt': 'second\n' }, other.worktreePath)
  // Git refuses to write the index as long as this file exists, just as if another command were
  // running.
  const lock = join(projectPath, '.git/index.lock')
  writeFileSync(lock, '')
  // Not awaited here, because the lock goes away only through the timer below. The integration has
  // to outlast those 1.5 seconds.
  const integration = copies.integrate(projectPath, copy, 'First')
  setTimeout(() => rmSync(lock), 1500)
  expect(await integration).toMatchObject({ status: 'integrated', commit: expect.any(String) })
  expect(await copies.integrate(projectPath, other, 'Second')).toMatchObject({ status: 'integrated' })
  expect(git('log', '--format=%s')).toBe('Second\nFirst\nChange')
})

test('Changes within a submodule are not lost with the copy', async () => {
  const { copies, create, git, projectPath, write } = openCopies()
  const library = createRepository(join(projectPath, '../library'))
  // Git does not clone submodules from local paths by default, so this one command allows it. The
  // blank in the name checks that the path is reported whole.
  git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.folder, 'my lib')
  git('commit', '--quiet', '--message=Library')
  const copy = await create()
  // The outer repository records just a commit for a submodule, so this edit could not travel in
  // the task's commit.
  write({ 'my lib/a.txt': 'changed\n' }, copy.worktreePath)
  const result = await copies.integrate(projectPath, copy, 'Change')
  expect(result).toMatchObject({ status: 'conflict', reason: expect.stringMatching(/: my lib$/) })
})

test('What lies in a repository that an agent has made is not lost with the copy', async () => {
  const { copies, create, projectPath, read } = openCopies()
  const copy = await create()
  createRepository(join(copy.worktreePath, 'web'), { 'index.html': 'Hello' })
  createRepository(join(copy.worktreePath, 'empty'), {})
  createRepository(join(copy.worktreePath, 'added'), { page: 'Page' })
  // Adding a nested repository stages only a pointer to its commit, not its files. That makes it a
  // different case from the two left untracked.
  gitIn(copy.worktreePath, 'add', '--no-warn-embedded-repo', 'added')
  const integrate = () => copies.integrate(projectPath, copy, 'Begin the website')
  expect(await integrate()).toMatchObject({
    status: 'conflict',
    reason: expect.stringMatching(/: empty, web, added\./),
  })
  // The pointer has to leave the index first. Once the .git folders are gone too, the files count
  // as ordinary new ones.
  gitIn(copy.worktreePath, 'rm', '--cached', '--force', '--quiet', 'added')
  for (const name of ['web', 'empty', 'added']) rmSync(join(copy.worktreePath, name, '.git'), { recursive: true })
  expect(await integrate()).toMatchObject({ status: 'integrated' })
  expect([read('web/index.html'), read('added/page')]).toEqual(['Hello', 'Page'])
})

test("What an agent writes where its copy lacks a repository of the person's is not lost", async () => {
  const { copies, create, projectPath } = openCopies()
  createRepository(join(projectPath, 'web'), { 'index.html': 'Hello' })
  const copy = await create()
  expect(await copies.hasWork(copy)).toBe(false)
  const path = join(copy.worktreePath, 'web/index.html')
  // writeFileSync makes no folders, so the copy must already have an empty "web" where the
  // person's repository lies.
  writeFileSync(path, 'Bye')
  expect(await copies.hasWork(copy)).toBe(true)
  const integrate = () => copies.integrate(projectPath, copy, 'Change the website')
  expect(await integrate()).toMatchObject({ status: 'conflict', reason: expect.stringContaining('own: web.') })
  // With the file gone the copy holds nothing of its own again, and integrating succeeds.
  rmSync(path)
  expect(await integrate()).toMatchObject({ status: 'integrated' })
})
