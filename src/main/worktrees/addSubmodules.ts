import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { GitError, runGit } from '@loomdesk/engine-core/git'

/**
 * Fills the submodules of a new worktree, as far as the project has theirs. Each becomes a worktree of the project's own one,
 * so that commits made there are not lost, and nothing is fetched.
 */
export async function addSubmodules(checkout: string, worktree: string): Promise<void> {
  if (!existsSync(join(worktree, '.gitmodules'))) return
  const { stdout } = await runGit(worktree, ['ls-files', '--stage', '-z'])
  for (const entry of stdout.split('\0')) {
    const [, commit = '', path = ''] = /^160000 (\w+) 0\t([^]+)$/.exec(entry) ?? []
    if (path === '' || !existsSync(join(checkout, path, '.git'))) continue
    try {
      await runGit(join(checkout, path), ['worktree', 'add', '--detach', join(worktree, path), commit])
    } catch (error) {
      // The project has not fetched that commit. An empty folder is what git itself leaves.
      if (error instanceof GitError && error.exitCode !== undefined) continue
      throw error
    }
    await addSubmodules(join(checkout, path), join(worktree, path))
  }
}
