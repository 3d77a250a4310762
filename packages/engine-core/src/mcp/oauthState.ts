/*
 * Reads and changes what the settings file holds about the OAuth sign-in at one server. Reading
 * goes through the validated registrations, so a wrong entry for another server makes it throw,
 * too. Changing works on the raw settings under the file's lock and validates the sign-in state of
 * this server alone. Both use one schema, which drops keys it does not know.
 */
import { isRecord } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { resolveMcpServerRegistrations, updateMcpSettingsFile } from './settingsFile.ts'

const stateSchema = z.object({
  clientInformation: z.record(z.string(), z.unknown()).optional(),
  /** Where older versions have kept them. */
  tokens: z.record(z.string(), z.unknown()).optional(),
  codeVerifier: z.string().optional(),
  discoveryState: z.record(z.string(), z.unknown()).optional(),
  redirectUrl: z.string().optional(),
  lastError: z.string().optional(),
  /** Milliseconds since the epoch. */
  lastAuthenticatedAt: z.number().optional(),
})
export type McpOAuthState = z.infer<typeof stateSchema>

interface Place {
  serverName: string
  settingsPath: string
}

/** What the settings file says of the sign-in at a server. */
export function readOAuthState({ serverName, settingsPath }: Place): McpOAuthState {
  const server = resolveMcpServerRegistrations(settingsPath).find(({ name }) => name === serverName)
  return parseOAuthState(server?.oauth)
}

/** Like `readOAuthState`, for a server whose settings are read already. */
export function parseOAuthState(oauth: unknown): McpOAuthState {
  return stateSchema.parse(oauth ?? {})
}

/**
 * `change` runs twice for one call, on equal states, and must return the same both times. A random
 * value or the time has to be fetched before the call.
 */
export async function changeOAuthState(
  { serverName, settingsPath }: Place,
  change: (state: McpOAuthState) => McpOAuthState,
): Promise<void> {
  await updateMcpSettingsFile(settingsPath, ({ mcpServers }) => {
    const server = isRecord(mcpServers) && Object.hasOwn(mcpServers, serverName) ? mcpServers[serverName] : undefined
    if (!isRecord(server)) throw new Error(`Unknown MCP server: ${serverName}`)
    const changed = change(parseOAuthState(server.oauth))
    // Empty strings and 0 go the way of undefined: `{ codeVerifier: '', lastError: 'x' }` is
    // stored as `{ lastError: 'x' }`.
    const kept = Object.fromEntries(Object.entries(changed).filter(([, value]) => Boolean(value)))
    if (Object.keys(kept).length > 0) server.oauth = kept
    else delete server.oauth
  })
}
