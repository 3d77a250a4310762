/*
 * Defines the secret store that a host provides, and reads from it the one JSON entry that holds a
 * server's tokens and client secret.
 */
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import type { StoredOAuthTokens } from '@modelcontextprotocol/client'

/** Where the host keeps secrets. */
export interface McpSecretStore {
  get(key: string): string | null
  set(key: string, value: string): Promise<void>
  delete(key: string): Promise<void>
}

export interface OAuthSecrets {
  tokens?: StoredOAuthTokens | undefined
  clientSecret?: string | undefined
}

export function toMcpSecretKey(serverName: string): string {
  return `mcp.oauth.tokens.${serverName}`
}

/** Answers nothing of what another server of the same name has given. */
export function readOAuthSecrets(server: {
  serverName: string
  serverUrl: string
  secretStore: McpSecretStore
}): OAuthSecrets {
  const stored = parseJson(server.secretStore.get(toMcpSecretKey(server.serverName)) ?? '')
  // The key holds only the name, so a server whose address has changed finds the old entry but
  // gets an empty result.
  if (!isRecord(stored) || stored.serverUrl !== server.serverUrl) return {}
  const { serverUrl: _, ...secrets } = stored
  return secrets
}
