/*
 * Checks against real git repositories in temporary folders that `runGit` starts no program named
 * by a repository's settings, while the person's own filters and Git LFS stay at work. Planted
 * programs write to a trace file, so a missing trace shows that none of them ran. Other cases read
 * back the settings in force, or look at how a call fails. Each test begins with an empty
 * repository and a settings file of the person inside `folder`.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { createRepository, gitIn } from '../../../../test/support/repository.ts'
import { needsForeignFilters, runGit } from './index.ts'

let folder: string
/**
 * Goes through `runGit` as well, so even the commands that prepare a test run under the rules
 * being tested.
 */
const git = async (...args: string[]) => (await runGit(folder, args)).stdout.trim()

beforeEach(async () => {
  folder = useFolder()
  // `config --global` writes to this file, so the tests neither read nor change the settings of
  // whoever runs them.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'person.gitconfig'))
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  await git('init')
})
afterEach(() => vi.unstubAllEnvs())

test('Runs nothing that a repository names, but the filters of the person', async () => {
  const trace = join(folder, 'trace')
  const program = join(folder, 'program')
  // Passes its input on unchanged, so only the trace can tell that it ran.
  writeFileSync(program, `#!/bin/sh\necho ran >> '${trace}'\ncat\n`)
  chmodSync(program, 0o755)
  await git('config', 'core.fsmonitor', program)
  // Git would start these when it updates a ref or writes the index, as `update-ref` and `add` do
  // below.
  for (const hook of ['reference-transaction', 'post-index-change']) {
    writeFileSync(join(folder, '.git/hooks', hook), readFileSync(program), { mode: 0o755 })
  }
  for (const name of ['clean', 'smudge', 'process']) await git('config', `filter.loud.${name}`, program)
  // A required filter without a program makes git fail, so `add` works only if this is turned to
  // "false" as well.
  await git('config', 'filter.loud.required', 'true')
  await git('config', 'filter.shout.clean', program)
  // Named by both, the filter runs as the person has it: "text" is stored as "TEXT".
  await git('config', '--global', 'filter.shout.clean', 'tr a-z A-Z')
  writeFileSync(join(folder, '.gitattributes'), '*.txt filter=loud\n*.md filter=shout\n')
  writeFileSync(join(folder, 'a.txt'), 'text')
  writeFileSync(join(folder, 'a.md'), 'text')

  await git('add', 'a.txt', 'a.md')
  await git('status')
  await git('update-ref', 'refs/kept/1', await git('hash-object', '-w', 'a.txt'))
  // `checkout-index` leaves existing files alone, and then no smudge filter would be due.
  rmSync(join(folder, 'a.txt'))
  await git('checkout-index', 'a.txt')
  expect(existsSync(trace)).toBe(false)
  expect([await git('show', ':a.txt'), await git('show', ':a.md')]).toEqual(['text', 'TEXT'])
})

test('Runs nothing that a repository brings which lies in another, nor when only an index is written', async () => {
  const trace = join(folder, 'trace')
  const places = ['.', 'lib', 'lib/deep'].map((place) => join(folder, 'project', place))
  for (const place of places) {
    createRepository(place, {}).write({ 'a.txt': 'text' })
    // Git trusts no file that is newer than its index.
    utimesSync(join(place, 'a.txt'), 4e9, 4e9)
  }
  // Deepest first, since an outer repository records an inner one by its commit, which must exist
  // by then.
  for (const [depth, place] of [...places.entries()].toReversed()) {
    gitIn(place, '-c', 'advice.addEmbeddedRepo=false', 'add', '--all')
    gitIn(place, 'commit', '--quiet', '--message=All')
    writeFileSync(join(place, '.git/info/attributes'), `*.txt filter=loud${depth}\n`)
    const settings = depth === 0 ? 'config' : 'more'
    // The config itself then holds no word of a filter. The include alone must be enough for git
    // to be asked.
    if (depth > 0) gitIn(place, 'config', 'include.path', settings)
    gitIn(place, 'config', '--file', `.git/${settings}`, `filter.loud${depth}.clean`, `echo ran >> '${trace}'; cat`)
  }
  const [project = '', lib = ''] = places
  const look = async (index?: string) => {
    // Adds b.txt to the index by mode and object, without a file of that name.
    const input = `100644 ${gitIn(project, 'rev-parse', ':a.txt')}\tb.txt\n`
    for (const args of [['update-index', '--index-info'], ['write-tree'], ['status'], ['add', '--all']]) {
      await runGit(project, args, { index, input })
    }
  }
  await look()
  // The first time takes the other repositories in, the second one looks into them.
  for (const _ of [1, 2]) await look(join(folder, 'own-index'))
  expect(existsSync(trace)).toBe(false)

  // What one of them calls Git LFS is none, and the others keep theirs.
  const clean = 'git-lfs clean -- %f'
  gitIn(project, 'config', 'filter.lfs.clean', clean)
  gitIn(lib, 'config', 'filter.lfs.clean', 'cat')
  // The alias shows the settings that git runs with, laid-over ones included. As "-c" comes first,
  // `runGit` does not take this for a plain `config`, and looks for filters.
  const ask = ['-c', 'alias.ask=!git config', 'ask', 'filter.lfs.clean']
  // In `lib` the value "cat" makes this a foreign filter, but the project's own Git LFS command is
  // preferred to switching it off.
  expect((await runGit(project, ask)).stdout.trim()).toBe(clean)
  // Git now gives "elsewhere" as the top folder of `lib`, so the entry "deep" in its index leads
  // to elsewhere/deep. `git config` fails for a name that is set nowhere, so the last call
  // succeeds only if that repository was found.
  gitIn(lib, 'config', 'core.worktree', join(folder, 'elsewhere'))
  createRepository(join(folder, 'elsewhere/deep'))
  gitIn(join(folder, 'elsewhere/deep'), 'config', 'filter.far.clean', `touch '${trace}'`)
  expect((await runGit(project, [...ask.slice(0, -1), 'filter.far.clean'])).stdout.trim()).toBe('')
})

