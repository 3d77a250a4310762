import { statSync } from 'node:fs'
import { relative, resolve } from 'node:path'
import { getFileIndex } from '@loomdesk/engine-core/workspace-index'
import { toSlashes } from '@loomdesk/engine-shared'
import { confinePhysical } from './workspacePath.ts'

/**
 * Finds the files that a conversation means, by paths that may begin in a folder below: "cart.ts" is "src/cart.ts" where only
 * one file has that name. Answers their paths in the order of the names, and null for what names no file.
 */
export async function locateFiles(root: string, names: readonly string[]): Promise<(string | null)[]> {
  const files = await getFileIndex(root)
  const isThere = new Set(files)
  return names.map((name) => {
    const path = toSlashes(relative(root, resolve(root, name)))
    if (isThere.has(path)) return path
    // Ignored files are in no list.
    if (isFile(root, path)) return path
    const [found, ...others] = files.filter((file) => file.endsWith(`/${path}`))
    return found !== undefined && others.length === 0 ? found : null
  })
}

function isFile(root: string, path: string): boolean {
  try {
    return statSync(confinePhysical(root, path)).isFile()
  } catch {
    return false
  }
}
