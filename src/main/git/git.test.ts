/*
 * Runs the git service against real repositories in temporary folders and compares its answers
 * with the files on disk and with what git itself prints. `beforeEach` renews the shared `folder`
 * and `trashed` and makes an empty repository, on which the helpers then work. A test usually
 * commits a first state, changes files behind the service's back, and then lists, commits or
 * discards. `discard` stands between the tests and `discardChanges`: it takes the part of the
 * trash and notes what was moved there.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { discardChanges } from './discardChanges.ts'
import { readFirstChanges } from './gitDiff.ts'
import { gitService } from './index.ts'
import { WorkspaceStates } from './workspaceStates.ts'

let folder: string
let trashed: string[]

beforeEach(() => {
  folder = useFolder()
  trashed = []
  // The stubs must come before the first `run`, whose git inherits this environment. They keep the
  // settings of the person and the computer out of the results. The named file lies within `.git`,
  // so it would never show up as a new file.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, '.git/person'))
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  run('init', '--quiet', '--initial-branch=main')
})

/**
 * The name and e-mail hold for this one command only, so the service under test still finds no
 * author unless a test sets one. A failing git makes this throw.
 */
const run = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'ignore'],
  }).toString()
const read = (path: string) => readFileSync(join(folder, path), 'utf8')
function write(files: Record<string, string>) {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
}
function commitAll(files: Record<string, string>) {
  write(files)
  run('add', '--all')
  run('commit', '--quiet', '--message=First')
}
/**
 * Deletes for real, as a trash would, so that git restores a folder from which the new files are
 * already gone. The names are noted relative to `place`.
 */
const discard = (place = folder) =>
  discardChanges(place, async (paths) => {
    trashed.push(...paths.map((path) => path.slice(place.length + 1)))
    for (const path of paths) rmSync(path, { recursive: true })
  })

test('All that has changed is listed and shown, under its name, whatever the settings of the repository say', async () => {
  // Nine equal lines let git pair `old.txt` with `renamed.txt`, although nobody told it of the
  // move.
  const lines = Array.from({ length: 9 }, (_, at) => `line ${at}\n`).join('')
  commitAll({ 'año.sql': 'a\n', 'old.txt': lines, 'gone.txt': 'x\n', '.gitignore': 'ignored\n' })
  write({ 'año.sql': 'a\nb\n', 'new/say "hi"\n.txt': '++1\n--2', ignored: 'x', picture: 'a\0b', empty: '' })
  renameSync(join(folder, 'old.txt'), join(folder, 'renamed.txt'))
  rmSync(join(folder, 'gone.txt'))
  // If git ran one of the two programs set below, this file would appear. The two prefix settings
  // would change the `a/` and `b/` before the paths.
  const hostile = join(folder, '.git/hostile')
  for (const name of ['diff.noprefix', 'diff.mnemonicPrefix']) run('config', name, 'true')
  for (const name of ['diff.external', 'core.fsmonitor']) run('config', name, `touch ${hostile}`)

  expect(await gitService.listChanges(folder)).toEqual([
    { path: 'año.sql', kind: 'modified', added: 1, removed: 0 },
    { path: 'empty', kind: 'added', added: 0, removed: 0 },
    { path: 'gone.txt', kind: 'deleted', added: 0, removed: 1 },
    { path: 'new/say "hi"\n.txt', kind: 'added', added: 2, removed: 0 },
    { path: 'picture', kind: 'added', added: 0, removed: 0, isBinary: true },
    { path: 'renamed.txt', previousPath: 'old.txt', kind: 'renamed', added: 0, removed: 0 },
  ])
  const text = await gitService.diff(folder)
  expect(await gitService.readChanges(folder)).toEqual({ files: await gitService.listChanges(folder), diff: text })
  expect(text).toContain('--- a/año.sql\n+++ b/año.sql\n@@ -1 +1,2 @@\n a\n+b\n')
  // The added text `++1` and `--2` prints as `+++1` and `+--2`, which resembles the header of a
  // file. The counts are not misled, since they come from `--numstat` and not from the patch.
  expect(text).toContain('@@ -0,0 +1,2 @@\n+++1\n+--2\n')
  // Both names have to be passed on to git. With the new path alone, it would see an added file
  // and no rename.
  expect(await gitService.diff(folder, [{ path: 'renamed.txt', previousPath: 'old.txt' }])).toMatch(
    /^diff --git a\/old.txt b\/renamed.txt\nsimilarity index 100%\n/,
  )
  // The status does not look for renames among new files: 3 tracked files differ and 4 are new,
  // which makes 7 where the list above has 6. Removed are the 9 lines of `old.txt` and the one of
  // `gone.txt`. Lines of new files are not counted, so only `b` is added.
  expect(await gitService.status(folder)).toMatchObject({ added: 1, removed: 10, changedFiles: 7, clean: false })
  expect(existsSync(hostile)).toBe(false)
  // Nothing was staged for it.
  expect(run('diff', '--cached', '--name-only')).toBe('')
})

