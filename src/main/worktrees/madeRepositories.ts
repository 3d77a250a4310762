import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { runGit } from '@loomdesk/engine-core/git'
import { localizedError } from '@loomdesk/ipc'
import { splitList } from '../git/index.ts'

/**
 * Lists the repositories that were made within a copy since a commit. Some programs make one for whoever begins an application
 * with them. Git keeps the number of its last commit, if it has any, and none of its files.
 */
export async function listMadeRepositories(checkout: string, since?: string): Promise<string[]> {
  const run = async (...args: string[]) => splitList((await runGit(checkout, args)).stdout)
  const untracked = await run('ls-files', '--others', '--exclude-standard', '-z')
  const made = untracked.filter((path) => path.endsWith('/')).map((path) => path.slice(0, -1))
  // A submodule can be fetched again.
  if (since === undefined || existsSync(join(checkout, '.gitmodules'))) return made
  const added = await run('diff-index', '--cached', '-z', '--raw', '--no-renames', '--diff-filter=A', since)
  return [...made, ...added.filter((_, index) => added[index - 1]?.startsWith(':000000 160000 '))]
}

/** Their files would stay behind, and go with the copy. */
export async function refuseMadeRepositories(checkout: string, baseBranch: string): Promise<void> {
  const start = await runGit(checkout, ['merge-base', `refs/heads/${baseBranch}`, 'HEAD']).catch(() => undefined)
  const made = await listMadeRepositories(checkout, start?.stdout.trim())
  if (made.length === 0) return
  const folders = made.join(', ')
  const message = `These folders are repositories of their own, whose files would stay behind: ${folders}. Delete the folder .git in each of them and add their files, or have git ignore them.`
  throw localizedError(message, 'worktree.madeRepositories', { folders })
}
