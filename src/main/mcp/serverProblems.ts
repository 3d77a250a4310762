import { isDeepStrictEqual } from 'node:util'
import {
  findMcpProgram,
  type McpClientFactory,
  type McpServerRegistration,
  SignInMissingError,
} from '@loomdesk/engine-core/mcp'
import { formatError, withTimeout } from '@loomdesk/engine-shared'
import type { McpServerProblem } from '@loomdesk/ipc/areas/mcp'

/** The longest check of a server, for which people wait when they open the list. */
const CHECK_MS = 5_000

/** Knows why agents cannot use a server. */
export class ServerProblems {
  readonly #createClient: McpClientFactory
  /** How the last attempt to connect has ended, by server. */
  readonly #attempts = new Map<string, Pick<McpServerRegistration, 'transport'> & { error?: unknown }>()

  constructor(createClient: McpClientFactory) {
    this.#createClient = createClient
  }

  follow({ name, transport }: McpServerRegistration, error?: unknown): void {
    this.#attempts.set(name, { transport, error })
  }

  forget(serverName: string): void {
    this.#attempts.delete(serverName)
  }

  /** Connects with those that are reached by an address and that nobody has tried, to learn whether they ask for a sign-in. */
  async checkNew(servers: readonly McpServerRegistration[]): Promise<void> {
    const untried = servers.filter(
      (server) => server.transport.type !== 'stdio' && !server.disabled && !this.#findAttempt(server),
    )
    await Promise.all(
      untried.map(async (server) => {
        const client = this.#createClient(server)
        try {
          await withTimeout(client.connect(), CHECK_MS, 'It has not answered yet.')
          this.follow(server)
        } catch (error) {
          this.follow(server, error)
        } finally {
          void client.disconnect().catch(() => {})
        }
      }),
    )
  }

  find(server: McpServerRegistration): McpServerProblem | undefined {
    const { transport, disabled } = server
    if (disabled) return undefined
    if (transport.type === 'stdio' && !isFound(transport)) return { kind: 'not-found', program: transport.command }
    const error = this.#findAttempt(server)?.error
    if (error === undefined) return undefined
    return error instanceof SignInMissingError ? { kind: 'sign-in' } : { kind: 'failed', message: formatError(error) }
  }

  /** Finds the last attempt to connect, unless the server was changed since. */
  #findAttempt({ name, transport }: McpServerRegistration) {
    const attempt = this.#attempts.get(name)
    return isDeepStrictEqual(attempt?.transport, transport) ? attempt : undefined
  }
}

function isFound(server: Parameters<typeof findMcpProgram>[0]): boolean {
  try {
    findMcpProgram(server)
    return true
  } catch {
    return false
  }
}
