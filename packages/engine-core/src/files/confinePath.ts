import { isAbsolute, resolve } from 'node:path'
import { isPathInside, type AgentToolContext } from '@loomdesk/engine-shared'
import {
  decidePathAccess,
  explainDecision,
  resolveRealPath,
  resolveScope,
  type AccessKind,
  type ScopeProvider,
} from '../access/index.ts'

/** Where an executor may find files. A scope takes the place of all the rest. */
export interface FileAccess {
  workspaceRoot?: string
  /** Folders that are always reachable, such as the session's memory. */
  allowedRoots?: readonly string[]
  scope?: ScopeProvider
}

/** What the executors that change files are set up with. */
export interface FileWriteOptions extends FileAccess {
  encoding?: BufferEncoding
  /** Keeps relative paths inside the working directory, which is the default. */
  restrictToCwd?: boolean
  /** Told the absolute paths of the files that a call changed. */
  onFilesChanged?: (paths: string[], cwd: string, context: AgentToolContext) => unknown
}

export interface ConfinementOptions extends FileAccess {
  /** Keeps relative paths inside the working directory. */
  restrictToCwd?: boolean
  kind?: AccessKind
  approvalGranted?: AgentToolContext['approvalGranted']
}

/** Answers the absolute path that an executor may use, or throws the reason to show. */
export function resolveConfinedPath(cwd: string, path: string, options: ConfinementOptions = {}): string {
  const { workspaceRoot, allowedRoots = [], restrictToCwd = false, kind = 'read', approvalGranted = false } = options
  const scope = resolveScope(options.scope)
  if (scope) {
    const decision = decidePathAccess(path, kind, scope, cwd)
    const isAllowed =
      decision.action === 'allow' || (decision.action === 'ask' && isApproved(decision.path, approvalGranted))
    if (!isAllowed) throw new Error(explainDecision(decision, scope))
    return confinePath(path, cwd)
  }
  const confined = confinePath(path, cwd, workspaceRoot, allowedRoots)
  if (restrictToCwd && !isAbsolute(path) && !isInsideAny([cwd, ...allowedRoots], confined)) {
    throw new Error(`Path must stay within cwd: ${path}`)
  }
  return confined
}

/** Whether the approval of a call opens a real path that has to be asked for. */
export function isApproved(realPath: string, approvalGranted: ConfinementOptions['approvalGranted'] = false): boolean {
  return typeof approvalGranted === 'boolean' ? approvalGranted : approvalGranted.includes(realPath)
}

/** Makes a path absolute and, with a workspace, refuses one that leads out of it. */
function confinePath(path: string, cwd: string, workspaceRoot?: string, allowedRoots: readonly string[] = []): string {
  const absolute = resolve(cwd, path)
  if (workspaceRoot !== undefined && !isInsideAny([workspaceRoot, ...allowedRoots], absolute)) {
    throw new Error(`Path "${path}" is outside the session workspace`)
  }
  return absolute
}

function isInsideAny(roots: readonly string[], path: string): boolean {
  const realPath = resolveRealPath(path)
  return roots.some((root) => isPathInside(resolveRealPath(root), realPath))
}
