import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import { TASK_COPIES } from './taskCopies.ts'
import type { WorktreeFolders } from './worktreeFolders.ts'

/** Whether a project was moved or deleted. One on a drive that is missing was not. */
export function isProjectGone(projectPath: string): boolean {
  const parent = dirname(projectPath)
  // Without its drive, the place of that is an empty folder.
  return !existsSync(projectPath) && existsSync(parent) && readdirSync(parent).length > 0
}

/** Finds the copies of a project that is gone by what they say themselves, since git can tell nothing about them. */
export function listLeftCopies(projectPath: string, folders: WorktreeFolders): string[] {
  const project = resolveRealPath(projectPath)
  return folders
    .managedWorktreeRoots(projectPath)
    .flatMap((root) => [root, join(root, basename(projectPath))])
    .flatMap((root) => [root, ...listEntries(join(root, TASK_COPIES))])
    .flatMap(listEntries)
    .filter((path) => isPathInside(project, readRepository(path) ?? '/'))
}

function listEntries(folder: string): string[] {
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return []
  return readdirSync(folder).map((name) => join(folder, name))
}

/** Finds where a worktree keeps its part of the repository. */
function readRepository(path: string): string | undefined {
  const file = join(path, '.git')
  if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return undefined
  return /^gitdir: (.+)$/m.exec(readFileSync(file, 'utf8'))?.[1]
}
