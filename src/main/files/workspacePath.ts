import { resolve } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core'
import { isPathInside } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'

/** Answers where a file of the workspace really lies, also one that is not there yet. It fails for what lies outside. */
export function confinePhysical(root: string, path: string): string {
  const wanted = resolve(root, path)
  if (isPathInside(root, wanted)) {
    const realPath = resolveRealPath(wanted)
    if (isPathInside(resolveRealPath(root), realPath)) return realPath
  }
  throw localizedError(`Path "${path}" is outside the session workspace`, 'files.outside', { path })
}
