import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { findHead, git } from './git.ts'

export interface Head {
  commit: string
  /** Absent where a commit is checked out that is no branch's. */
  branch?: string
}

/** Answers what is checked out. Nothing outside of a repository, and before its first commit. */
export async function readHead(folder: string): Promise<Head | undefined> {
  try {
    const [commit, branch] = await Promise.all([findHead(folder), readBranch(folder)])
    return commit === undefined ? undefined : { commit, ...(branch !== '' && { branch }) }
  } catch {
    return undefined
  }
}

/** When another commit was checked out last, in milliseconds. Nothing where git keeps no record of that. */
export async function readHeadTime(folder: string): Promise<number | undefined> {
  try {
    const record = (await git(folder, ['rev-parse', '--git-path', 'logs/HEAD'])).trim()
    return (await stat(resolve(folder, record))).mtimeMs
  } catch {
    return undefined
  }
}

/** Answers the current branch. Empty where a commit is checked out that is no branch's. */
async function readBranch(folder: string): Promise<string> {
  return (await git(folder, ['branch', '--show-current'])).trim()
}

export const headSha = async (folder: string): Promise<string> => (await git(folder, ['rev-parse', 'HEAD'])).trim()

export const treeSha = async (folder: string): Promise<string> =>
  (await git(folder, ['rev-parse', 'HEAD^{tree}'])).trim()

export async function isRepo(folder: string): Promise<boolean> {
  return git(folder, ['rev-parse', '--is-inside-work-tree']).then(
    (answer) => answer.trim() === 'true',
    () => false,
  )
}

/** The branch that was committed to last comes first. */
export async function listBranches(folder: string): Promise<string[]> {
  const options = ['--sort=-committerdate', '--format=%(refname:lstrip=2)', 'refs/heads']
  return (await git(folder, ['for-each-ref', ...options])).split('\n').filter((name) => name !== '')
}
