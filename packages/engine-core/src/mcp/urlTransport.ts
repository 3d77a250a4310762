/*
 * Builds the client transport for a server with an HTTP address, and recognises and words the
 * error of a missing sign-in. Building does not connect yet; that is left to whoever gets the
 * transport.
 */
import { isRecord } from '@loomdesk/engine-shared'
import type {
  OAuthClientProvider,
  SSEClientTransport,
  StreamableHTTPClientTransport,
} from '@modelcontextprotocol/client'
import type { McpTransport } from './settingsFile.ts'

export type UrlServer = Exclude<McpTransport, { type: 'stdio' }>

/** Reaches a server by its address. */
export async function createUrlTransport(
  { type, url, headers }: UrlServer,
  authProvider?: OAuthClientProvider,
): Promise<SSEClientTransport | StreamableHTTPClientTransport> {
  // Imported on demand, because the import at the top brings types alone and loads nothing.
  const library = await import('@modelcontextprotocol/client')
  const Transport = type === 'sse' ? library.SSEClientTransport : library.StreamableHTTPClientTransport
  return new Transport(new URL(url), { authProvider, requestInit: { headers } })
}

/** An agent cannot sign in, so it tells the person. */
export class SignInMissingError extends Error {
  constructor(serverName: string, cause: unknown) {
    super(`The MCP server "${serverName}" asks for a sign-in. The user can sign in under Settings, Extensions.`, {
      cause,
    })
  }
}

/** Whether the server wants to know who asks. */
export function isSignInMissing(error: unknown): boolean {
  if (!isRecord(error)) return false
  const status = isRecord(error.data) ? error.data.status : undefined
  // The number 401 counts in either place, as in `{ code: 401 }` or `{ data: { status: 401 } }`;
  // the string "401" does not. Comparing the name needs no class from the library.
  return error.name === 'UnauthorizedError' || status === 401 || error.code === 401
}
