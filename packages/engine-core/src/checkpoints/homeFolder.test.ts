/*
 * Takes checkpoints of a repository that is itself the home folder, and of one that is not. In the
 * first, untracked files must stay out of the checkpoint and untouched by a restore. In the
 * second, they belong in it.
 */
import { existsSync, readFileSync } from 'node:fs'
import { relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { createRepository } from '../../../../test/support/repository.ts'
import { openLoneCheckpoints } from './openLone.fixture.ts'

test('in a home folder, checkpoints hold what git follows, and no restore removes what it follows only since', async () => {
  const { folder, git, write } = createRepository(useFolder(), { '.bashrc': 'old', '.profile': 'old' })
  onTestFinished(() => void vi.unstubAllEnvs())
  // Systems differ in which of the two names the home folder, so both point at the repository.
  vi.stubEnv('HOME', folder)
  vi.stubEnv('USERPROFILE', folder)
  write({ 'film.mp4': 'large', '.zshrc': 'mine' })
  const checkpoints = openLoneCheckpoints(useFolder(), folder)
  await checkpoints.take('s')
  const ref = git('for-each-ref', '--format=%(refname)', 'refs/tarvo').split('\n')[0] ?? ''
  expect(git('ls-tree', '-r', '--name-only', ref)).toBe('.bashrc\n.profile')

  write({ '.bashrc': 'new', '.profile': 'new', 'film.mp4': 'other' })
  // Followed only after the checkpoint, which therefore lacks it. The comparison must not list it,
  // and the full restore below must not delete it as a file that was added since.
  git('add', '.zshrc')
  git('commit', '--quiet', '--message=More')
  expect((await checkpoints.compare('s', 0)).map(({ relativePath }) => relativePath)).toEqual(['.bashrc', '.profile'])
  await expect(checkpoints.restore('s', 0, ['../outside'])).rejects.toThrow('escapes workspace')
  // Restores one file alone, so ".bashrc" keeps "new" until the restore without paths.
  await checkpoints.restore('s', 0, ['./.profile'])
  const read = () => ['.bashrc', '.profile', 'film.mp4'].map((name) => readFileSync(`${folder}/${name}`, 'utf8'))
  expect(read()).toEqual(['new', 'old', 'other'])
  await checkpoints.restore('s', 0)
  expect(read()).toEqual(['old', 'old', 'other'])
  expect(existsSync(`${folder}/.zshrc`)).toBe(true)
})

test('a project is no home folder because "HOME" names none, and its checkpoints hold all files', async () => {
  const { folder, git, write } = createRepository(useFolder(), { 'a.txt': 'old' })
  onTestFinished(() => void vi.unstubAllEnvs())
  // As "~" would be, for a program that runs in the project.
  vi.stubEnv('HOME', relative(process.cwd(), `${folder}/~`))
  write({ 'new.txt': 'mine' })
  await openLoneCheckpoints(useFolder(), folder).take('s')
  const ref = git('for-each-ref', '--format=%(refname)', 'refs/tarvo').split('\n')[0] ?? ''
  // "new.txt" was never added to git, so it would be missing here if the folder counted as home.
  expect(git('ls-tree', '-r', '--name-only', ref)).toBe('a.txt\nnew.txt')
})
