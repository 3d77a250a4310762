import { relative, resolve } from 'node:path'
import { createLinkFollower, parsePathPattern, type PathRule, type PathScope } from '@loomdesk/engine-core'
import { isPathInside } from '@loomdesk/engine-shared'
import type { SessionFolders } from './guardRules.ts'

/**
 * Lets what is said about the paths of a project hold for the same paths of its copy, in which the session works. What the
 * project itself says means only the copy there.
 */
export function holdInCopy(scope: PathScope, { projectPath, workspaceRoot, worktreePath }: SessionFolders): PathScope {
  if (worktreePath === undefined) return scope
  const followLinks = createLinkFollower()
  const copy = followLinks(resolve(worktreePath))
  // The session may work in a folder of the repository, which is the same one in both.
  const project = followLinks(resolve(projectPath, relative(workspaceRoot, worktreePath)))

  const findInCopy = (path: string): string | undefined => {
    const place = followLinks(resolve(path))
    if (isPathInside(project, place)) return resolve(copy, relative(project, place))
    const coversProject = isPathInside(place, project) && !isPathInside(place, copy)
    return coversProject ? copy : undefined
  }
  const translateRoot = (root: PathScope['readRoots'][number]) => {
    const path = root.origin === 'project' ? findInCopy(root.path) : undefined
    return path === undefined || path === root.path ? undefined : { ...root, path }
  }
  const translateRule = (rule: PathRule) => {
    const { root, depth } = parsePathPattern(rule.pattern)
    // The entries of a folder above the project are none of the project's files.
    const path = depth === 'children' && !isPathInside(project, followLinks(root)) ? undefined : findInCopy(root)
    return path === undefined ? undefined : { ...rule, pattern: depth === 'children' ? `${path}/*` : path }
  }
  return {
    ...scope,
    readRoots: holdAll(scope.readRoots, translateRoot),
    writeRoots: holdAll(scope.writeRoots, translateRoot),
    rules: holdAll(scope.rules, translateRule),
  }
}

/** Adds each translated item behind its own, or in its place where it comes from the project. */
function holdAll<Item extends { origin: string }>(
  items: readonly Item[],
  translate: (item: Item) => Item | undefined,
): Item[] {
  return items.flatMap((item) => {
    const translated = translate(item)
    if (!translated) return [item]
    return item.origin === 'project' ? [translated] : [item, translated]
  })
}
