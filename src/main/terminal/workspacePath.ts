import { isAbsolute } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'

/** Answers where the path really leads. It fails for one that leads out of the session's folder. */
export function validateWorkspacePath(workspaceRoot: string, candidate: string): string {
  if (!workspaceRoot.trim() || !candidate.trim()) throw new Error('workspace and candidate paths must be non-empty')
  if (!isAbsolute(workspaceRoot) || !isAbsolute(candidate)) throw new Error('IDE paths must be absolute')
  const realPath = resolveRealPath(candidate)
  if (!isPathInside(resolveRealPath(workspaceRoot), realPath)) {
    throw new Error(`path "${candidate}" is outside the session workspace`)
  }
  return realPath
}
