/*
 * Talks with one MCP server through the protocol library, over the streams of a child process or
 * over a URL. The factory chooses the way to connect and hands it to the client as a function,
 * which runs at the first `connect()` and not again. Requests are possible once that has worked,
 * and they share one method that applies the long timeout and sorts out errors. Listings ask page
 * by page and check each entry by itself, so a malformed one is dropped without spoiling the rest.
 * After `disconnect()` the client is of no more use.
 */
import { formatRequestError, isRecord } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { Client, Transport } from '@modelcontextprotocol/client'
import { z } from 'zod'
import { McpOAuthProvider, type OAuthProviderOptions } from './oauthProvider.ts'
import { readOAuthSecrets } from './oauthSecrets.ts'
import type { McpServerRegistration } from './settingsFile.ts'
import { OtherFramingError } from './stdioMessages.ts'
import { type StdioServer, StdioTransport } from './stdioTransport.ts'
import { createUrlTransport, isSignInMissing, SignInMissingError, type UrlServer } from './urlTransport.ts'

/** `npx` installs a server before it answers for the first time. */
export const MCP_CONNECT_TIMEOUT_MS = 60_000

/** Tools such as those of a browser may work for minutes. People can stop them at any time. */
export const MCP_REQUEST_TIMEOUT_MS = 10 * 60_000

/**
 * Stops a server that hands out new cursors forever. What has been gathered by then is returned
 * without an error.
 */
const MOST_PAGES = 100

export interface McpToolDescriptor {
  /** As the server names it. */
  name: string
  description?: string
  inputSchema: Record<string, unknown>
}

/**
 * An optional field of the wrong type counts as absent: a `size` of "12" is dropped, and the
 * resource stays. Without a textual `uri` the whole resource fails.
 */
const resourceSchema = z.object({
  uri: z.string(),
  name: z.string().optional().catch(undefined),
  title: z.string().optional().catch(undefined),
  description: z.string().optional().catch(undefined),
  mimeType: z.string().optional().catch(undefined),
  size: z.number().optional().catch(undefined),
})
export type McpResource = z.infer<typeof resourceSchema>

const toolSchema = z.object({
  name: z.string(),
  description: z.string().optional().catch(undefined),
  inputSchema: z.record(z.string(), z.unknown()),
})

/**
 * Takes any object and keeps its unknown fields, so whoever reads an answer has to check the
 * fields it uses.
 */
const answerSchema = z.looseObject({})

export type McpAnswer = z.infer<typeof answerSchema>

/** A connection with one server. Once it has ended, it takes a new client to connect again. */
export interface McpClient {
  readonly isConnected: boolean
  connect(): Promise<void>
  disconnect(): Promise<void>
  listTools(): Promise<McpToolDescriptor[]>
  /** Answers what the server has answered, also when that tells of a failure. */
  callTool(call: { name: string; arguments?: Record<string, unknown>; signal?: AbortSignal }): Promise<McpAnswer>
  listResources(signal?: AbortSignal): Promise<McpResource[]>
  readResource(uri: string, signal?: AbortSignal): Promise<unknown[]>
}

export type McpClientFactory = (registration: McpServerRegistration) => McpClient

/** `getPlace` says where sign-ins are kept. */
export function createMcpClientFactory(
  getPlace: () => Pick<OAuthProviderOptions, 'secretStore' | 'settingsPath'>,
): McpClientFactory {
  // Nothing is opened yet. For a URL, `getPlace` is asked at the time of connecting, not when the
  // client is made.
  return ({ name, transport }) =>
    new ProtocolClient((signal) =>
      transport.type === 'stdio'
        ? connectStdio(name, transport, signal)
        : connectUrl(transport, { ...getPlace(), serverName: name, serverUrl: transport.url }, signal),
    )
}

async function connectUrl(server: UrlServer, signIn: OAuthProviderOptions, signal: AbortSignal): Promise<Connection> {
  // Without saved tokens the transport gets no sign-in provider. A server that wants a sign-in
  // then fails with an error that names it.
  const isSignedIn = readOAuthSecrets(signIn).tokens !== undefined
  const transport = await createUrlTransport(server, isSignedIn ? new McpOAuthProvider(signIn) : undefined)
  try {
    return await connect(transport, signal)
  } catch (error) {
    if (isSignInMissing(error)) throw new SignInMissingError(signIn.serverName, error)
    throw new Error(formatRequestError(error), { cause: error })
  }
}

/** Tries the usual framing first. Silence means the other one, which few servers speak. */
async function connectStdio(name: string, server: StdioServer, signal: AbortSignal): Promise<Connection> {
  try {
    return await connect(new StdioTransport(name, server, 'newline'), signal)
  } catch (error) {
    // A silent server uses up the whole connect timeout before the second attempt starts with its
    // own, so both can take two minutes. Other errors are passed on without another try.
    const isOtherFraming = error instanceof OtherFramingError || hasErrorCode(error, 'REQUEST_TIMEOUT')
    if (!isOtherFraming) throw error
    return connect(new StdioTransport(name, server, 'framed'), signal)
  }
}

interface Connection {
  client: Client
  /**
   * Why the transport itself has failed. It takes precedence over the library's error, here and in
   * later requests.
   */
  transport: Transport & { failure?: Error | undefined }
}

