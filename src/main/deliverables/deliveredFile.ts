/*
 * Reads a file that an agent names, after `locate` has checked its place, its kind and the access
 * to it. `openJudgedFile` gets `locate` as a callback, and the size is judged on the opened handle
 * before any content is read.
 */
import { lstatSync } from 'node:fs'
import { resolve } from 'node:path'
import { type PathScope, resolveRealPath } from '@loomdesk/engine-core/access'
import { type AgentToolContext, isPathInside } from '@loomdesk/engine-shared'
import { requireAccess } from '../documents/index.ts'
import { openJudgedFile } from '../files/index.ts'

const MAX_BYTES = 50_000_000

interface Place {
  workspaceRoot: string
  scope: PathScope
  approvalGranted: AgentToolContext['approvalGranted']
}

/** Reads a file that an agent hands over. It lies in the agent's folder, and no link leads to it. */
export async function readDeliveredFile(path: string, place: Place): Promise<{ content: Buffer; realPath: string }> {
  const { handle, stats } = await openJudgedFile(() => locate(path, place))
  await using _ = handle
  if (!stats.isFile()) throw notRegular()
  if (stats.size > MAX_BYTES) throw new Error(`The delivered file exceeds the ${MAX_BYTES}-byte limit.`)
  // The content is read first and `locate` runs once more after it, so a path that no longer
  // passes its checks fails the call.
  return { content: await handle.readFile(), realPath: locate(path, place) }
}

function locate(path: string, { workspaceRoot, scope, approvalGranted }: Place): string {
  // Resolved first, so that both comparisons below set a path against the real root.
  const root = resolveRealPath(workspaceRoot)
  const target = resolve(root, path)
  if (!isPathInside(root, target)) throw outside()
  const stats = lstatSync(target, { throwIfNoEntry: false })
  if (!stats) throw new Error(`The delivered file does not exist: ${path}`)
  // `lstatSync` looks at the link itself, so a link is refused even if it leads to a file inside
  // the root.
  if (stats.isSymbolicLink()) throw notRegular()
  const realPath = resolveRealPath(target)
  // Catches a linked folder on the way: `folder/secret.txt` looks inside, but its real path may
  // not be.
  if (!isPathInside(root, realPath)) throw outside()
  requireAccess([{ path, realPath, kind: 'read' }], scope, approvalGranted)
  return realPath
}

const outside = () => new Error('The delivered file must remain inside the session workspace.')
const notRegular = () => new Error('The delivered path must be a regular file, not a symlink.')
