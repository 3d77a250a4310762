import type { AgentToolContext } from '@loomdesk/engine-shared'
import type { ScopeProvider } from '../access/index.ts'
import { findRipgrep } from '../ripgrep/index.ts'
import { shortenOutput, type OutputStore } from '../shell/index.ts'
import { searchWithoutRipgrep } from './plainSearch.ts'
import { createReadFilter } from './readFilter.ts'
import { searchWithRipgrep } from './ripgrepSearch.ts'
import { formatMatches, type SearchMatch } from './searchReport.ts'

export interface SearchOptions {
  maxResults?: number
  /** In place of the program that comes with the application. */
  ripgrepPath?: string
  scope?: ScopeProvider
  /** Keeps results that are too long to show. */
  artifactStore?: OutputStore
}

export type SearchExecutor = (query: string, cwd: string, context: AgentToolContext) => Promise<string>

/** Finds the lines of a folder's files that match a regular expression. Letter case counts, ignored files don't. */
export function createSearchExecutor(options: SearchOptions = {}): SearchExecutor {
  const { maxResults = 200, ripgrepPath, scope, artifactStore } = options
  return async (query, cwd, context) => {
    const ripgrep = await findRipgrep(ripgrepPath)
    const found = ripgrep
      ? searchWithRipgrep(ripgrep, query, cwd, context.signal)
      : searchWithoutRipgrep(query, cwd, context.signal)

    const mayRead = createReadFilter(scope, cwd)
    const matches: SearchMatch[] = []
    let hasMore = false
    for await (const match of found) {
      if (!mayRead(match.path)) continue
      hasMore = matches.length === maxResults
      if (hasMore) break
      matches.push(match)
    }
    return shortenOutput(formatMatches(query, matches, hasMore), context, artifactStore, { label: 'search output' })
  }
}
