import { isAbsolute, relative, sep } from 'node:path'

/**
 * Whether a path is the workspace's root or lies under it. It compares names only: whoever must not be led out by a
 * symbolic link resolves both paths first.
 */
export function isPathWithinWorkspace(path: string, root: string): boolean {
  const fromRoot = relative(root, path)
  // On Windows the way to another drive is an absolute path.
  return fromRoot !== '..' && !fromRoot.startsWith(`..${sep}`) && !isAbsolute(fromRoot)
}
