import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { git } from './git.ts'

const MARKS = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD', 'rebase-merge', 'rebase-apply']

/** Whether the person is in the middle of a merge, a rebase or the like. */
export async function isMerging(folder: string): Promise<boolean> {
  const paths = await git(folder, ['rev-parse', ...MARKS.flatMap((mark) => ['--git-path', mark])])
  return paths.split(/\r?\n/).some((path) => path !== '' && existsSync(resolve(folder, path)))
}
