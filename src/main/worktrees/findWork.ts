import { basename, relative, sep } from 'node:path'
import { INSTALLED_FOLDERS, runGit } from '@loomdesk/engine-core/git'
import { isPathInside } from '@loomdesk/engine-shared'
import type { UnmergedWork } from '@loomdesk/ipc/areas/worktree'
import { splitList } from '../git/index.ts'
import { leaveOutCarried } from './carryOver.ts'
import { listFilledGaps } from './madeRepositories.ts'

/** The commit from which an agent's copy begins is no work of that agent. */
export const SNAPSHOT_MESSAGE = 'loomdesk: session snapshot'

/** Counts what a checkout holds that is nowhere else: changes, and commits that no other branch has. */
export async function findWork(checkout: string, branch?: string): Promise<UnmergedWork> {
  const [changes, gaps, commits] = await Promise.all([
    listChanges(checkout),
    listFilledGaps(checkout),
    countOwnCommits(checkout, 'HEAD', branch),
  ])
  return { changes: changes.length + gaps.length, commits }
}

/**
 * The prefix of the branches of agents' copies. They begin with the work of their session, and do not count as a second
 * place for it.
 */
export const AGENT_BRANCHES = 'loom/agent-'

/** Ignored folders that programs fill anew by themselves. */
const MADE_AGAIN: readonly string[] = [...INSTALLED_FOLDERS, '__pycache__']

/** Names what git ignores, since it would be lost as well: results, settings, databases. A folder is one entry. */
export async function findIgnored(checkout: string): Promise<string[]> {
  const args = ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=normal', '--ignored']
  const { stdout } = await runGit(checkout, [...args, '--ignore-submodules=all'])
  const paths = splitList(stdout).flatMap((entry) => (entry.startsWith('!! ') ? [entry.slice(3)] : []))
  const own = paths.filter((path) => !MADE_AGAIN.includes(basename(path)))
  return leaveOutCarried(checkout, own)
}

/**
 * The state and the path of each, as git prints them. A new folder is one entry. What lies in the folders of `without` is
 * left out.
 */
export async function listChanges(
  checkout: string,
  { ignoreSubmodules = false, without = [] }: { ignoreSubmodules?: boolean; without?: readonly string[] } = {},
): Promise<string[]> {
  const submodules = `--ignore-submodules=${ignoreSubmodules ? 'dirty' : 'none'}`
  const args = ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=normal', submodules]
  const excluded = without.flatMap((folder) =>
    isPathInside(checkout, folder) ? `:(exclude,top,literal)${relative(checkout, folder).replaceAll(sep, '/')}` : [],
  )
  const { stdout } = await runGit(checkout, excluded.length > 0 ? [...args, '--', ':(top)', ...excluded] : args)
  return splitList(stdout)
}

/** Counts the commits that no other branch has. The remote branch of the same name is no other one. */
export async function countOwnCommits(folder: string, commit: string, branch = ''): Promise<number> {
  const agents = `--exclude=${AGENT_BRANCHES}*`
  const others = branch
    ? [`--exclude=${branch}`, agents, '--branches', `--exclude=*/${branch}`, '--remotes']
    : [agents, '--branches', '--remotes']
  const args = ['rev-list', '--count', '--invert-grep', `--grep=^${SNAPSHOT_MESSAGE}$`, commit, '--not', ...others]
  return Number((await runGit(folder, args)).stdout)
}
