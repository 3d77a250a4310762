import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { runGit } from '@loomdesk/engine-core/git'
import { localizedError } from '@loomdesk/ipc'
import { splitList } from '../git/index.ts'

/**
 * Lists the folders of a copy from which git takes no files, though some were written there since a commit. Some programs make a
 * repository for whoever begins an application with them: git keeps the number of its last commit, if it has any.
 */
export async function listMadeRepositories(checkout: string, since?: string): Promise<string[]> {
  const run = async (...args: string[]) => splitList((await runGit(checkout, args)).stdout)
  const untracked = await run('ls-files', '--others', '--exclude-standard', '-z')
  const made = untracked.flatMap((path) => (path.endsWith('/') ? path.slice(0, -1) : []))
  const seen = [...made, ...(await listFilledGaps(checkout))]
  // A submodule can be fetched again.
  if (since === undefined || existsSync(join(checkout, '.gitmodules'))) return seen
  const added = await run('diff-index', '--cached', '-z', '--raw', '--no-renames', '--diff-filter=A', since)
  return [...new Set([...seen, ...added.filter((_, index) => added[index - 1]?.startsWith(':000000 160000 '))])]
}

/** A repository within the project is an empty folder in a copy, and git does not look at what is written there. */
export async function listFilledGaps(checkout: string): Promise<string[]> {
  const { stdout } = await runGit(checkout, ['ls-files', '--stage', '-z'])
  const gaps = splitList(stdout).flatMap((entry) => /^160000 \w+ \d\t([^]+)$/.exec(entry)?.[1] ?? [])
  return gaps.filter((path) => {
    const folder = join(checkout, path)
    if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return false
    const names = readdirSync(folder)
    return names.length > 0 && !names.includes('.git')
  })
}

/** Refuses to merge work with repositories that the agent has made: git takes no files from them, so they would be lost. */
export async function refuseMadeRepositories(checkout: string, baseBranch: string): Promise<void> {
  const start = await runGit(checkout, ['merge-base', `refs/heads/${baseBranch}`, 'HEAD']).catch(() => undefined)
  const made = await listMadeRepositories(checkout, start?.stdout.trim())
  if (made.length === 0) return
  const folders = made.join(', ')
  const message = `These folders are repositories of their own, whose files would stay behind: ${folders}. Delete the folder .git in each of them and add their files, or have git ignore them.`
  throw localizedError(message, 'worktree.madeRepositories', { folders })
}
