import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { matchesPath } from '../../shared/matchesPath.ts'
import { IGNORED_NAMES } from './ignoredNames.ts'
import { followLink } from './workspacePath.ts'

// Bounds the search in a huge folder, or in one whose links lead back into it.
const MAX_ENTRIES = 50_000

/**
 * Finds files by what somebody writes of their path, relative to the root. Those that have it in one piece come first.
 * Capitals make no difference.
 */
export async function globFiles(root: string, query: string, limit = 20): Promise<string[]> {
  const needle = query.toLowerCase()
  const found: string[] = []
  const inPieces: string[] = []
  const followed = new Set([resolveRealPath(root)])
  let budget = MAX_ENTRIES

  const walk = async (folder: string): Promise<void> => {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      if (found.length >= limit || budget <= 0) return
      if (IGNORED_NAMES.has(entry.name)) continue
      budget -= 1
      const path = folder ? `${folder}/${entry.name}` : entry.name
      const kind = entry.isSymbolicLink() ? await followLinkOnce(root, path, followed) : entry
      if (kind?.isDirectory()) await walk(path)
      else if (!kind?.isFile()) continue
      else if (path.toLowerCase().includes(needle)) found.push(path)
      else if (inPieces.length < limit && matchesPath(path, query)) inPieces.push(path)
    }
  }
  await walk('')
  return [...found, ...inPieces].slice(0, limit)
}

/** Follows a link, but to each place only once. */
async function followLinkOnce(root: string, path: string, followed: Set<string>) {
  const link = await followLink(root, path)
  if (!link || followed.has(link.realPath)) return undefined
  followed.add(link.realPath)
  return link.stats
}