test.skipIf(process.platform === 'win32').each(['.git/HEAD', '.git/config', '.git/refs/heads/main', '.gitignore'])(
  'Waits for no pipe in the place of the file "%s"',
  async (name) => {
    const place = createRepository(join(folder, 'unpacked')).folder
    // `mkfifo` fails where something exists already, and not every one of these files has to.
    rmSync(join(place, name), { force: true })
    execFileSync('mkfifo', [join(place, name)])
    mkdirSync(join(place, 'lib'))
    // The code comes from `refusePipe`, which finds the pipe from the folder above before git is
    // started.
    await expect(runGit(join(place, 'lib'), ['status'])).rejects.toMatchObject({ exitCode: 128 })
  },
)

test('Fetches nothing that a partial clone lacks through a program that its settings name', async () => {
  const trace = join(folder, 'trace')
  const { git: ask, folder: clone } = createRepository(join(folder, 'clone'))
  const settings = { url: clone, promisor: 'true', uploadpack: `touch '${trace}'; git-upload-pack` }
  for (const [name, value] of Object.entries(settings)) ask('config', `remote.origin.${name}`, value)
  const missing = ['cat-file', '-e', 'a'.repeat(40)]
  // `cat-file` touches no files, but the promisor setting still gets the transports looked at. The
  // command after the semicolon does not fit `KNOWN_TRANSPORT`, so every protocol is forbidden.
  await expect(runGit(clone, missing)).rejects.toThrow('not allowed')
  await expect(runGit(clone, ['rev-parse', `${missing[2]}^{tree}`])).rejects.toThrow('not allowed')
  expect(existsSync(trace)).toBe(false)

  // A plain program name fits the pattern, so git may fetch again, and the other side answers that
  // it lacks the object.
  ask('config', 'remote.origin.uploadpack', 'git-upload-pack')
  await expect(runGit(clone, missing)).rejects.toThrow('not our ref')
})

test('Leaves Git LFS at work, and knows where others would be needed', async () => {
  const lfs = { clean: 'git-lfs clean -- %f', smudge: 'git-lfs smudge -- %f', required: 'true' }
  for (const [name, value] of Object.entries(lfs)) await git('config', `filter.lfs.${name}`, value)
  await git('config', 'filter.strip.clean', 'strip')
  // Writing files through "cat" changes nothing, so this filter does not call for the person's own
  // git.
  await git('config', 'filter.strip.smudge', 'cat')
  expect(await needsForeignFilters(folder)).toBe(false)
  const readSetting = (name: string) => git('-c', 'alias.ask=!git config --default none', 'ask', name)
  expect(await readSetting('filter.lfs.smudge')).toBe(lfs.smudge)
  // Begins like Git LFS, but the pattern must match to the end, so the second command makes it
  // foreign.
  await git('config', 'filter.crypt.smudge', 'git-lfs smudge -- %f; decrypt')
  expect(await needsForeignFilters(folder)).toBe(true)

  // The settings can name programs for Git LFS itself, also where the person has set that up for all repositories.
  await git('config', '--remove-section', 'filter.crypt')
  await git('config', '--remove-section', 'filter.lfs')
  expect(await readSetting('lfs.fetchExclude')).toBe('none')
  // Any such program for Git LFS counts as a transport, and then no file is fetched: the exclusion
  // becomes "*".
  await git('config', 'lfs.customTransfer.own.path', 'sh')
  expect(await readSetting('lfs.fetchExclude')).toBe('*')
  await git('config', 'lfs.Extension.own.clean', 'sh')
  expect(await readSetting('lfs.Extension.own.clean')).toBe('cat')
})

test('Finds filters that a worktree has, from its repository or by itself', async () => {
  const worktree = join(folder, 'worktree')
  // An empty tree is enough for a first commit, without which the worktree would have nothing to
  // check out.
  const tree = await git('hash-object', '-t', 'tree', '-w', '/dev/null')
  await git('config', 'user.name', 'Ana')
  await git('config', 'user.email', 'ana@example.com')
  await git('worktree', 'add', '--detach', worktree, await git('commit-tree', tree, '-m', 'First'))
  expect(await needsForeignFilters(worktree)).toBe(false)

  // Lets the worktree keep settings in a file of its own, which the main folder does not read.
  // Hence true for one and false for the other.
  await git('config', 'extensions.worktreeConfig', 'true')
  await git('-C', worktree, 'config', '--worktree', 'filter.crypt.smudge', 'decrypt')
  expect([await needsForeignFilters(worktree), await needsForeignFilters(folder)]).toEqual([true, false])

  await git('-C', worktree, 'config', '--worktree', '--unset', 'filter.crypt.smudge')
  writeFileSync(join(folder, 'more'), '[filter "crypt"]\nsmudge = decrypt\n')
  // Counted from the config file inside .git, so it leads to `more` in the folder. The worktree
  // gets there through the settings it shares.
  await git('config', 'include.path', '../more')
  expect(await needsForeignFilters(worktree)).toBe(true)
})

test('Says what git says, and why it was ended', async () => {
  await expect(git('rev-parse', '--verify', 'HEAD')).rejects.toMatchObject({
    message: 'fatal: Needed a single revision',
    exitCode: 128,
  })
  // Already aborted before git starts. The caller gets the signal's own reason, and no `GitError`.
  const signal = AbortSignal.abort(new Error('Stopped.'))
  await expect(runGit(folder, ['status'], { signal })).rejects.toThrow('Stopped.')
})
