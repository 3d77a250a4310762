import { isDeepStrictEqual } from 'node:util'
import { formatError, raceWithAbort, withTimeout } from '@loomdesk/engine-shared'
import {
  MCP_CONNECT_TIMEOUT_MS,
  type McpAnswer,
  type McpClient,
  type McpClientFactory,
  type McpResource,
  type McpToolDescriptor,
} from './mcpClient.ts'
import type { McpServerRegistration } from './settingsFile.ts'

const TOOLS_CACHE_MS = 5 * 60_000

/** Enough for both framings of a server that has to be installed first. */
const CONNECT_TIMEOUT_MS = 2 * MCP_CONNECT_TIMEOUT_MS + 10_000

interface Needs {
  createClient: McpClientFactory
  /** Told of each attempt to connect, without an error when it has worked. */
  onConnect?: (registration: McpServerRegistration, error?: unknown) => void
}

type McpServerStatus = 'disconnected' | 'connecting' | 'connected' | 'error'

interface Server {
  registration: McpServerRegistration
  status: McpServerStatus
  /** Why the last attempt to connect has failed. */
  lastError?: string | undefined
  client?: McpClient | undefined
  /** As the server has last told them. */
  tools?: { list: Promise<McpToolDescriptor[]>; told: McpToolDescriptor[]; until: number } | undefined
  /** Settles when the last operation on the server has. */
  last: Promise<unknown>
}

interface McpServerSummary
  extends Pick<Server, 'lastError' | 'status'>, Pick<McpServerRegistration, 'metadata' | 'name'> {
  disabled: boolean
  /** How many tools agents may use, as far as the server has told them. */
  toolCount: number
}

export interface McpToolCall {
  serverName: string
  /** As the server names it. */
  toolName: string
  arguments?: Record<string, unknown> | undefined
  signal?: AbortSignal | undefined
}

/** The servers that one session may use. Each does one thing at a time, and is started when it is needed. */
export class McpManager {
  readonly #needs: Needs
  readonly #servers = new Map<string, Server>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Takes over the current servers. Only those that are reached in another way now have to connect again. */
  configure(registrations: readonly McpServerRegistration[]): void {
    const names = new Set(registrations.map(({ name }) => name))
    for (const [name, server] of this.#servers) {
      if (names.has(name)) continue
      this.#servers.delete(name)
      void forget(server).catch(() => {})
    }
    for (const registration of registrations) {
      const server = this.#servers.get(registration.name)
      if (!server) {
        this.#servers.set(registration.name, { registration, status: 'disconnected', last: Promise.resolve() })
        continue
      }
      const isSame = isDeepStrictEqual(server.registration.transport, registration.transport)
      server.registration = registration
      if (!isSame || registration.disabled) void disconnect(server).catch(() => {})
    }
  }

  /** All of them, also those that are switched off. */
  listServers(): McpServerSummary[] {
    return [...this.#servers.values()].map(summarize).toSorted((a, b) => a.name.localeCompare(b.name))
  }

  /** Connects with all at once. Whoever asks for tools later learns of the failures. */
  startBackgroundConnections(): void {
    for (const { name, disabled } of this.listServers()) if (!disabled) void this.listTools(name).catch(() => {})
  }

  async listTools(serverName: string): Promise<McpToolDescriptor[]> {
    const server = this.#require(serverName)
    const isAllowed = readAllowedTools(server.registration)
    if (!server.tools || server.tools.until < performance.now()) {
      const list = this.#run(server, (client) => client.listTools())
      const listing: Server['tools'] = { list, told: [], until: Infinity }
      server.tools = listing
      list.then(
        (told) => Object.assign(listing, { told, until: performance.now() + TOOLS_CACHE_MS }),
        () => (listing.until = 0),
      )
    }
    return (await server.tools.list).filter(({ name }) => isAllowed(name))
  }

  /** Asks the server for its tools although it has told them a short while ago. */
  refreshTools(serverName: string): Promise<McpToolDescriptor[]> {
    this.#require(serverName).tools = undefined
    return this.listTools(serverName)
  }

  async callTool({ serverName, toolName, signal, ...call }: McpToolCall): Promise<McpAnswer> {
    const server = this.#require(serverName)
    if (!readAllowedTools(server.registration)(toolName)) {
      throw new Error(`MCP tool "${toolName}" is not allowed for server "${serverName}".`)
    }
    return this.#run(server, (client) => client.callTool({ name: toolName, arguments: call.arguments, signal }), signal)
  }

  async listResources(serverName: string, signal?: AbortSignal): Promise<McpResource[]> {
    return this.#run(this.#requireWithResources(serverName), (client) => client.listResources(signal), signal)
  }

  async readResource(serverName: string, uri: string, signal?: AbortSignal): Promise<unknown[]> {
    if (uri.trim() === '') throw new Error('MCP resource URI must not be empty.')
    return this.#run(this.#requireWithResources(serverName), (client) => client.readResource(uri, signal), signal)
  }

  async dispose(): Promise<void> {
    const servers = [...this.#servers.values()]
    this.#servers.clear()
    const results = await Promise.allSettled(servers.map(forget))
    const errors = results.flatMap((result) => (result.status === 'rejected' ? [result.reason as unknown] : []))
    if (errors.length === 0) return
    throw new AggregateError(errors, `Failed to dispose ${errors.length} of ${servers.length} MCP server(s).`)
  }

  #require(name: string): Server {
    const server = this.#servers.get(name)
    if (!server) throw new Error(`Unknown MCP server: ${name}`)
    return server
  }

  /** Someone has chosen which tools of an add-on agents may use, but nobody has allowed its resources. */
  #requireWithResources(name: string): Server {
    const server = this.#require(name)
    const { addonId } = server.registration.metadata ?? {}
    if (addonId === undefined) return server
    if (typeof addonId !== 'string' || addonId.trim() === '') {
      throw new Error(`MCP server "${name}" has malformed metadata.addonId; expected a non-empty addon id.`)
    }
    throw new Error(
      `MCP resources are unavailable for addon server "${addonId}" because resource access is not separately approved.`,
    )
  }

