import { statSync } from 'node:fs'
import {
  createPathJudge,
  decideToolAccess,
  explainDecision,
  openPaths,
  type PathScope,
  resolveRealPath,
} from '@loomdesk/engine-core/access'
import { isApproved } from '@loomdesk/engine-core/files'
import type { AgentToolContext, ToolTarget } from '@loomdesk/engine-shared'
import type { MayRead } from './listDocuments.ts'
import type { OpenLibrary } from './openLibrary.ts'

/** The documents that a call of an agent's tool touches. They lie in the project's own folder, also when the agent has a copy. */
export function findTargets(library: OpenLibrary, paths: readonly string[], kind: ToolTarget['kind']): ToolTarget[] {
  return paths.map((path) => ({ path, realPath: library.locate(path), kind, isOpened: true }))
}

/** Fails when the rules keep the agent away. A path may have become a link since its call was allowed. */
export function requireAccess(
  targets: readonly ToolTarget[],
  scope: PathScope,
  approvalGranted?: AgentToolContext['approvalGranted'],
): void {
  for (const decision of decideToolAccess(targets, scope)) {
    if (decision.action === 'deny' || (decision.action === 'ask' && !isApproved(decision.path, approvalGranted))) {
      throw new Error(explainDecision(decision, scope))
    }
  }
}

/** Tells which documents a listing may show to an agent. */
export function createDocumentFilter({ root }: OpenLibrary, scope: PathScope): MayRead {
  const judge = createPathJudge(openPaths(scope, [resolveRealPath(root.path)]))
  return (realPath) => judge(realPath, 'read').action === 'allow'
}

/** Fails when a folder holds something that the agent may not change: it would get out of reach of the rules. */
export async function requireWholeFolder(library: OpenLibrary, path: string, scope: PathScope): Promise<void> {
  if (!statSync(library.locate(path), { throwIfNoEntry: false })?.isDirectory()) return
  const judge = createPathJudge(openPaths(scope, [resolveRealPath(library.root.path)]))
  let isOpen = true
  await library.list(path, (realPath) => {
    isOpen &&= judge(realPath, 'write').action === 'allow'
    return true
  })
  if (!isOpen) throw new Error(`"${path}" holds documents that this session may not change, so it stays where it is.`)
}
