/*
 * Turns the stored MCP settings into the entries that people edit, and merges edited entries back
 * into the file. Entries carry no variables, headers or sign-in data, so a save has to fetch these
 * from the stored version of each server. For that it uses two views of the file: the parsed one
 * to compare destinations and find credentials, and the raw one to keep fields that the schema
 * does not know.
 */
import {
  type McpSettings,
  parseMcpSettings,
  resolveMcpServerRegistrations,
  updateMcpSettingsFile,
} from '@loomdesk/engine-core/mcp'
import { isRecord } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'

type StoredServer = McpSettings['mcpServers'][string]
type Transport = StoredServer['transport']

/** Lists the servers without variables and headers, which often hold keys. */
export function listMcpServers(settingsPath: string): McpServerEntry[] {
  return resolveMcpServerRegistrations(settingsPath).map(({ name, transport, disabled = false }) => {
    if (transport.type !== 'stdio') {
      return { name, transport: transport.type === 'sse' ? 'sse' : 'http', url: transport.url, disabled }
    }
    const { command, args = [] } = transport
    return { name, transport: 'stdio', command, args, disabled }
  })
}

interface Saving {
  servers: readonly McpServerEntry[]
  /** The servers that may be removed. All when absent. */
  readNames?: readonly string[] | undefined
  /** Whether somebody has signed in at the server. */
  hasSignIn(serverName: string): boolean
}

/** Stores the servers, and answers the names of those that were removed. */
export async function saveMcpServers(settingsPath: string, saving: Saving): Promise<string[]> {
  const { servers, readNames } = saving
  const names = servers.map(({ name }) => name)
  const duplicate = names.find((name, index) => names.indexOf(name) !== index)
  if (duplicate !== undefined) {
    throw localizedError(`There are two MCP servers with the name "${duplicate}".`, 'mcp.duplicate', {
      name: duplicate,
    })
  }
  const signedIn = new Set(names.filter((name) => saving.hasSignIn(name)))
  return updateMcpSettingsFile(settingsPath, (settings) => {
    const stored = { ...parseMcpSettings(settings, settingsPath).mcpServers }
    // With all that the schema does not know.
    const raw = isRecord(settings.mcpServers) ? settings.mcpServers : {}
    // With `files` and `tracker` stored and only `files` saved, `tracker` is removed if
    // `readNames` holds it or is absent. If `readNames` is just `files`, it falls to `others` and
    // stays.
    const removed = Object.keys(raw).filter((name) => !names.includes(name) && (readNames?.includes(name) ?? true))
    const others = Object.entries(raw).filter(([name]) => !names.includes(name) && !removed.includes(name))
    const saved = servers.map((entry) => {
      const { name } = entry
      // A plain lookup would find an inherited member for a name such as `constructor` and take it
      // for a stored server.
      const before = Object.hasOwn(stored, name) ? stored[name] : undefined
      const rawBefore = before && isRecord(raw[name]) ? raw[name] : {}
      return [name, toStoredServer(entry, before, rawBefore, signedIn.has(name))] as const
    })
    settings.mcpServers = Object.fromEntries([...others, ...saved])
    // Parses the merged result too, so that settings which could not be read again throw inside
    // the update.
    parseMcpSettings(settings, settingsPath)
    return removed
  })
}

function toStoredServer(
  entry: McpServerEntry,
  before: StoredServer | undefined,
  raw: Record<string, unknown>,
  isSignedIn: boolean,
): Record<string, unknown> {
  // Taken out so that an enabled server has no such key. It is added again below only when the
  // entry is disabled.
  const { disabled: _, ...rest } = raw
  const transport = toTransport(entry)
  const isMoved = before !== undefined && !isSameDestination(before.transport, transport)
  // The entry cannot show that secrets exist, so the save is refused here instead of dropping them
  // silently or sending them elsewhere.
  if (isMoved && (isSignedIn || hasCredentials(before))) {
    const message = `Credentials cannot be moved to another address. Remove the server "${entry.name}" and add it again.`
    throw localizedError(message, 'mcp.credentialsStay', { name: entry.name })
  }
  const disabled = entry.disabled && { disabled: true }
  if (isMoved) {
    // The sign-in data belongs to the old address. The old transport is replaced whole, while
    // unknown fields such as a note stay.
    const { oauth: __, ...others } = rest
    return { ...others, transport, ...disabled }
  }
  // The new transport is spread last: type, command, arguments or url come from the entry, while
  // stored variables, headers and the working folder stay.
  return { ...rest, transport: { ...(isRecord(rest.transport) && rest.transport), ...transport }, ...disabled }
}

function toTransport(entry: McpServerEntry): Transport {
  if (entry.transport === 'stdio') return { type: 'stdio', command: entry.command, args: entry.args }
  return { type: entry.transport === 'sse' ? 'sse' : 'streamableHttp', url: entry.url }
}

/** Whether a server is still the same one. A program on this machine may get other arguments, or be another version. */
function isSameDestination(before: Transport, after: Transport): boolean {
  // If only one side is a program, the types differ and the server has moved. Past this line both
  // have a url, and a change between `sse` and `streamableHttp` at the same url is no move.
  if (before.type === 'stdio' || after.type === 'stdio') return before.type === after.type
  return before.url === after.url
}

function hasCredentials({ transport, oauth }: StoredServer): boolean {
  const secrets = transport.type === 'stdio' ? transport.env : transport.headers
  // An empty set of variables or headers does not count, nor does sign-in data without tokens.
  return Object.keys(secrets ?? {}).length > 0 || oauth?.tokens !== undefined
}