test('The first lines of a long change come without the rest, and a short one comes whole', async () => {
  // The patch comes to about 134,000 bytes, well over the 50,000 that are read at first. The check
  // mark takes three bytes, so a limit in bytes can also fall within a character.
  const lines = Array.from({ length: 9000 }, (_, at) => `line ${at} ✓\n`)
  write({ 'a.txt': lines.join('') })
  const { files, diff = '', isBeginning } = await readFirstChanges(folder)
  // The count covers the whole file even though the text is cut, because the list comes from a git
  // process of its own.
  expect(files).toEqual([{ path: 'a.txt', kind: 'added', added: 9000, removed: 0 }])
  expect(isBeginning).toBe(true)
  expect(diff.length).toBeGreaterThan(20_000)
  // The line break after `diff` shows that the beginning ends with a whole line.
  expect((await gitService.diff(folder)).startsWith(`${diff}\n`)).toBe(true)

  write({ 'a.txt': 'a\n' })
  expect(await readFirstChanges(folder)).toEqual(await gitService.readChanges(folder))
})

test('A repository without a commit, a detached head and a folder without a repository', async () => {
  write({ 'a.txt': 'a\n' })
  // The new file counts as changed, but its line does not until it is staged, while `listChanges`
  // counts it at once. Without a commit, the comparison is with the empty folder.
  expect(await gitService.status(folder)).toMatchObject({ branch: 'main', added: 0, changedFiles: 1, clean: false })
  expect(await gitService.listChanges(folder)).toEqual([{ path: 'a.txt', kind: 'added', added: 1, removed: 0 }])
  expect(await gitService.readHead(folder)).toBeUndefined()
  expect(await gitService.log(folder, 10)).toEqual([])
  run('add', '--all')
  expect(await gitService.status(folder)).toMatchObject({ added: 1, changedFiles: 1, clean: false })
  // Once it is out of the index, the file is merely untracked. Moving it to the trash is then all
  // there is to do, and `discardChanges` returns before it asks git to restore anything.
  run('rm', '--cached', '--quiet', 'a.txt')
  await discard()
  expect(trashed).toEqual(['a.txt'])

  commitAll({ 'a.txt': 'a\n' })
  const commit = await gitService.headSha(folder)
  expect(await gitService.readHead(folder)).toEqual({ commit, branch: 'main' })
  // Git keeps the time of a commit in whole seconds, yet the answer must not be earlier than the
  // file that went into it.
  expect(await gitService.readHeadTime(folder)).toBeGreaterThanOrEqual(statSync(join(folder, 'a.txt')).mtimeMs)
  run('checkout', '--quiet', '--detach')
  expect(await gitService.readHead(folder)).toEqual({ commit })
  expect(await gitService.status(folder)).toMatchObject({ branch: '', changedFiles: 0, clean: true })

  const elsewhere = useFolder()
  expect(await gitService.isRepo(elsewhere)).toBe(false)
  // The functions are called apart from `gitService`, so they must not depend on `this`.
  for (const fails of [gitService.status, gitService.listChanges, gitService.diff]) {
    await expect(fails(elsewhere)).rejects.toThrow('belongs to no git repository')
  }

  const copy = join(elsewhere, 'copy')
  // The copy only holds a pointer to `.git/worktrees` in the first folder. After the move, git's
  // error still names that path, and the message takes the name of the project from it.
  run('worktree', 'add', '--quiet', copy)
  renameSync(folder, `${folder}-moved`)
  for (const fails of [gitService.status, gitService.readChanges]) {
    await expect(fails(copy)).rejects.toThrow(`is a copy of ${folder}, which is no longer there`)
  }
  renameSync(`${folder}-moved`, folder)
})

test('People read that there is no git, or no folder any more', async () => {
  await expect(gitService.readChanges(join(folder, 'gone'))).rejects.toThrow(`${folder}/gone" is no longer there`)
  // The folder holds no program called `git`, so starting it fails with `ENOENT`.
  vi.stubEnv('PATH', folder)
  // Without this, `beforeEach` of the next test would not find git either. It drops the settings
  // stubs as well, which `beforeEach` sets again.
  onTestFinished(() => void vi.unstubAllEnvs())
  await expect(gitService.readChanges(folder)).rejects.toThrow('Git is not installed')
})

