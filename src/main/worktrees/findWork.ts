import { runGit } from '@loomdesk/engine-core'
import type { UnmergedWork } from '@loomdesk/ipc/areas/worktree'
import { splitList } from '../git/index.ts'

/** The commit from which an agent's copy begins is no work of that agent. */
export const SNAPSHOT_MESSAGE = 'loomdesk: session snapshot'

/** Counts what a checkout holds that is nowhere else: changes, and commits that no other branch has. */
export async function findWork(checkout: string, branch?: string): Promise<UnmergedWork> {
  const [changes, commits] = await Promise.all([listChanges(checkout), countOwnCommits(checkout, 'HEAD', branch)])
  return { changes: changes.length, commits }
}

/** The state and the path of each, as git prints them. A new folder is one entry. */
export async function listChanges(checkout: string, { ignoreSubmodules = false } = {}): Promise<string[]> {
  const submodules = `--ignore-submodules=${ignoreSubmodules ? 'dirty' : 'none'}`
  const args = ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=normal', submodules]
  const { stdout } = await runGit(checkout, args)
  return splitList(stdout)
}

/** What was only pushed under the same name is not merged anywhere yet. */
export async function countOwnCommits(folder: string, commit: string, branch = ''): Promise<number> {
  const others = branch
    ? [`--exclude=${branch}`, '--branches', `--exclude=*/${branch}`, '--remotes']
    : ['--branches', '--remotes']
  const args = ['rev-list', '--count', '--invert-grep', `--grep=^${SNAPSHOT_MESSAGE}$`, commit, '--not', ...others]
  return Number((await runGit(folder, args)).stdout)
}
