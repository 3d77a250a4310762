/*
 * Runs real git in a temporary home to check which places are reported as holding or naming the
 * programs that git runs. The repository is kept apart from the project, so `.git` is a file
 * there, and the lookup has to follow it to reach the settings.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { findGitPrograms } from './gitPrograms.ts'

let home: string
let project: string

beforeEach(() => {
  home = useFolder()
  project = join(home, 'project')
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', '')
  execFileSync('git', ['init', '-q', `--separate-git-dir=${join(home, 'repository')}`, project])
  return () => vi.unstubAllEnvs()
})

const git = (...args: string[]) => execFileSync('git', ['-C', project, ...args])

// `.husky/_` is expected as its parent `.husky`, and `~/my hooks` under the stubbed HOME, where
// `--global` writes too.
test.each([
  { settings: 'of the repository', args: ['core.hooksPath', '.githooks'], hooks: 'project/.githooks' },
  { settings: 'of husky', args: ['core.hooksPath', '.husky/_'], hooks: 'project/.husky' },
  { settings: 'of the person', args: ['--global', 'core.hooksPath', '~/my hooks'], hooks: 'my hooks' },
])('hooks are found by the settings $settings', ({ args, hooks }) => {
  git('config', ...args)
  mkdirSync(join(project, 'packages'))
  for (const folder of [project, join(project, 'packages')])
    expect(findGitPrograms(folder)).toContain(join(home, hooks))
})

test('a worktree runs what the settings of its repository name, wherever that lies', () => {
  git('config', 'core.hooksPath', '.githooks')
  // `git worktree add` needs a commit to check out.
  git('-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-q', '--allow-empty', '-m', 'first')
  const workTree = join(home, 'worktree')
  git('worktree', 'add', '-q', workTree)
  // The relative hooks path counts from the worktree, though the setting stands in the shared
  // repository, which is found through `commondir`.
  expect(findGitPrograms(workTree)).toEqual(
    expect.arrayContaining([join(home, '.gitconfig'), join(home, 'repository'), join(workTree, '.githooks')]),
  )
})
