import { existsSync, mkdirSync, readdirSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { worktreesRoot } from '@loomdesk/ipc/areas/worktree'
import type { FolderStore } from '../folders/index.ts'
import type { ServiceBase } from '../service/index.ts'

export interface WorktreeFoldersNeeds extends Pick<ServiceBase, 'config' | 'dataDir'> {
  folders: Pick<FolderStore, 'list'>
  /** Called before a folder for new worktrees is made. A storage that was missing looks as if it were there from then on. */
  onMaking?(): void
}

/** Knows the folders below which the application keeps worktrees. It deletes none that lies elsewhere. */
export class WorktreeFolders {
  readonly #needs: WorktreeFoldersNeeds

  constructor(needs: WorktreeFoldersNeeds) {
    this.#needs = needs
  }

  get defaultRoot(): string {
    return join(this.#needs.dataDir, 'worktrees')
  }

  /** Finds where new worktrees of a project go. The folder is there afterwards. */
  worktreesDirFor(projectPath: string): string {
    const own = this.#findOwnFolder(projectPath)
    const configured = this.#readConfiguredRoot()
    // Below a folder that is not there, the files would land beneath the drive that is missing.
    if (own !== undefined) requireAvailable(dirname(own))
    else if (configured !== undefined) requireAvailable(configured)
    const folder = own ?? join(configured ?? this.defaultRoot, nameOf(projectPath))
    this.#needs.onMaking?.()
    mkdirSync(folder, { recursive: true })
    // Thus a folder of the person's is empty only while its drive is missing, and not once the last worktree is gone. Git does
    // not see it inside of a project.
    if (own !== undefined || configured !== undefined) mkdirSync(join(folder, '.loomdesk'), { recursive: true })
    return folder
  }

  /** All folders in which worktrees of the project may lie. */
  managedWorktreeRoots(projectPath: string): string[] {
    const configured = this.#readConfiguredRoot()
    const own = this.#findOwnFolder(projectPath)
    const roots = [
      this.defaultRoot,
      ...(configured ? [join(configured, nameOf(projectPath))] : []),
      ...(own ? [own] : []),
    ]
    return [...new Set(roots.map((root) => resolve(root)))]
  }

  /** Whether the folder in which a worktree lay can be looked into, so that a missing worktree was really deleted. */
  isStorageThere(worktreePath: string): boolean {
    if (isPathInside(this.defaultRoot, worktreePath)) return existsSync(this.defaultRoot)
    const folder = dirname(worktreePath)
    // Without its drive, the place of that is an empty folder.
    return existsSync(folder) && readdirSync(folder).length > 0
  }

  #readConfiguredRoot(): string | undefined {
    const root = this.#needs.config.get(worktreesRoot)?.trim()
    if (!root) return undefined
    if (isAbsolute(root)) return resolve(root)
    const message = `The worktrees folder must be an absolute path: ${root}`
    throw localizedError(message, 'worktree.relativeRoot', { path: root })
  }

  /** The one that the person has chosen for this project. */
  #findOwnFolder(projectPath: string): string | undefined {
    const project = resolveRealPath(projectPath)
    const folder = this.#needs.folders
      .list()
      .find(({ path, worktreesPath }) => worktreesPath && resolveRealPath(path) === project)
    return folder?.worktreesPath && resolve(folder.path, folder.worktreesPath)
  }
}

function nameOf(projectPath: string): string {
  return basename(resolve(projectPath)) || 'root'
}

function requireAvailable(folder: string): void {
  if (statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return
  const message = `The folder for worktrees is not available: ${folder}`
  throw localizedError(message, 'worktree.unavailableRoot', { path: folder })
}
