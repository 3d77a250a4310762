/*
 * Runs the Codex CLI as a child process and exchanges JSON messages with it, one per line, over
 * its stdin and stdout. Starting spawns it and completes the handshake; after that, each request
 * waits for the answer that carries its id, while notices and questions from the server go to the
 * listener. One shared promise, which can only fail, stands for the end of the process or an
 * abort, and each request races against it. Whoever starts a server has to close it, as an abort
 * alone only fails the waiting calls.
 */
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { endProcessTree } from '@loomdesk/engine-core/shell'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import spawn from 'cross-spawn'
import { getCliEnvironment, resolveCliPath } from '../platform/index.ts'

type Fields = Record<string, unknown>

/** What the server tells and asks on its own while a turn runs. */
interface CodexListener {
  onNotice(method: string, params: Fields): void
  /** Answers the result, or fails. */
  onRequest(method: string, params: Fields): Promise<Fields>
}

const LAST_WORDS_LENGTH = 2_000

/** The program behind all of Codex's interfaces, started for as long as it is needed. */
export class CodexAppServer {
  readonly #process: ReturnType<typeof spawn>
  readonly #listener: CodexListener | undefined
  readonly #signal: AbortSignal | undefined
  /**
   * Answered calls stay in here on purpose: the size gives the next id, so the handshake gets 0
   * and the first request after it 1. Removing entries would hand out an id twice.
   */
  readonly #calls = new Map<number, PromiseWithResolvers<Fields>>()
  readonly #ended = Promise.withResolvers<never>()
  #lastWords = ''

  static async start(signal?: AbortSignal, listener?: CodexListener): Promise<CodexAppServer> {
    // A signal that has already fired sends no further event, so the listener added in the
    // constructor would miss it.
    signal?.throwIfAborted()
    const program = resolveCliPath('codex')
    if (program === undefined) {
      throw new Error('Codex CLI is not installed; cannot connect to its existing app-server session.')
    }
    const server = new CodexAppServer(program, signal, listener)
    try {
      const clientInfo = { name: 'loomdesk', title: 'LoomDesk', version: '0.1.0' }
      await server.request('initialize', { clientInfo, capabilities: { experimentalApi: true } })
      server.#write({ method: 'initialized' })
      return server
    } catch (error) {
      // The caller never gets this server when the handshake fails, so nobody else could end the
      // process.
      await server.close()
      throw error
    }
  }

  private constructor(program: string, signal: AbortSignal | undefined, listener: CodexListener | undefined) {
    this.#signal = signal
    this.#listener = listener
    this.#process = spawn(program, ['app-server'], {
      env: getCliEnvironment(),
      stdio: 'pipe',
      windowsHide: true,
      // A group of its own can be ended as a whole.
      detached: process.platform !== 'win32',
    })
    const { stdin, stdout, stderr } = this.#process
    // The process may end while no request is pending.
    this.#ended.promise.catch(() => {})
    // The first rejection counts. When the program cannot be started, this error therefore wins
    // over the general one from the close event below.
    this.#process.on('error', (error) => this.#ended.reject(error))
    this.#process.once('close', () => {
      this.#ended.reject(new Error(`Codex has ended without an answer. ${this.#lastWords.trim()}`.trim()))
    })
    signal?.addEventListener('abort', this.#abort)
    // Writing to a process that has gone emits an error here, which would be thrown as uncaught
    // without a listener. Waiting calls learn of the end through the close event.
    stdin?.on('error', () => {})
    stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#lastWords = (this.#lastWords + text).slice(-LAST_WORDS_LENGTH)
    })
    if (stdout) createInterface({ input: stdout }).on('line', (line) => this.#receive(parseJson(line)))
  }

  async request(method: string, params: Fields): Promise<Fields> {
    const call = Promise.withResolvers<Fields>()
    const id = this.#calls.size
    this.#calls.set(id, call)
    this.#write({ id, method, params })
    return this.whileRunning(call.promise)
  }

  /** Fails when the server ends, or the work is stopped, before the promise is settled. */
  whileRunning<Result>(promise: Promise<Result>): Promise<Result> {
    return Promise.race([promise, this.#ended.promise])
  }

  /**
   * Does nothing more for a process that never started or has already exited, since its exit event
   * would not come again. Otherwise the wait for that event begins before anything is ended, so
   * that it cannot be missed.
   */
  async close(): Promise<void> {
    this.#signal?.removeEventListener('abort', this.#abort)
    const { pid, stdin, exitCode, signalCode } = this.#process
    if (pid === undefined || exitCode !== null || signalCode !== null) return
    const exit = once(this.#process, 'exit')
    stdin?.end()
    await Promise.all([exit, endProcessTree(pid)])
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close()
  }

  /**
   * An arrow function in a field, so that adding and removing the listener name the same function.
   */
  readonly #abort = () => this.#ended.reject(this.#signal?.reason)

  #write(message: Fields): void {
    this.#process.stdin?.write(`${JSON.stringify(message)}\n`)
  }

  #receive(message: unknown): void {
    if (!isRecord(message)) return
    const { id, method, result, error } = message
    const params = isRecord(message.params) ? message.params : {}
    // A message without a method answers one of our requests; an answer to an unknown id is
    // dropped. With a method, a missing id makes it a notice, and a present one a question that
    // needs an answer.
    if (typeof method !== 'string') {
      const call = typeof id === 'number' ? this.#calls.get(id) : undefined
      if (isRecord(error)) call?.reject(new Error(`Codex: ${String(error.message)}`))
      else call?.resolve(isRecord(result) ? result : {})
    } else if (id === undefined) this.#listener?.onNotice(method, params)
    else void this.#answer(id, method, params)
  }

  async #answer(id: unknown, method: string, params: Fields): Promise<void> {
    try {
      if (!this.#listener) throw new Error('Nobody answers here.')
      this.#write({ id, result: await this.#listener.onRequest(method, params) })
    } catch (error) {
      // A failure goes back as the answer, so that the server is not left waiting.
      this.#write({ id, error: { code: -32_000, message: String(error) } })
    }
  }
}

/** Makes one request of a server of its own. */
export async function callCodex(method: string, params: Fields, signal?: AbortSignal): Promise<Fields> {
  await using server = await CodexAppServer.start(signal)
  // Without this await, the server would be closed before its answer arrived.
  return await server.request(method, params)
}
