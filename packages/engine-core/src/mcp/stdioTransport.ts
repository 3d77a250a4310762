import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { formatError, isRecord, resolveDefaultHomeDir } from '@loomdesk/engine-shared'
import type { JSONRPCMessage, JSONRPCRequest, Transport } from '@modelcontextprotocol/client'
import spawn from 'cross-spawn'
import { getUserEnvironment, prepareProcessLaunch } from '../sandbox/index.ts'
import { endProcessTree, guardProcessGroup, reportToGuard } from '../shell/index.ts'
import { findProgram } from './findProgram.ts'
import type { McpTransport } from './settingsFile.ts'
import { encodeMessage, OtherFramingError, type StdioFraming, StdioMessageReader } from './stdioMessages.ts'

const LAST_WORDS_LENGTH = 16_384

/** How long the last output of a server may take to arrive when its process has ended. */
const LAST_OUTPUT_MS = 500

export type StdioServer = Extract<McpTransport, { type: 'stdio' }>

/** Runs a server as a program on this machine, and ends it with all that it has started. */
export class StdioTransport implements Transport {
  onmessage?: (message: JSONRPCMessage) => void
  onclose?: () => void
  onerror?: (error: Error) => void
  /** Why the connection has ended, unless it was closed here. */
  failure: Error | undefined
  readonly #name: string
  readonly #server: StdioServer
  readonly #framing: StdioFraming
  #process: ChildProcessWithoutNullStreams | undefined
  #greeting: JSONRPCRequest | undefined
  #lastWords = ''
  #ending: Promise<void> | undefined

  constructor(name: string, server: StdioServer, framing: StdioFraming) {
    this.#name = name
    this.#server = server
    this.#framing = framing
  }

  async start(): Promise<void> {
    const child = startServer(this.#server)
    this.#process = child
    const { pid } = child
    if (pid === undefined) {
      const [error] = await once(child, 'error')
      throw new Error(`MCP process error: ${formatError(error)}`, { cause: error })
    }
    const release = guardProcessGroup(pid)
    const hasClosed = new Promise((resolve) => child.once('close', resolve))
    child.once('exit', async (code, signal) => {
      await Promise.race([hasClosed, delay(LAST_OUTPUT_MS)])
      this.#fail(`MCP process exited for "${this.#name}" (code=${code}, signal=${signal}).`)
      await this.#ending
      release()
    })
    child.on('error', (error) => this.#fail(`MCP process error: ${error.message}`))
    // A write to a server that has just ended fails. Its exit is reported elsewhere.
    child.stdin.on('error', () => {})
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#lastWords = (this.#lastWords + text).slice(-LAST_WORDS_LENGTH)
    })
    const reader = new StdioMessageReader(this.#framing)
    child.stdout.on('data', (chunk: Buffer) => this.#receive(reader, chunk))
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if ('method' in message && 'id' in message && message.method === 'initialize') this.#greeting = message
    this.#process?.stdin.write(encodeMessage(message, this.#framing))
  }

  async close(): Promise<void> {
    this.#end()
    await this.#ending
  }

  #receive(reader: StdioMessageReader, chunk: Buffer): void {
    if (this.#ending) return
    try {
      // Some servers write their log there, as JSON.
      for (const message of reader.read(chunk).flat()) {
        if (isMessage(message)) this.onmessage?.(this.#completeGreeting(message))
      }
    } catch (error) {
      this.#fail(`Invalid MCP response from "${this.#name}": ${formatError(error)}.`, error)
    }
  }

  /** Small servers say too little of themselves for the client, or name another version. Their tools work all the same. */
  #completeGreeting(message: JSONRPCMessage): JSONRPCMessage {
    const greeting = this.#greeting
    if (!greeting || !('result' in message) || message.id !== greeting.id) return message
    const serverInfo = { name: this.#name, version: '0.0.0' }
    const protocolVersion = greeting.params?.protocolVersion
    return { ...message, result: { protocolVersion, capabilities: {}, serverInfo } }
  }

  #fail(reason: string, cause?: unknown): void {
    if (this.#ending) return
    const lastWords = this.#lastWords.trim()
    const message = lastWords === '' ? reason : `${reason} stderr: ${lastWords}`
    this.failure = cause instanceof OtherFramingError ? cause : new Error(message, { cause })
    this.#end()
  }

  #end(): void {
    if (this.#ending) return
    const { pid, stdin } = this.#process ?? {}
    stdin?.end()
    this.#ending = pid === undefined ? Promise.resolve() : endProcessTree(pid)
    this.onclose?.()
  }
}

/** Throws when there is no such program. */
export function findMcpProgram({ command, ...server }: StdioServer): string {
  return findProgram(command, resolvePlace(server))
}

/** A project's folder could bring other programs, and settings of `npx`. */
function resolvePlace({ cwd = resolveDefaultHomeDir() ?? '/', env }: Pick<StdioServer, 'cwd' | 'env'>) {
  return { cwd, env: { ...getUserEnvironment(), ...env } }
}

function startServer(server: StdioServer): ChildProcessWithoutNullStreams {
  const launch = prepareProcessLaunch({
    ...resolvePlace(server),
    executable: findMcpProgram(server),
    args: server.args ?? [],
    stdio: ['pipe', 'pipe', 'pipe'],
    // A group of its own can be ended as a whole.
    detached: process.platform !== 'win32',
    isolation: { mode: 'off' },
  })
  const { executable, args, spawnOptions } = reportToGuard(launch)
  // `cross-spawn` can start scripts such as "npx.cmd" on Windows.
  return spawn(executable, [...args], { ...spawnOptions, windowsHide: true }) as ChildProcessWithoutNullStreams
}

function isMessage(value: unknown): value is JSONRPCMessage {
  return isRecord(value) && value.jsonrpc === '2.0'
}
