/*
 * Builds the tools that look things up: regular expressions across the workspace, files by glob
 * pattern, and words in the conversation's history. Each checks its input by a schema and leaves
 * the work to an executor that is passed in. The two for the workspace declare its folder as their
 * target, while the one for history takes its scope from the session in the tool context.
 */
import { createTool, isRecord, type AgentTool } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findFolderTarget } from '../access/index.ts'
import type { GlobExecutor, SearchExecutor } from '../search/index.ts'
import { COMMAND_OUTPUT_LIMIT, numberToolCall } from '../shell/index.ts'
import { readOnlyDeclaration, type DeclareTool, type ToolConfiguration } from './toolConfiguration.ts'
import { reportOperation, runWithin } from './toolOperation.ts'

const searchInputSchema = z.object({
  queries: z.array(z.string().min(1)).min(1).describe('Regular expressions. Each is searched for by itself.'),
})

/** For the tools that go through the whole workspace. */
export const declareSearch: DeclareTool = (cwd) => ({ ...readOnlyDeclaration, targets: () => findFolderTarget(cwd) })

export function createSearchTool(
  search: SearchExecutor,
  { cwd = process.cwd(), searchTimeoutMs = 30_000 }: ToolConfiguration = {},
): AgentTool {
  // The limit of the whole call is twice that of a query. By default, a slow query meets its own
  // limit after 30 seconds, well before the call's 60.
  return createTool({
    name: 'search_codebase',
    description: `Perform regex pattern searches across the codebase. Supports multiple parallel searches. When several search patterns could be useful and do not depend on each other, run them together in one call, and call this tool in the same response as other independent tool calls. Use for finding code patterns, function definitions, class names, imports, etc. Output beyond ~${Math.round(COMMAND_OUTPUT_LIMIT / 1000)}k characters per query is middle-truncated; narrow patterns beat broad ones.`,
    inputSchema: searchInputSchema,
    mendInput: toQueries,
    declaration: declareSearch(cwd),
    timeoutMs: 2 * searchTimeoutMs,
    maxRetries: 1,
    execute({ queries }, context) {
      const runs = queries.map((query, index) => {
        // The index gives each query a context of its own within the call, so even two equal
        // queries stay apart.
        const ownContext = numberToolCall(context, index)
        const work = runWithin('Search', searchTimeoutMs, ownContext, (bounded) => search(query, cwd, bounded))
        return reportOperation(query, 'Search failed', work)
      })
      // Results come in the order of the queries, whichever ends first. One rejected promise would
      // reject the whole call.
      return Promise.all(runs)
    },
  })
}

/** Some models write the list alone, or a single query. */
function toQueries(input: unknown): unknown {
  // A record without queries gives undefined here, which the schema then refuses.
  const given = isRecord(input) ? input.queries : input
  // The text "foo" becomes { queries: ["foo"] }. A list goes through as it is, and its items are
  // left to the schema.
  return { queries: typeof given === 'string' ? [given] : given }
}

const globInputSchema = z.object({
  pattern: z.string().min(1).describe('Glob pattern, relative to the workspace root.'),
})

export function createGlobTool(glob: GlobExecutor, { cwd = process.cwd() }: ToolConfiguration = {}): AgentTool {
  return createTool({
    name: 'glob',
    description:
      "Find files by path pattern (for example 'src/**/*.test.ts'). Use it when you know the shape of the path but not the contents; use search_codebase when you know what the file says instead.",
    inputSchema: globInputSchema,
    declaration: declareSearch(cwd),
    maxRetries: 1,
    // The pattern goes to the executor with the call's own context, without the time limit that a
    // search query gets.
    execute: ({ pattern }, context) => glob(pattern, cwd, context),
  })
}

/**
 * The schema fills in no number: when maxResults is left out, the executor gets undefined and has
 * to apply the default itself.
 */
const historyInputSchema = z.object({
  query: z.string().describe('Words to look for in the earlier conversation.'),
  maxResults: z.number().optional().describe('How many matches to return. Defaults to 8.'),
})

/** Searches the transcript of a session and of those that it goes back to, nearest first. */
export type HistoryExecutor = (
  query: string,
  sessionId: string,
  maxResults: number | undefined,
  previousSessionIds: readonly string[],
) => Promise<unknown>

/** Where the tool context's metadata names the sessions that a session was handed off from, nearest first. */
export const HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY = 'handoffPreviousSessionIds'

export function createSearchHistoryTool(searchHistory: HistoryExecutor): AgentTool {
  return createTool({
    name: 'search_history',
    description:
      "Search this conversation's own history, including messages that were summarized away by context compaction. Use it when you need something discussed earlier that is no longer in your context: the exact wording of a request, a decision and its reason, an error you already hit. Returns the ORIGINAL messages, not the summary. Prefer this over guessing from the summary or asking the user to repeat themselves. If this session was handed off from an earlier one, the search also covers that earlier conversation.",
    inputSchema: historyInputSchema,
    declaration: readOnlyDeclaration,
    maxRetries: 1,
    // Both checks come before the search, so a call without a session, or with malformed metadata,
    // never reaches the executor.
    execute({ query, maxResults }, { sessionId, metadata }) {
      if (!sessionId) throw new Error('search_history requires a session context')
      // A session that was not handed off has no such entry, and an empty list passes the check
      // below.
      const previousSessionIds = metadata?.[HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY] ?? []
      // Metadata has no type to rely on for this key. A single id as plain text is refused, too:
      // it has to be a list.
      if (!isSessionIdList(previousSessionIds)) {
        const key = HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY
        throw new Error(`search_history: tool metadata "${key}" must be a list of session ids`)
      }
      return searchHistory(query, sessionId, maxResults, previousSessionIds)
    },
  })
}

function isSessionIdList(value: unknown): value is string[] {
  // An empty list passes, but one empty id makes the whole list invalid.
  return Array.isArray(value) && value.every((id) => typeof id === 'string' && id !== '')
}
