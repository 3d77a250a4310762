import { join } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import {
  createLinkFollower,
  createPathJudge,
  isNamed,
  matchingRoot,
  parsePathPattern,
  resolveRealPath,
  resolveScope,
  type PathRule,
  type ScopeProvider,
} from '../access/index.ts'

/**
 * Tells which files of a listing an agent may read. Listings follow no links, so the folder's own real path leads to
 * that of every file.
 */
export function createReadFilter(provider: ScopeProvider | undefined, cwd: string): (path: string) => boolean {
  const scope = resolveScope(provider)
  if (!scope) return () => true
  const folder = resolveRealPath(cwd)
  // The usual case, in which judging each of very many files would take most of the time.
  const folderRoots = scope.readRoots.filter((root) => !root.fileOnly)
  if (!scope.rules.some(concerns(folder)) && matchingRoot(folder, folderRoots)) return () => true

  const judge = createPathJudge(scope)
  return (path) => judge(join(folder, path), 'read').action === 'allow'
}

/** Whether a rule may have a say in who reads something in the folder. */
function concerns(folder: string): (rule: PathRule) => boolean {
  const followLinks = createLinkFollower()
  return ({ kind, pattern }) => {
    if (kind === 'write') return false
    if (isNamed({ pattern })) return true
    const { root } = parsePathPattern(pattern)
    const realRoot = followLinks(root)
    return root === '/' || isPathInside(folder, realRoot) || isPathInside(realRoot, folder)
  }
}
