import { accessSync, constants, existsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { git } from './git.ts'

/** What git runs with a commit, and with a merge, which is mostly a commit as well. */
export const COMMIT_HOOKS = ['pre-commit', 'prepare-commit-msg', 'commit-msg', 'post-commit'] as const
export const MERGE_HOOKS = ['pre-merge-commit', 'prepare-commit-msg', 'commit-msg', 'post-merge'] as const

/** Answers which of these hooks the repository of a folder has. */
export async function listHooks(folder: string, names: readonly string[]): Promise<string[]> {
  const args = ['rev-parse', ...names.flatMap((name) => ['--git-path', `hooks/${name}`])]
  const paths = (await git(folder, args, { asPerson: true })).split('\n')
  return names.filter((_, index) => isRun(resolve(folder, paths[index] ?? '')))
}

function isRun(path: string): boolean {
  const folder = dirname(path)
  // Husky has a starter for each hook there is, which runs the project's own script beside the folder.
  if (basename(folder) === '_' && existsSync(join(folder, 'h'))) return existsSync(join(folder, '..', basename(path)))
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    // Git leaves out what it cannot run.
    return false
  }
}