test('A part of a repository is seen, committed and discarded without the rest', async () => {
  commitAll({ 'a.txt': 'a\n', 'part/b.txt': 'b\n' })
  const part = join(folder, 'part')
  const { config } = openTestBase({ settings: { 'git.authorName': 'Ana', 'git.authorEmail': 'ana@b.example' } })
  write({ 'a.txt': 'changed\n', 'part/b.txt': 'changed\n', 'part/c.txt': 'c\n', 'd.txt': 'd\n' })
  // Staged outside the part, this change has to outlast both the commit and the discarding below.
  run('add', 'a.txt')
  // Paths are relative to the folder that was asked about, not to the top of the repository.
  expect((await gitService.listChanges(part)).map(({ path }) => path)).toEqual(['b.txt', 'c.txt'])
  expect(gitService.changedPaths(await gitService.statusDetailed(part))).toEqual(['b.txt', 'c.txt'])

  // Nobody has told git a name, and it must not make one up.
  run('config', 'user.useConfigOnly', 'true')
  await expect(gitService.commit(part, { message: 'Part' }, openTestBase().config)).rejects.toThrow('git.noAuthor')
  // Git takes a lock file that exists for another program at work, and does not remove it by
  // itself.
  write({ '.git/index.lock': '' })
  await expect(gitService.commit(part, { message: 'Part' }, config)).rejects.toThrow('git.locked')
  rmSync(join(folder, '.git', 'index.lock'))
  const { hash } = await gitService.commit(part, { message: 'Part' }, config)
  // `a.txt` is still staged, but `--only` keeps it out, so for the part there is nothing left.
  await expect(gitService.commit(part, { message: 'Part' }, config)).rejects.toThrow('git.nothingToCommit')
  expect(run('show', '--format=%H %an %ce', '--name-only', 'HEAD')).toBe(
    `${hash} Ana ana@b.example\n\npart/b.txt\npart/c.txt\n`,
  )
  write({ 'part/b.txt': 'again\n' })
  await discard(part)
  expect([read('part/b.txt'), read('a.txt'), read('d.txt')]).toEqual(['changed\n', 'changed\n', 'd\n'])
  expect(run('diff', '--cached', '--name-only')).toBe('a.txt\n')
})

test('Discarding brings back what was committed, moves new files to the trash and leaves ignored ones', async () => {
  commitAll({ 'a.txt': 'a\n', 'b.txt': 'b\n', '.gitignore': '*.key\n' })
  write({ 'a.txt': 'x', 'staged.txt': 's', 'new/1': '1', 'new/in/2': '2', 'mixed/3': '3', 'mixed/my.key': 'k' })
  run('add', 'staged.txt')
  run('mv', 'b.txt', 'c.txt')
  // The trash comes before git restores anything. When it fails, the changed text must still be
  // there.
  await expect(discardChanges(folder, () => Promise.reject(new Error('No trash.')))).rejects.toThrow('No trash.')
  expect(read('a.txt')).toBe('x')

  await discard()
  // `new` goes as one folder because it holds nothing but new files, at both levels. `mixed` has
  // two files on disk and only one of them is new, so `mixed/3` goes alone and the ignored key
  // stays. Of the rename, `c.txt` is trashed and `b.txt` comes back from the commit.
  expect(trashed.toSorted()).toEqual(['c.txt', 'mixed/3', 'new', 'staged.txt'])
  expect([read('a.txt'), read('b.txt'), read('mixed/my.key')]).toEqual(['a\n', 'b\n', 'k'])
  expect(await gitService.status(folder)).toMatchObject({ clean: true })
})

test('A merge under way is neither discarded nor committed with both versions in a file', async () => {
  commitAll({ 'a.txt': 'a\n' })
  run('checkout', '--quiet', '-b', 'other')
  commitAll({ 'a.txt': 'other\n' })
  run('checkout', '--quiet', 'main')
  commitAll({ 'a.txt': 'main\n' })
  // A conflict makes git exit with an error, and the message of the failed call repeats its
  // command.
  expect(() => run('merge', 'other')).toThrow('merge other')
  const { config } = openTestBase()

  expect(await gitService.listChanges(folder)).toMatchObject([{ path: 'a.txt', isInConflict: true }])
  await expect(discard()).rejects.toThrow('under way')
  // The refusal has to come before `git add`, which would mark the conflict as solved.
  await expect(gitService.commit(folder, { message: 'Merge' }, config)).rejects.toThrow('both versions')
  expect(read('a.txt')).toContain('<<<<<<<')

  write({ 'a.txt': 'both\n' })
  // This `config` names no author, so the commit relies on the repository's own settings.
  run('config', 'user.name', 'A')
  run('config', 'user.email', 'a@b.example')
  await gitService.commit(folder, { message: 'Merge' }, config)
  // `%P` prints the parents. Two of them show that the commit concluded the merge and did not
  // replace it with an ordinary one.
  expect(run('show', '--no-patch', '--format=%P').trim().split(' ')).toHaveLength(2)
})

