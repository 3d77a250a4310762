import { resolve } from 'node:path'
import { GitError, runGit } from '@loomdesk/engine-core/git'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'

/** Where a folder stands in its repository. */
export interface Place {
  /** The top of the repository. */
  checkout: string
  /** The folder within it. Empty for the top itself. */
  prefix: string
  /** Absent while no branch is checked out. */
  branch: string | undefined
}

/** Answers nothing unless the last commit holds the folder: a repository around it may be about something else. */
export async function findPlace(folder: string): Promise<Place | undefined> {
  try {
    return await readPlace(folder)
  } catch (error) {
    if (isWithoutRepository(error)) return undefined
    throw error
  }
}

/** Finds the place of a folder that is to be copied, or fails with the reason why it cannot be. */
export async function requirePlace(folder: string): Promise<Place> {
  try {
    return await readPlace(folder)
  } catch (error) {
    refuseWithoutGit(error)
    if (!isWithoutRepository(error)) throw error
    throw localizedError(`There is nothing to copy in ${folder}.`, 'worktree.noCommit', undefined, error)
  }
}

async function readPlace(folder: string): Promise<Place> {
  // One question instead of three: plans with many tasks ask it all the time.
  const args = ['rev-parse', '--show-toplevel', '--show-prefix', 'HEAD:./', '--symbolic-full-name', 'HEAD']
  const [checkout = '', prefix = '', , head = ''] = (await runGit(folder, args)).stdout.split(/\r?\n/)
  const [, branch] = /^refs\/heads\/(.+)/.exec(head) ?? []
  return { checkout: resolve(checkout), prefix: prefix.replace(/\/$/, ''), branch }
}

/** Git says no to everything there, or is not installed. */
export function isWithoutRepository(error: unknown): boolean {
  return error instanceof GitError && (error.exitCode !== undefined || isWithoutGit(error))
}

/** Stands in for a list that has failed because there is no repository, and rethrows all other errors. */
export function emptyWithoutRepository(error: unknown): never[] {
  if (isWithoutRepository(error)) return []
  throw error
}

/** Says in a sentence that git is missing, if that is why it has failed. */
export function refuseWithoutGit(error: unknown): void {
  if (!(error instanceof GitError) || !isWithoutGit(error)) return
  const message = 'Git is not installed on this computer. Copies of projects need it.'
  throw localizedError(message, 'worktree.noGit', undefined, error)
}

function isWithoutGit({ cause }: GitError): boolean {
  return hasErrorCode(cause, 'ENOENT')
}

export async function readBranch(folder: string): Promise<string | undefined> {
  const { stdout } = (await unlessRefused(runGit(folder, ['symbolic-ref', '--quiet', '--short', 'HEAD']))) ?? {}
  return stdout?.trim()
}

/** Git answers a question with "no" by its exit code. */
export async function unlessRefused<T>(answer: Promise<T>): Promise<T | undefined> {
  try {
    return await answer
  } catch (error) {
    if (error instanceof GitError && error.exitCode === 1) return undefined
    throw error
  }
}
