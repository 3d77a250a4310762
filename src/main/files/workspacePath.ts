import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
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

/** Answers what a link of the workspace leads to. Nothing when that is gone or lies outside. */
export async function followLink(root: string, path: string) {
  try {
    const realPath = confinePhysical(root, path)
    return { realPath, stats: await stat(realPath) }
  } catch {
    return undefined
  }
}