  /**
   * Runs an operation after the earlier ones of its server. An abort ends the wait at once, and an operation that has not
   * begun never does.
   */
  #run<Result>(
    server: Server,
    operation: (client: McpClient) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    const work = server.last.then(async () => {
      signal?.throwIfAborted()
      const client = await this.#connect(server)
      signal?.throwIfAborted()
      return operation(client)
    })
    server.last = work.catch(() => {})
    return raceWithAbort(work, signal)
  }

  async #connect(server: Server): Promise<McpClient> {
    const { registration, client: current } = server
    const { name, disabled } = registration
    if (disabled) throw new Error(`MCP server "${name}" is disabled and cannot be connected.`)
    if (current?.isConnected) return current
    const { createClient, onConnect } = this.#needs
    const client = createClient(registration)
    server.client = client
    server.status = 'connecting'
    // The server may have reconnected with another client meanwhile.
    const settle = (status: McpServerStatus, lastError?: string) => {
      if (server.client === client) Object.assign(server, { status, lastError })
    }
    try {
      const message = `MCP connection timed out after ${CONNECT_TIMEOUT_MS}ms.`
      await withTimeout(client.connect(), CONNECT_TIMEOUT_MS, message)
      settle('connected')
      onConnect?.(registration)
      return client
    } catch (error) {
      void client.disconnect().catch(() => {})
      settle('error', formatError(error))
      onConnect?.(registration, error)
      throw error
    }
  }
}

function summarize({ registration, status, client, lastError, tools }: Server): McpServerSummary {
  const { name, disabled = false, metadata } = registration
  const allowed = metadata?.allowedTools
  const isAllowed = (tool: McpToolDescriptor) => !allowed || (Array.isArray(allowed) && allowed.includes(tool.name))
  // The server may have ended by itself.
  const hasEnded = status === 'connected' && !client?.isConnected
  return {
    name,
    status: hasEnded ? 'disconnected' : status,
    disabled,
    toolCount: tools?.told.filter(isAllowed).length ?? 0,
    ...(lastError !== undefined && { lastError }),
    ...(metadata && { metadata }),
  }
}

/** Whatever still waits for the server must not start it again. */
function forget(server: Server): Promise<void> {
  server.registration = { ...server.registration, disabled: true }
  return disconnect(server)
}

async function disconnect(server: Server): Promise<void> {
  const { client } = server
  server.client = undefined
  server.tools = undefined
  server.status = 'disconnected'
  await client?.disconnect()
}

function readAllowedTools({ name, metadata }: McpServerRegistration): (toolName: string) => boolean {
  const allowed = metadata?.allowedTools
  if (allowed === undefined) return () => true
  if (Array.isArray(allowed) && allowed.every((tool) => typeof tool === 'string' && tool.trim() !== ''))
    return (toolName) => allowed.includes(toolName)
  throw new Error(
    `MCP server "${name}" has malformed metadata.allowedTools; expected an array of non-empty tool names.`,
  )
}
