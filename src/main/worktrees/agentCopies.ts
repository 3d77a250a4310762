import { hash, randomUUID } from 'node:crypto'
import { basename, join, resolve } from 'node:path'
import { GitError, runGit } from '@loomdesk/engine-core/git'
import type { SessionRecord } from '../sessions/index.ts'
import { carryOver } from './carryOver.ts'
import { findPlace, requirePlace } from './findPlace.ts'
import { AGENT_BRANCHES, findWork } from './findWork.ts'
import { listMadeRepositories } from './madeRepositories.ts'
import { readRegistrations } from './registrations.ts'
import { takeSnapshot } from './takeSnapshot.ts'
import type { UnfinishedCopies } from './unfinishedCopies.ts'
import { toFolderName, type WorktreeManager } from './worktreeManager.ts'

interface Needs {
  manager: WorktreeManager
  unfinished: UnfinishedCopies
  getSession(sessionId: string): Pick<SessionRecord, 'projectPath' | 'workspaceRoot'>
}

/** The copy of a session's folder in which one of its agents works by itself. It can be stored. */
export interface AgentCopy {
  projectPath: string
  /** Where the agent works. */
  folder: string
  /** The whole copy, of which the folder may be a part. */
  path: string
  branch: string
  /** The commit from which it began. */
  base: string
}

/** Gives agents of a session copies of their own, so that several can change the same files. */
export class AgentCopies {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The copy holds the session's files as they are, with all that is not committed. */
  async create(sessionId: string): Promise<AgentCopy> {
    const { manager, unfinished, getSession } = this.#needs
    const { projectPath, workspaceRoot } = getSession(sessionId)
    const place = await requirePlace(workspaceRoot)
    const newBranch = branchPrefixOf(sessionId) + randomUUID().slice(0, 8)
    return unfinished.whileMaking({ projectPath, branch: newBranch }, async () => {
      const base = await takeSnapshot(place.checkout)
      const { path, branch } = await manager.createWorktree({ projectPath, newBranch, baseBranch: base })
      const folder = join(path, place.prefix)
      await carryOver(workspaceRoot, folder)
      return { projectPath, folder, path, branch, base }
    })
  }

  /**
   * Says what an agent has left, for the one that gave it the task. Nothing when it has changed no file, and then its copy is
   * gone. Call it when nothing works there any more.
   */
  async finish({ projectPath, path, branch, base }: AgentCopy): Promise<string | undefined> {
    const made = await addChanges(path, base)
    const { stdout: changes } = await runGit(path, ['diff', '--cached', '--name-status', '--no-renames', base])
    if (changes === '' && made.length === 0) {
      await this.#needs.manager.discard(projectPath, branch)
      return undefined
    }
    const repositories = made.map(
      (folder) => `\nGit takes no files from this folder, so copy it: ${join(path, folder)}`,
    )
    const text = `The agent worked in a copy of your folder, and yours is unchanged.${repositories.join('')}`
    if (changes === '') return text
    return `${text}
It has changed these files:
${changes.trimEnd()}
The copy lies in ${path}. To take the changes over, run this in your folder:
git -C "${path}" diff --cached --binary ${base} | git apply`
  }

  /**
   * Removes the agents' copies of a deleted session. Those with work that the session's folder does not hold as well
   * stay, unless the person gives that up.
   */
  async removeAll({ sessionId, projectPath, worktreePath = projectPath, isForced }: DeletedSession): Promise<void> {
    const prefix = branchPrefixOf(sessionId)
    const registrations = await readRegistrations(projectPath).catch((error: unknown) => {
      if (error instanceof GitError) return []
      throw error
    })
    for (const { branch, path } of registrations.filter((one) => one.branch.startsWith(prefix))) {
      if (isForced || !(await holdsMore(path, branch, worktreePath))) {
        await this.#needs.manager.discard(projectPath, branch)
      }
    }
  }
}

interface DeletedSession {
  sessionId: string
  projectPath: string
  /** The worktree of the session itself, if it had one. */
  worktreePath?: string | undefined
  isForced: boolean
}

/** Answers the folders from which git takes no files. */
async function addChanges(copy: string, since: string): Promise<string[]> {
  const made = await listMadeRepositories(copy, since)
  await runGit(copy, ['add', '--all', '--', '.', ...made.map((folder) => `:(exclude,literal)${folder}`)])
  if (made.length > 0) {
    await runGit(copy, ['--literal-pathspecs', 'reset', '--quiet', since, '--', ...made])
  }
  return made
}

/** Whether a copy has changes that a checkout does not have. */
async function holdsMore(copy: string, branch: string, checkout: string): Promise<boolean> {
  const { changes, commits } = await findWork(copy, branch)
  if (changes + commits === 0) return false
  try {
    const start = `HEAD~${commits}`
    if ((await addChanges(copy, start)).length > 0) return true
    const diff = ['diff', '--cached', '--binary', '--no-ext-diff', '--no-textconv', '--no-renames', start]
    const { stdout: patch } = await runGit(copy, diff)
    const place = await findPlace(checkout)
    // A patch that can be reversed has been applied.
    if (place) await runGit(place.checkout, ['apply', '--reverse', '--check'], { input: patch })
    return !place
  } catch (error) {
    if (error instanceof GitError) return true
    throw error
  }
}

/** Whether a folder is the copy of one of the session's agents. */
export function isAgentCopyOf(sessionId: string, folder: string): boolean {
  return basename(resolve(folder)).startsWith(toFolderName(branchPrefixOf(sessionId)))
}

function branchPrefixOf(sessionId: string): string {
  // Other programs give sessions ids that begin alike, or hold what no branch may be called.
  const isRandom = /^[\da-f]{8}-[\da-f]{4}-4/.test(sessionId)
  return `${AGENT_BRANCHES}${(isRandom ? sessionId : hash('sha256', sessionId)).slice(0, 8)}-`
}
