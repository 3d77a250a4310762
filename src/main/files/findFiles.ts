import { getFileIndex } from '@loomdesk/engine-core/workspace-index'
import { matchesPath } from '../../shared/matchesPath.ts'
import { globFiles } from './globFiles.ts'

/**
 * Finds files by what somebody writes of their path, the likeliest first. What a project's ignore files name comes last, and
 * only while there is room.
 */
export async function findFiles(root: string, query: string, limit = 20): Promise<string[]> {
  const files = await getFileIndex(root)
  const found = rankPaths(files, query).slice(0, limit)
  if (found.length === limit) return found
  return [...new Set([...found, ...(await globFiles(root, query, limit))])].slice(0, limit)
}

/**
 * Ranks files: those whose name begins with the query, whose name has it, whose path has it, and which have it in
 * pieces.
 */
function rankPaths(paths: readonly string[], query: string): string[] {
  if (!query) return paths.toSorted((a, b) => a.length - b.length)
  const needle = query.toLowerCase()
  const ranks: string[][] = [[], [], [], []]
  for (const path of paths) {
    const lower = path.toLowerCase()
    const place = lower.lastIndexOf(needle)
    const nameStart = lower.lastIndexOf('/') + 1
    if (place === nameStart) ranks[0]!.push(path)
    else if (place > nameStart) ranks[1]!.push(path)
    else if (place !== -1) ranks[2]!.push(path)
    else if (matchesPath(path, query)) ranks[3]!.push(path)
  }
  return ranks.flatMap((rank) => rank.toSorted((a, b) => a.length - b.length))
}
