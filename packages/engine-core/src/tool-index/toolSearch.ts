/*
 * Builds one tool with which an agent finds index entries and loads them. A call with a non-blank
 * `name` looks up that one entry, and hands it to `load` only when asked to and when it is not
 * loaded yet. Other calls search and answer one page of the matches. No state is kept here: the
 * index supplies the entries, and the caller's `isLoaded` and `load` hold what the agent has.
 */
import { createTool, type AgentTool } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ToolIndex } from './toolIndex.ts'
import type { ToolIndexEntry } from './toolIndexEntry.ts'

/**
 * Both numbers are also written into the schema's text, so the model is told the same bounds that
 * `execute` applies.
 */
const PAGE_SIZE = 10
const LARGEST_PAGE = 32

/** Enough to choose by. With a loaded tool, the model gets the whole description. */
const DESCRIPTION_LENGTH = 300

const inputSchema = z.object({
  query: z.string().optional().describe('What the tool is to do, in one to three words.'),
  name: z.string().optional().describe('The exact name of a tool.'),
  load: z.boolean().optional().describe('True loads the tool of that name.'),
  limit: z.number().optional().describe(`How many results to list: ${PAGE_SIZE} when absent, ${LARGEST_PAGE} at most.`),
  offset: z.number().optional().describe('How many results to skip.'),
})

interface Needs {
  index: Pick<ToolIndex, 'find' | 'search'>
  isLoaded: (entry: ToolIndexEntry) => boolean
  /** Hands the tools to the agent. */
  load: (entry: ToolIndexEntry) => void
}

/**
 * Lets an agent find tools and load them. What it says is the same in every session, because a provider's cache of a request
 * ends where the first difference stands.
 */
export function createToolSearch({ index, isLoaded, load }: Needs): AgentTool {
  // Asks `isLoaded` anew for each description, so an answer given right after `load` shows the
  // state that the caller reports then.
  const describe = (entry: ToolIndexEntry) => describeEntry(entry, isLoaded(entry))
  return createTool({
    name: 'tool_search',
    description:
      'Find and load further tools. You have the most common ones; others wait, of the kinds workspace, web, collaboration, automation, integration and desktop. Look here before you call something impossible: search by "query", then load by the exact "name" with "load": true. A loaded tool can be called in your next response and stays. Each load makes the model read the whole conversation anew, so load all that the task will need in one response.',
    inputSchema,
    // It changes nothing but the agent's own list, and every loaded tool asks for itself.
    declaration: { owner: 'application', effects: [], asks: 'itself' },
    async execute({ query = '', name = '', load: isLoad, limit = PAGE_SIZE, offset = 0 }) {
      if (name.trim() !== '') {
        const entry = await index.find(name)
        if (!isLoad) return { tools: [describe(entry)], totalMatches: 1, scope: 'session' }
        // Read before `load`, because afterwards it could no longer tell whether this very call
        // did the loading.
        const alreadyLoaded = isLoaded(entry)
        if (!alreadyLoaded) load(entry)
        return { loaded: entry.headlessToolNames, ...(alreadyLoaded && { alreadyLoaded }), tools: [describe(entry)] }
      }
      const { entries, problems } = await index.search(query)
      // Odd numbers are bent into range, not refused: an offset of 2.7 with a limit of 50 gives
      // start 2 and end 34, and a limit of 0 still lists one entry.
      const start = Math.max(0, Math.floor(offset))
      const end = start + Math.min(LARGEST_PAGE, Math.max(1, Math.floor(limit)))
      // With 25 matches, offset 20 and the default limit, `end` is 30, so nothing is left and
      // `nextOffset` is null. An offset beyond the last match gives an empty page, but still the
      // true total.
      const isTruncated = end < entries.length
      return {
        tools: entries.slice(start, end).map(describe),
        totalMatches: entries.length,
        scope: 'session',
        nextOffset: isTruncated ? end : null,
        truncated: isTruncated,
        ...(problems.length > 0 && { problems }),
        ...(isLoad && { note: 'No tool was loaded. Give the exact "name" of the tool to load.' }),
      }
    },
  })
}

function describeEntry({ name, id, description, headlessToolNames, ...entry }: ToolIndexEntry, loaded: boolean) {
  // Picked one by one, so that the `tools` still held in `entry` stay out of the answer.
  const { category, permissions, source } = entry
  const isCut = description.length > DESCRIPTION_LENGTH
  return {
    name,
    description: isCut ? `${description.slice(0, DESCRIPTION_LENGTH)}…` : description,
    ...(source === 'core' && { headlessToolNames }),
    category,
    permissions,
    source,
    identity: id,
    loaded,
  }
}
