import { resolve } from 'node:path'
import { GitError, runGit } from '@loomdesk/engine-core'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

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
  const ask = async (...args: string[]) => (await runGit(folder, args)).stdout.split(/\r?\n/)
  try {
    const [checkout = '', prefix = ''] = await ask('rev-parse', '--show-toplevel', '--show-prefix')
    await ask('rev-parse', '--verify', '--quiet', 'HEAD:./')
    return { checkout: resolve(checkout), prefix: prefix.replace(/\/$/, ''), branch: await readBranch(folder) }
  } catch (error) {
    if (isWithoutRepository(error)) return undefined
    throw error
  }
}

/** Git says no to everything there, or is not installed. */
export function isWithoutRepository(error: unknown): boolean {
  return error instanceof GitError && (error.exitCode !== undefined || hasErrorCode(error.cause, 'ENOENT'))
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
