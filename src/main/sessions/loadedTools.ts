/*
 * Keeps the list of an agent's loaded tools in the metadata of its session record, and reads it
 * back from there.
 */
import type { LoadedTool } from '@loomdesk/engine-core/host'
import { z } from 'zod'
import type { SessionRecord } from './sessionRecord.ts'
import type { SessionFields } from './sessionStore.ts'

/** Older versions have stored the name alone. */
export type StoredTool = Pick<LoadedTool, 'name'> & Partial<LoadedTool>

/**
 * A missing or malformed list becomes an empty one. One bad identity therefore drops all
 * identities, while the names stay.
 */
const schema = z.object({
  loadedToolNames: z.array(z.string()).catch([]),
  loadedToolIdentities: z
    .array(z.object({ name: z.string(), source: z.enum(['core', 'session', 'mcp', 'plugin']), identity: z.string() }))
    .catch([]),
})

/** What the session's agent has loaded, in that order. */
export function readLoadedTools({ metadata = {} }: SessionRecord): StoredTool[] {
  const { loadedToolNames, loadedToolIdentities } = schema.parse(metadata)
  // The names decide on membership and order. With names a, b and an identity for b alone, a comes
  // back as a bare name.
  return loadedToolNames.map((name) => loadedToolIdentities.find((tool) => tool.name === name) ?? { name })
}

/**
 * Changes nothing itself: the caller has to store the returned fields. Other metadata is carried
 * over.
 */
export function writeLoadedTools({ metadata }: SessionRecord, tools: readonly StoredTool[]): SessionFields {
  return {
    metadata: {
      ...metadata,
      loadedToolNames: tools.map(({ name }) => name),
      loadedToolIdentities: tools.filter(({ identity }) => identity !== undefined),
    },
  }
}