test('A commit has the message, the authors and the hooks that people have set up, and no repository within', async () => {
  const settings = {
    'git.commitTemplate': '{{message}} [{{message}}]',
    'git.authorName': 'Ana',
    'git.authorEmail': 'ana@b.example',
    'git.coAuthoredBy': true,
    'git.coAuthoredByTrailer': 'Bo <bo@b.example>',
  }
  const { config } = openTestBase({ settings })
  write({ 'a.txt': 'a\n', 'b.txt': 'b\n' })
  // It has no commit yet, and git would refuse to add such a repository.
  execFileSync('git', ['init', '--quiet', 'within'], { cwd: folder })
  const hook = join(folder, '.git/hooks/pre-commit')
  writeFileSync(hook, '#!/bin/sh\necho No luck. >&2; exit 1', { mode: 0o755 })
  // `$&` has a meaning in replacement strings, so it survives only because the template is filled
  // in by a function. A line with `#` could be dropped as a comment, were the message edited by
  // hand.
  await expect(gitService.commit(folder, { message: '$& #1' }, config)).rejects.toThrow('No luck.')
  rmSync(hook)

  await gitService.commit(folder, { message: '$& #1' }, config)
  expect(run('show', '--no-patch', '--format=%an %B')).toBe(
    'Ana $& #1 [$& #1]\n\nCo-Authored-By: Bo <bo@b.example>\n\n',
  )
  expect(run('ls-files')).toBe('a.txt\nb.txt\n')
  // The repository within is still there and in no commit, but does not count as a change.
  expect(await gitService.status(folder)).toMatchObject({ clean: true })
  await expect(gitService.commit(folder, { message: 'None' }, config)).rejects.toThrow('nothing')

  write({ 'a.txt': 'x\n', 'b.txt': 'x\n' })
  // `b.txt` is staged and `a.txt` is not, yet only the path that was handed over may end up in the
  // commit.
  run('add', 'b.txt')
  run('config', 'user.name', 'A')
  run('config', 'user.email', 'a@b.example')
  await gitService.commitPaths(folder, ['a.txt'], 'Approved')
  expect(run('show', '--name-only', '--format=%s')).toBe('Approved\n\na.txt\n')
  expect((await gitService.log(folder, 1)).map(({ message }) => message)).toEqual(['Approved'])
})

test('Counts binary files, but not their lines', () => {
  // The added lines are 10 + 3 and the removed ones 2 + 0. The dashes of the binary file count as
  // zero, and the blank line is no file.
  expect(gitService.parseNumstat('10\t2\ta\n\n-\t-\tb\n3\t0\tc\n')).toEqual({ added: 13, removed: 2, changedFiles: 3 })
})

test('Each session of a list is marked, with its answer or soon afterwards', async () => {
  commitAll({ 'clean/a': 'a', 'dirty/b': 'b' })
  write({ 'dirty/b': 'x' })
  // Two sessions share a folder and one has a folder that does not exist. All lie in one
  // repository, so the change in `dirty` must not mark `clean`.
  const places = { clean: 'clean', dirty: 'dirty', dirtyToo: 'dirty', unavailable: 'gone' }
  const sessions = Object.entries(places).map(
    ([id, place]) => ({ id, environmentId: 'local', workspaceRoot: join(folder, place) }) as SessionSummary,
  )
  const { broadcast, events } = openTestBase()
  const listed = await new WorkspaceStates({ broadcast, listSessions: () => sessions }).mark(sessions)
  // A state can be in the answer or arrive as an event later. Events are spread last and win, and
  // polling waits for them.
  const marks = () =>
    Object.fromEntries([
      ...listed.map(({ id, workspaceState }) => [id, workspaceState]),
      ...events.map((event) => [event.sessionId, event.kind === 'workspace-state' && event.payload.workspaceState]),
    ])
  await expect.poll(marks).toEqual({ clean: 'clean', dirty: 'dirty', dirtyToo: 'dirty', unavailable: 'unavailable' })
})

test('a folder that changes while it is read is read once more', async () => {
  commitAll({ a: 'a' })
  write({ a: 'x' })
  // Somebody discards the change as soon as git has found it.
  const program = `#!/bin/sh\nPATH='${process.env.PATH}'\ngit "$@"\ngit -C '${folder}' checkout --quiet -- a\n`
  // Within `.git`, the script is not itself a new file that would make the folder dirty.
  writeFileSync(join(folder, '.git/git'), program, { mode: 0o755 })
  vi.stubEnv('PATH', `${join(folder, '.git')}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { broadcast, events } = openTestBase()
  const session = { id: 'chat', environmentId: 'local', workspaceRoot: folder }
  const states = new WorkspaceStates({ broadcast, listSessions: () => [session] })
  // The first reading finds the change that is gone a moment later. Two refreshes at once must
  // still end in a single event, with the state that holds in the end.
  await Promise.all([states.refresh(folder), states.refresh(folder)])
  expect(events.map(({ payload }) => payload)).toEqual([{ workspaceState: 'clean' }])
})
