import { join } from 'node:path'
import { formatError, raceWithAbort, type AgentToolContext } from '@loomdesk/engine-shared'
import type { ScopeProvider } from '../access/index.ts'
import { getFileIndex } from '../workspace-index/index.ts'
import { globToRegExp } from './globPattern.ts'
import { createReadFilter } from './readFilter.ts'
import { withinTime } from './withinTime.ts'

export interface GlobOptions {
  maxResults?: number
  scope?: ScopeProvider
}

export type GlobExecutor = (pattern: string, cwd: string, context: AgentToolContext) => Promise<string>

const byLocale = new Intl.Collator().compare

/** Finds the files of a folder whose relative path matches a pattern. */
export function createGlobExecutor({ maxResults = 100, scope }: GlobOptions = {}): GlobExecutor {
  return async (pattern, cwd, { signal }) => {
    throwIfAborted(signal)
    const relativePattern = toRelativePattern(pattern, cwd)
    const expression = compile(relativePattern, pattern)
    // Rules out most files at a fraction of the cost. It begins behind a slash, since "**/" stands for no folder as well.
    const ending = /[^*?{}/][^*?{}]*$/.exec(relativePattern)?.[0] ?? ''
    // Listing a large folder takes seconds. A stop ends the wait, and the listing goes on for others.
    const files = await raceWithAbort(getFileIndex(cwd), signal).catch((error: unknown) => {
      throwIfAborted(signal)
      throw error
    })

    const matches = withinTime(() => files.filter((path) => path.endsWith(ending) && expression.test(path)))
    const readable = matches.filter(createReadFilter(scope, cwd))
    if (readable.length === 0) return `No files found matching pattern: ${pattern}`

    const noun = readable.length === 1 ? 'file' : 'files'
    const shown = takeFirst(readable, maxResults).map((path) => join(cwd, path))
    const lines = [`Found ${readable.length} ${noun} matching pattern: ${pattern}`, '', ...shown]
    if (readable.length > maxResults) {
      const notice = `(Showing first ${maxResults} results. Narrow the pattern or scope to view the remaining matches.)`
      lines.push('', notice)
    }
    return lines.join('\n')
  }
}

function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error('Glob operation aborted')
}

/** Reports show whole paths, and models take them up in their next pattern. */
function toRelativePattern(pattern: string, cwd: string): string {
  const path = withSlashes(pattern)
  const start = [withSlashes(join(cwd, '/')), './'].find((text) => path.startsWith(text)) ?? ''
  return path.slice(start.length)
}

function withSlashes(path: string): string {
  return path.replaceAll('\\', '/')
}

function compile(relativePattern: string, pattern: string): RegExp {
  try {
    return globToRegExp(relativePattern)
  } catch (error) {
    throw new Error(`Invalid glob pattern: ${pattern}. ${formatError(error)}`, { cause: error })
  }
}

/** The first in order. Sorting a hundred thousand paths for a hundred of them would take longer than listing them. */
function takeFirst(paths: readonly string[], count: number): string[] {
  let first: string[] = []
  let bound: string | undefined
  for (const path of paths) {
    if (bound !== undefined && byLocale(path, bound) > 0) continue
    first.push(path)
    if (first.length < 2 * count) continue
    first = first.toSorted(byLocale).slice(0, count)
    bound = first.at(-1)
  }
  return first.toSorted(byLocale).slice(0, count)
}
