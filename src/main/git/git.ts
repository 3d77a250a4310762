import { GitError, readFilters as readGitFilters, runGit, type GitRun } from '@loomdesk/engine-core/git'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { localizedError, parseLocalizedError } from '@loomdesk/ipc'

/** Runs git in a folder and answers what it prints. People can read what is in its way: no git, no folder, another program. */
export async function git(folder: string, args: readonly string[], options?: GitRun): Promise<string> {
  return (await explainHindrance(folder, runGit(folder, args, options))).stdout
}

export const readFilters = (folder: string) => explainHindrance(folder, readGitFilters(folder))

async function explainHindrance<T>(folder: string, answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof GitError)) throw error
    if (hasErrorCode(error.cause, 'ENOENT')) {
      throw localizedError('Git is not installed on this computer.', 'git.notInstalled', undefined, error)
    }
    if (/^fatal: cannot change to .*: No such file or directory$/m.test(error.message)) {
      throw localizedError(`The folder "${folder}" is no longer there.`, 'git.folderGone', { folder }, error)
    }
    const [, lock] = /^fatal: Unable to create '(.+\.lock)': File exists/m.exec(error.message) ?? []
    if (lock !== undefined) {
      throw localizedError(`Another program is using the repository: ${lock}`, 'git.locked', { lock }, error)
    }
    if (!/^fatal: not a git repository/m.test(error.message)) throw error
    // A copy names the repository that it was made of.
    const [, project] = /^fatal: not a git repository: (.+)[/\\]\.git[/\\]worktrees[/\\]/m.exec(error.message) ?? []
    if (project === undefined) {
      throw localizedError(
        `The folder "${folder}" belongs to no git repository.`,
        'git.noRepository',
        { folder },
        error,
      )
    }
    const message = `The folder "${folder}" is a copy of ${project}, which is no longer there.`
    throw localizedError(message, 'git.projectGone', { project }, error)
  }
}

/** Whether the folder belongs to no repository. */
export function isWithoutRepository(error: unknown): boolean {
  return error instanceof Error && parseLocalizedError(error.message)?.key === 'git.noRepository'
}

/** Answers the last commit. Nothing where the repository has none yet. */
export async function findHead(folder: string): Promise<string | undefined> {
  try {
    return (await git(folder, ['rev-parse', '--verify', '--quiet', 'HEAD'])).trim()
  } catch (error) {
    if (error instanceof GitError && error.exitCode === 1) return undefined
    throw error
  }
}

/** Whether git has looked for the last commit in vain. */
export function isWithoutCommit(error: unknown): boolean {
  return (
    error instanceof GitError &&
    /unknown revision|ambiguous argument|(?:bad revision|invalid object name) 'HEAD'/.test(error.message)
  )
}

export const splitList = (text: string): string[] => text.split('\0').filter((field) => field !== '')
