import { existsSync } from 'node:fs'
import { rm, rmdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { runGit } from '@loomdesk/engine-core/git'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { gitService } from '../git/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { carryOver } from './carryOver.ts'
import { readCopyNote, writeCopyNote } from './copyNotes.ts'
import { emptyWithoutRepository, findPlace, isWithoutRepository, requirePlace, unlessRefused } from './findPlace.ts'
import { listChanges } from './findWork.ts'
import { listFilledGaps } from './madeRepositories.ts'
import { integrateCopy, type Integration, type TaskCopy } from './integrateCopy.ts'
import { readRegistrations } from './registrations.ts'
import { takeSnapshot } from './takeSnapshot.ts'
import type { UnfinishedCopies } from './unfinishedCopies.ts'
import type { WorktreeFolders } from './worktreeFolders.ts'
import { toFolderName, type WorktreeManager } from './worktreeManager.ts'

interface Needs extends Pick<ServiceBase, 'config' | 'log'> {
  folders: WorktreeFolders
  manager: WorktreeManager
  unfinished: UnfinishedCopies
}

/** Where a session works. */
interface Workplace {
  projectPath: string
  workspaceRoot: string
}

interface NewCopy extends Workplace {
  sessionId: string
  itemId: string
  /** The digits at the end tell apart the copies of tasks of the same name. */
  assignmentId: string
}

/** The folder of these copies below that for worktrees, and the middle of their branches' names. */
export const TASK_COPIES = 'ultra'

/**
 * Gives each task of a plan a copy of the session's folder, and brings what was done there to the person's branch. Whatever
 * writes to one repository has to wait for the others.
 */
export class TaskCopies {
  readonly #needs: Needs
  #canIntegrate = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The copy holds the session's files as they are, with all that is not committed. */
  async create({ projectPath, workspaceRoot, sessionId, itemId, assignmentId }: NewCopy): Promise<TaskCopy> {
    const { folders, manager, unfinished } = this.#needs
    const { checkout, prefix } = await requirePlace(workspaceRoot)
    const name = `${toSegment(itemId)}-${toSegment(assignmentId.slice(-8))}`
    const newBranch = `loom/${TASK_COPIES}/${name}`
    const folderName = join(TASK_COPIES, toSegment(sessionId), name)
    const left = join(folders.worktreesDirFor(projectPath), folderName)
    if (existsSync(left)) await this.remove(projectPath, { worktreePath: left, branch: newBranch })
    return unfinished.whileMaking({ projectPath, branch: newBranch }, async () => {
      const base = await takeSnapshot(checkout)
      const { path, branch } = await manager.createWorktree({ projectPath, newBranch, folderName, baseBranch: base })
      await writeCopyNote(checkout, branch, 'base', base)
      await carryOver(workspaceRoot, join(path, prefix))
      return { worktreePath: path, branch }
    })
  }

  /** Whether this computer's git can merge without touching files. Older ones cannot. */
  async canIntegrate(): Promise<boolean> {
    // People may install a later one meanwhile, but hardly an older one.
    if (this.#canIntegrate) return true
    const { stdout } = await runGit(tmpdir(), ['version'])
    const [, major = 0, minor = 0] = /(\d+)\.(\d+)/.exec(stdout)?.map(Number) ?? []
    this.#canIntegrate = major > 2 || (major === 2 && minor >= 39)
    return this.#canIntegrate
  }

  /** What the worktrees of a repository have in common. Nothing where the folder cannot be copied. */
  async findRepository(folder: string): Promise<string | undefined> {
    try {
      // As in `findPlace`, and asked often enough to matter.
      const { stdout } = await runGit(folder, ['rev-parse', '--git-common-dir', 'HEAD:./'])
      return resolveRealPath(resolve(resolveRealPath(folder), stdout.split(/\r?\n/, 1)[0] ?? ''))
    } catch (error) {
      if (isWithoutRepository(error)) return undefined
      throw error
    }
  }

  /** The part of the copy that stands for the session's folder. */
  async findFolder(workspaceRoot: string, { worktreePath }: TaskCopy): Promise<string> {
    return join(worktreePath, (await findPlace(workspaceRoot))?.prefix ?? '')
  }

  /** Whether the copy is there and belongs to the repository of the session's folder, which may have changed. */
  async isOf(workspaceRoot: string, { worktreePath }: TaskCopy): Promise<boolean> {
    // A folder that is no checkout any more may still lie within one of the person's.
    if (!existsSync(join(worktreePath, '.git'))) return false
    return (await this.findRepository(worktreePath)) === (await this.findRepository(workspaceRoot))
  }

  async hasWork({ worktreePath, branch }: TaskCopy): Promise<boolean> {
    if (!existsSync(worktreePath)) return false
    if ((await listChanges(worktreePath)).length + (await listFilledGaps(worktreePath)).length > 0) return true
    const base = await readCopyNote(worktreePath, branch, 'base')
    if (base === undefined) throw new Error(`Nobody knows from which commit "${branch}" began.`)
    return Number((await runGit(worktreePath, ['rev-list', '--count', `${base}..HEAD`])).stdout) > 0
  }

  /** `others` are the copies of tasks that are being done meanwhile. */
  async integrate(
    workspaceRoot: string,
    copy: TaskCopy,
    title: string,
    others: readonly TaskCopy[] = [],
  ): Promise<Integration> {
    const { checkout } = await requirePlace(workspaceRoot)
    return integrateCopy({ checkout, copy, others, title, author: gitService.readAuthor(this.#needs.config) })
  }

  /**
   * Removes a copy with its branch and all that it holds. What fails is logged, and the rest is removed all the same.
   */
  async remove(projectPath: string, { worktreePath, branch }: TaskCopy): Promise<void> {
    const { log, manager } = this.#needs
    // The session may have gone to another repository since.
    const [main] = await readRegistrations(worktreePath).catch(emptyWithoutRepository)
    const origin = main?.path ?? projectPath
    try {
      const folder = manager.assertManagedWorktreePath(worktreePath, projectPath)
      await this.#removeFolder(folder, projectPath, origin)
      await rmdir(dirname(folder)).catch((error: unknown) => {
        if (!hasErrorCode(error, 'ENOTEMPTY') && !hasErrorCode(error, 'ENOENT')) throw error
      })
    } catch (error) {
      log.warn({ err: error, worktreePath }, 'The copy of a task could not be removed')
    }
    try {
      await manager.deleteOwnBranch(origin, branch, { force: true })
    } catch (error) {
      log.warn({ err: error, branch }, 'ultra: no se pudo borrar la rama de la tarea')
    }
  }

  async #removeFolder(folder: string, projectPath: string, origin: string): Promise<void> {
    const { log, manager } = this.#needs
    try {
      await manager.unlock(origin, folder)
      await manager.removeWorktree(folder, { force: true, projectPath })
    } catch (error) {
      log.warn({ err: error, folder }, 'ultra: no se pudo quitar el worktree con git; se borra la carpeta')
      await rm(folder, { recursive: true, force: true })
      // To prune all records would also forget worktrees of the person's on a drive that is missing.
      await unlessRefused(runGit(origin, ['worktree', 'remove', '--force', folder]))
    }
  }

  /** Removes the task copies of a deleted session. Those with work stay, unless the person gives that up. */
  async removeAll(projectPath: string, sessionId: string, isForced: boolean): Promise<void> {
    const registrations = await readRegistrations(projectPath).catch(emptyWithoutRepository)
    for (const { path, branch } of registrations) {
      const copy = { worktreePath: path, branch }
      if (!isTaskCopyOf(sessionId, path) || !branch.startsWith(`loom/${TASK_COPIES}/`)) continue
      if (isForced || !(await this.hasWork(copy))) await this.remove(projectPath, copy)
    }
  }
}

/** Whether a folder is the copy of a task of the session's plan. */
export function isTaskCopyOf(sessionId: string, folder: string): boolean {
  const parent = dirname(folder)
  return basename(parent) === toSegment(sessionId) && basename(dirname(parent)) === TASK_COPIES
}

/** Valid in names of branches and of folders. */
function toSegment(id: string): string {
  return toFolderName(id).replaceAll(/^\.|\.(?=\.|$)/g, '-')
}
