import { relative, resolve } from 'node:path'
import {
  createLinkFollower,
  parsePathPattern,
  type PathRule,
  type PathScope,
  type ScopeRoot,
} from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import type { SessionFolders } from './guardRules.ts'

/** The folders of which the one that a session works in is a copy, the nearest first. None for a session without a copy. */
export function listOriginals({ projectPath, worktreePath, copiedFrom }: SessionFolders): string[] {
  if (worktreePath === undefined) return []
  const original = copiedFrom ?? { projectPath, workspaceRoot: projectPath }
  return [original.workspaceRoot, ...listOriginals(original)]
}

/**
 * Lets a session read the folders of which its own is a copy, since that lacks what git ignores. What is said about the
 * paths of one of them holds for the same paths of all, but what a project opens is open in the copy alone.
 */
export function holdInCopy(scope: PathScope, folders: SessionFolders): PathScope {
  const { workspaceRoot, worktreePath } = folders
  if (worktreePath === undefined) return scope
  const followLinks = createLinkFollower()
  const copy = followLinks(resolve(worktreePath))
  // The session may work in a folder of the repository, which is the same one in all of them.
  const top = relative(workspaceRoot, worktreePath)
  const originals = listOriginals(folders).map((folder) => followLinks(resolve(folder, top)))
  const checkouts = [copy, ...originals]

  /**
   * Finds where a path lies in each checkout, and which of them it covers as it stands. Nothing for one about other
   * files.
   */
  const locate = (path: string) => {
    const place = followLinks(resolve(path))
    const own = checkouts.find((checkout) => isPathInside(checkout, place))
    if (own !== undefined) return { inner: relative(own, place), covered: [own], isAbove: false }
    const covered = checkouts.filter((checkout) => isPathInside(place, checkout))
    return covered.length > 0 ? { inner: '', covered, isAbove: true } : undefined
  }
  const holdRoot = (root: ScopeRoot): ScopeRoot => {
    const spot = root.origin === 'project' ? locate(root.path) : undefined
    return !spot || spot.covered.includes(copy) ? root : { ...root, path: resolve(copy, spot.inner) }
  }
  const holdRule = (rule: PathRule): PathRule[] => {
    const { root, depth } = parsePathPattern(rule.pattern)
    const spot = locate(root)
    // The entries of a folder above the project are none of the project's files.
    if (!spot || (spot.isAbove && depth === 'children')) return [rule]
    const { inner, covered } = spot
    const added = (rule.action === 'allow' ? [copy] : checkouts)
      .filter((checkout) => !covered.includes(checkout))
      .map((checkout) => resolve(checkout, inner))
      .map((path): PathRule => ({ ...rule, pattern: depth === 'children' ? `${path}/*` : path }))
    const isMoved = rule.action === 'allow' && rule.origin === 'project' && added.length > 0
    return isMoved ? added : [rule, ...added]
  }
  return {
    ...scope,
    readRoots: [
      ...scope.readRoots.map(holdRoot),
      ...listOriginals(folders).map((path): ScopeRoot => ({ path, origin: 'system' })),
    ],
    writeRoots: scope.writeRoots.map(holdRoot),
    rules: scope.rules.flatMap(holdRule),
  }
}
