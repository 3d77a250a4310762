import { chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { needsForeignFilters, runGit } from './runGit.ts'

let folder: string
const git = async (...args: string[]) => (await runGit(folder, args)).stdout.trim()

beforeEach(async () => {
  folder = useFolder()
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'person.gitconfig'))
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  await git('init')
})
afterEach(() => vi.unstubAllEnvs())

test('Runs nothing that a repository names, but the filters of the person', async () => {
  const trace = join(folder, 'trace')
  const program = join(folder, 'program')
  writeFileSync(program, `#!/bin/sh\necho ran >> '${trace}'\ncat\n`)
  chmodSync(program, 0o755)
  await git('config', 'core.fsmonitor', program)
  for (const hook of ['reference-transaction', 'post-index-change']) {
    writeFileSync(join(folder, '.git/hooks', hook), readFileSync(program), { mode: 0o755 })
  }
  for (const name of ['clean', 'smudge', 'process']) await git('config', `filter.loud.${name}`, program)
  await git('config', 'filter.loud.required', 'true')
  await git('config', 'filter.shout.clean', program)
  await git('config', '--global', 'filter.shout.clean', 'tr a-z A-Z')
  writeFileSync(join(folder, '.gitattributes'), '*.txt filter=loud\n*.md filter=shout\n')
  writeFileSync(join(folder, 'a.txt'), 'text')
  writeFileSync(join(folder, 'a.md'), 'text')

  await git('add', 'a.txt', 'a.md')
  await git('status')
  await git('update-ref', 'refs/kept/1', await git('hash-object', '-w', 'a.txt'))
  rmSync(join(folder, 'a.txt'))
  await git('checkout-index', 'a.txt')
  expect(existsSync(trace)).toBe(false)
  expect([await git('show', ':a.txt'), await git('show', ':a.md')]).toEqual(['text', 'TEXT'])
})

test('Leaves Git LFS at work, and knows where others would be needed', async () => {
  const lfs = { clean: 'git-lfs clean -- %f', smudge: 'git-lfs smudge -- %f', required: 'true' }
  for (const [name, value] of Object.entries(lfs)) await git('config', `filter.lfs.${name}`, value)
  await git('config', 'filter.strip.clean', 'strip')
  await git('config', 'filter.strip.smudge', 'cat')
  expect(await needsForeignFilters(folder)).toBe(false)
  expect(await git('-c', 'alias.ask=!git config', 'ask', 'filter.lfs.smudge')).toBe(lfs.smudge)
  await git('config', 'filter.crypt.smudge', 'git-lfs smudge -- %f; decrypt')
  expect(await needsForeignFilters(folder)).toBe(true)
})

test('Finds filters that a worktree has, from its repository or by itself', async () => {
  const worktree = join(folder, 'worktree')
  const tree = await git('hash-object', '-t', 'tree', '-w', '/dev/null')
  await git('config', 'user.name', 'Ana')
  await git('config', 'user.email', 'ana@example.com')
  await git('worktree', 'add', '--detach', worktree, await git('commit-tree', tree, '-m', 'First'))
  expect(await needsForeignFilters(worktree)).toBe(false)

  await git('config', 'extensions.worktreeConfig', 'true')
  await git('-C', worktree, 'config', '--worktree', 'filter.crypt.smudge', 'decrypt')
  expect([await needsForeignFilters(worktree), await needsForeignFilters(folder)]).toEqual([true, false])

  await git('-C', worktree, 'config', '--worktree', '--unset', 'filter.crypt.smudge')
  writeFileSync(join(folder, 'more'), '[filter "crypt"]\nsmudge = decrypt\n')
  await git('config', 'include.path', '../more')
  expect(await needsForeignFilters(worktree)).toBe(true)
})

test('Says what git says, and why it was ended', async () => {
  await expect(git('rev-parse', '--verify', 'HEAD')).rejects.toMatchObject({
    message: 'fatal: Needed a single revision',
    exitCode: 128,
  })
  const signal = AbortSignal.abort(new Error('Stopped.'))
  await expect(runGit(folder, ['status'], { signal })).rejects.toThrow('Stopped.')
})
