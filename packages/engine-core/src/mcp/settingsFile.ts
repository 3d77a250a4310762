import { existsSync, readFileSync } from 'node:fs'
import { formatError, isRecord } from '@loomdesk/engine-shared'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

const texts = z.record(z.string(), z.string())
const url = z.url({ protocol: /^https?$/ })

const transportSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('stdio'),
    command: z.string().trim().min(1),
    args: z.array(z.string()).optional(),
    cwd: z.string().optional(),
    /** Laid over the person's own environment. */
    env: texts.optional(),
  }),
  z.object({ type: z.literal('sse'), url, headers: texts.optional() }),
  z.object({ type: z.literal('streamableHttp'), url, headers: texts.optional() }),
])

const entrySchema = z.object({
  transport: transportSchema,
  disabled: z.boolean().optional(),
  oauth: z.record(z.string(), z.unknown()).optional(),
  metadata: z.record(z.string(), z.unknown()).optional(),
})

const settingsSchema = z.object({ mcpServers: z.record(z.string(), entrySchema) })

export type McpTransport = z.infer<typeof transportSchema>
export type McpSettings = z.infer<typeof settingsSchema>

/** One server of the settings file. */
export interface McpServerRegistration extends z.infer<typeof entrySchema> {
  name: string
}

/** A file that does not exist has no servers. One wrong entry makes the whole file invalid. */
export function resolveMcpServerRegistrations(path: string): McpServerRegistration[] {
  if (!existsSync(path)) return []
  const { mcpServers } = parseMcpSettings(parseJson(readFileSync(path, 'utf8'), path), path)
  return Object.entries(mcpServers).map(([name, entry]) => ({ name, ...entry }))
}

export function parseMcpSettings(value: unknown, source = 'memory'): McpSettings {
  const { data, error } = settingsSchema.safeParse(value)
  if (data) return data
  const issues = error.issues.map(({ path, message }) => (path.length > 0 ? `${path.join('.')}: ${message}` : message))
  throw new Error(`Invalid MCP settings at "${source}": ${issues.join('; ')}`)
}

/** A mutator gave another result when it ran a second time. */
class McpSettingsMutatorPurityError extends Error {
  override readonly name = 'McpSettingsMutatorPurityError'

  constructor(difference: 'return values' | 'settings') {
    super(
      `MCP settings mutator must be deterministic and free of side effects; repeated calls produced different ${difference}.`,
    )
  }
}

/**
 * Changes the file while nobody else does. The mutator gets all that stands there, also what only others know, and runs
 * twice: what it does outside of the settings would be done twice, too.
 */
export function updateMcpSettingsFile<Result>(
  path: string,
  mutate: (settings: Record<string, unknown>) => Result,
): Promise<Result> {
  return withFileLock(path, () => {
    const settings = existsSync(path) ? parseJson(readFileSync(path, 'utf8'), path) : { mcpServers: {} }
    if (!isRecord(settings)) throw new Error(`Invalid MCP settings at "${path}": expected object.`)
    const rehearsal = structuredClone(settings)
    const expected = mutate(rehearsal)
    const result = mutate(settings)
    if (JSON.stringify(rehearsal) !== JSON.stringify(settings)) throw new McpSettingsMutatorPurityError('settings')
    if (JSON.stringify(expected) !== JSON.stringify(result)) throw new McpSettingsMutatorPurityError('return values')
    // It may hold keys that people have written into it.
    writeFileAtomic(path, `${JSON.stringify(settings, null, 2)}\n`, { mode: 0o600 })
    return result
  })
}

function parseJson(text: string, path: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    throw new Error(`Failed to parse MCP settings JSON at "${path}": ${formatError(error)}`, { cause: error })
  }
}

/** Lists of server names. A denied one is refused whatever else is allowed. */
export interface McpServerPolicy {
  allowedNames?: readonly string[]
  deniedNames?: readonly string[]
}

export function isMcpServerAllowed(serverName: string, { allowedNames, deniedNames = [] }: McpServerPolicy): boolean {
  const isNamed = (name: string) => name.trim() === serverName.trim()
  return !deniedNames.some(isNamed) && (allowedNames?.some(isNamed) ?? true)
}