async function connect(transport: Connection['transport'], signal: AbortSignal): Promise<Connection> {
  // Loaded on demand: it is slow to load, and many people have no servers.
  const { Client } = await import('@modelcontextprotocol/client')
  const client = new Client({ name: '@tarvo/core', version: '0.0.0' }, { logger: {} })
  try {
    await client.connect(transport, { signal, timeout: MCP_CONNECT_TIMEOUT_MS })
  } catch (error) {
    // A failed attempt must not leave its transport open, because the caller gets no connection
    // that it could close.
    await transport.close()
    throw transport.failure ?? error
  }
  return { client, transport }
}

/** Many servers answer 400 for a session that they do not know, as for input that they refuse. */
function isSessionLost(error: unknown, { sessionId }: Transport): boolean {
  // A 404 is enough. A 400 counts when this transport has a session and the text speaks of one:
  // "Unknown session" does, "Missing argument" does not.
  if (!isRecord(error) || !isRecord(error.data)) return false
  const { status, text } = error.data
  return status === 404 || (status === 400 && sessionId !== undefined && /session|not initialized/i.test(String(text)))
}

class ProtocolClient implements McpClient {
  readonly #open: (signal: AbortSignal) => Promise<Connection>
  /**
   * Aborted once and never renewed, which is why a client cannot be used again after
   * `disconnect()`.
   */
  readonly #ending = new AbortController()
  /**
   * Kept after it has settled, also when it has failed. Calls to `connect()` thus share one
   * attempt and its outcome.
   */
  #opening: Promise<Connection> | undefined
  #connection: Connection | undefined

  constructor(open: (signal: AbortSignal) => Promise<Connection>) {
    this.#open = open
  }

  get isConnected(): boolean {
    // The library's client lets go of its transport when the connection closes, so this also turns
    // false when the server ends by itself.
    return this.#connection?.client.transport !== undefined
  }

  async connect(): Promise<void> {
    this.#connection = await (this.#opening ??= this.#open(this.#ending.signal))
  }

  async disconnect(): Promise<void> {
    // The abort comes first, or the wait below could last as long as the connect timeout. If the
    // connection still comes about, it is closed here; a failed attempt has already closed its own
    // transport.
    this.#ending.abort(new Error('The connection with the MCP server was closed.'))
    const connection = await this.#opening?.catch(() => undefined)
    this.#connection = undefined
    await connection?.transport.close()
  }

  async listTools(): Promise<McpToolDescriptor[]> {
    const tools = await this.#listAll('tools/list', 'tools')
    // `data` is undefined for an entry that does not fit, and the empty array makes `flatMap`
    // leave it out.
    return tools.flatMap((tool) => toolSchema.safeParse(tool).data ?? [])
  }

  callTool({ name, signal, ...call }: Parameters<McpClient['callTool']>[0]): Promise<McpAnswer> {
    return this.#request('tools/call', { name, arguments: call.arguments ?? {} }, signal)
  }

  async listResources(signal?: AbortSignal): Promise<McpResource[]> {
    const resources = await this.#listAll('resources/list', 'resources', signal)
    return resources.flatMap((resource) => resourceSchema.safeParse(resource).data ?? [])
  }

  async readResource(uri: string, signal?: AbortSignal): Promise<unknown[]> {
    // The entries are passed on unchecked, and an empty list is a valid answer.
    const { contents } = await this.#request('resources/read', { uri }, signal)
    if (Array.isArray(contents)) return contents
    throw new Error(`MCP resource read for "${uri}" returned an invalid response.`)
  }

  async #listAll(method: string, field: string, signal?: AbortSignal): Promise<unknown[]> {
    const entries: unknown[] = []
    let cursor: unknown
    for (let page = 0; page < MOST_PAGES; page++) {
      // The first request carries no cursor. If the answers name "b", then "c", then none, three
      // requests are made.
      const answer = await this.#request(method, typeof cursor === 'string' ? { cursor } : undefined, signal)
      if (Array.isArray(answer[field])) entries.push(...(answer[field] as unknown[]))
      // A repeated cursor would bring the same page again, so it ends the listing as a missing one
      // does.
      if (typeof answer.nextCursor !== 'string' || answer.nextCursor === cursor) break
      cursor = answer.nextCursor
    }
    return entries
  }

  async #request(method: string, params?: Record<string, unknown>, signal?: AbortSignal): Promise<McpAnswer> {
    // The connection stays set after the server has ended. Requests then get past this check and
    // fail in the library.
    if (!this.#connection) throw new Error('The MCP server is not connected.')
    const { client, transport } = this.#connection
    try {
      return await client.request({ method, params }, answerSchema, { signal, timeout: MCP_REQUEST_TIMEOUT_MS })
    } catch (error) {
      // The server has started anew and knows this connection no longer. The next request opens another.
      if (isSessionLost(error, transport)) await client.close()
      // Closing above does not repeat the request: this one still fails with the error that it
      // got.
      const hasEnded = hasErrorCode(error, 'CONNECTION_CLOSED', 'NOT_CONNECTED')
      if (hasEnded && transport.failure) throw transport.failure
      // An error without a message would tell nobody anything, so its code is put into words.
      // Others are passed on as they are.
      if (!(error instanceof Error) || error.message !== '') throw error
      const code = 'code' in error ? String(error.code) : 'unknown'
      throw new Error(`MCP request failed with code ${code}`, { cause: error })
    }
  }
}
