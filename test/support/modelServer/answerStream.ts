/*
 * Turns the parts of a scripted answer into a timed event stream. `play` takes the parts in order,
 * and `#write` cuts texts into pieces, waiting for the pace and the socket before it hands each to
 * the API's writer. `#open` creates that writer on first use and thereby fixes status 200, so a
 * failure before it can still be a plain HTTP error, while a later one becomes an event in the
 * stream. The signal of `#gone` ends the waits when the response closes.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord, raceWithAbort } from '@loomdesk/engine-shared'
import { type AnswerWriter, type JsonObject, type ModelApi, signatureOf } from './api.ts'
import type { ModelRequest } from './modelServer.ts'
import type { AnswerPart, TokenUsage } from './script.ts'

/**
 * A word keeps the space behind it, and the second alternative catches space at the start, so the
 * pieces join to the exact text: "a b" gives "a " and "b".
 */
const WORDS = /\S+\s*|\s+/g
/**
 * Up to 12 characters, line breaks included; the `u` flag keeps surrogate pairs whole. A JSON text
 * of 30 characters gives pieces of 12, 12 and 6.
 */
const SNIPPETS = /[^]{1,12}/gu
/**
 * The longest delay that a Node timer takes. A longer one would fire almost at once.
 */
const LONGEST_WAIT = 2 ** 31 - 1

const FAILURE_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
}

export type PromptUsage = Pick<TokenUsage, 'input' | 'cacheRead' | 'cacheWrite'>

interface AnswerStreamOptions {
  api: ModelApi
  request: ModelRequest
  response: ServerResponse
  promptUsage: PromptUsage
  /** Milliseconds between the pieces. */
  pace: number
}

/** Plays one answer over one response, in the words of the API that was asked. */
export class AnswerStream {
  readonly #options: AnswerStreamOptions
  readonly #id = randomUUID().slice(0, 8)
  readonly #gone = new AbortController()
  /** Absent until the first piece, so that a slow answer keeps the client waiting for its headers. */
  #writer: AnswerWriter | undefined
  #pace: number
  #callCount = 0
  #counted: TokenUsage
  /**
   * What the script says about usage; it overrides the counted numbers.
   */
  #stated: Partial<TokenUsage> = {}
  #isCutShort = false
  #hasEnded = false

  constructor(options: AnswerStreamOptions) {
    this.#options = options
    this.#pace = options.pace
    this.#counted = { ...options.promptUsage, output: 0, reasoning: 0 }
    options.response.once('close', () => this.#gone.abort())
  }

  /** Rejects when the client hangs up. */
  async play(parts: readonly AnswerPart[]): Promise<void> {
    // Usage and headers count wherever they stand in the list, so they are gathered before a part
    // can open the stream and send them.
    for (const part of parts) {
      if (typeof part === 'object' && 'usage' in part) Object.assign(this.#stated, part.usage)
      if (typeof part === 'object' && 'headers' in part) this.#options.response.setHeaders(new Headers(part.headers))
    }
    for (const part of parts) {
      await this.#playPart(part)
      if (this.#hasEnded) return
    }
    // A limit that was reached outranks calls that were made.
    const reason = this.#isCutShort ? 'max-tokens' : this.#callCount > 0 ? 'tool-calls' : 'stop'
    this.#open().finish(reason, this.#usage)
    this.#options.response.end(this.#options.api.lastLine)
  }

  async #playPart(part: AnswerPart): Promise<void> {
    if (typeof part === 'string') {
      // The writer's methods are passed on without their object here and below, so they must not
      // use `this`.
      await this.#write(part, WORDS, this.#open().say)
    } else if ('think' in part) {
      const before = this.#counted.output
      await this.#write(part.think, WORDS, this.#open().think)
      this.#open().sign(signatureOf(part.think, this.#signer))
      // Thoughts count as output and as reasoning: if output goes from 3 to 8 during the thought,
      // reasoning grows by 5.
      this.#counted.reasoning += this.#counted.output - before
    } else if ('call' in part) {
      this.#callCount += 1
      this.#open().call(`call_${this.#id}_${this.#callCount}`, part.call)
      // A text goes out as it is, so a script can send a call whose JSON is broken.
      const input = typeof part.input === 'string' ? part.input : JSON.stringify(part.input ?? {})
      await this.#write(input, SNIPPETS, this.#open().callInput)
    } else if ('search' in part) {
      // An API whose writer has no `search` skips this part.
      this.#open().search?.(`search_${this.#id}`, part.search)
    } else if ('wait' in part) {
      await this.#wait(part.wait)
    } else if ('pace' in part) {
      this.#pace = part.pace
    } else if ('fail' in part) {
      this.#fail(part)
    } else if ('end' in part) {
      await this.#end(part.end)
    }
  }

  /**
   * Without an account this is the model's name alone, the same value that `checkReasoning` uses
   * for chat completions.
   */
  get #signer(): string {
    const { account = '', body } = this.#options.request
    return `${String(body.model)}${account}`
  }

  get #usage(): TokenUsage {
    return { ...this.#counted, ...this.#stated }
  }

  #open(): AnswerWriter {
    const { api, request, response } = this.#options
    if (this.#writer) return this.#writer
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
    this.#writer = api.openAnswer({
      body: request.body,
      model: String(request.body.model),
      id: this.#id,
      usage: this.#usage,
      send: (data, event) => response.write(`${event ? `event: ${event}\n` : ''}data: ${JSON.stringify(data)}\n\n`),
    })
    return this.#writer
  }

  async #write(text: string, size: RegExp, write: (piece: string) => void): Promise<void> {
    const { response } = this.#options
    for (const [piece] of text.matchAll(size)) {
      if (this.#pace > 0) await this.#wait(this.#pace)
      // Waits while the client reads too slowly; the signal keeps a vanished client from blocking
      // this forever.
      if (response.writableNeedDrain) await once(response, 'drain', { signal: this.#gone.signal })
      write(piece)
      // Each piece counts as one token.
      this.#counted.output += 1
    }
  }

  async #wait(wait: number | Promise<unknown>): Promise<void> {
    const { signal } = this.#gone
    if (typeof wait === 'number') await sleep(Math.min(wait, LONGEST_WAIT), undefined, { signal })
    else await raceWithAbort(wait, signal)
  }

  #fail(failure: Extract<AnswerPart, { fail: number }>): void {
    const { api, request, response } = this.#options
    const { fail: status, retryAfter, message = describeFailure(status, request), error } = failure
    this.#hasEnded = true
    // The status is already fixed once the writer exists, so only the event can tell of the
    // failure.
    if (this.#writer) {
      this.#writer.fail(failureType(status), message, error)
      response.end()
    } else {
      refuse(response, api, status, message, retryAfter, error)
    }
  }

  async #end(end: Extract<AnswerPart, { end: string }>['end']): Promise<void> {
    const { response } = this.#options
    this.#isCutShort = end === 'max-tokens'
    // After `max-tokens` the answer still goes on to its regular finish in `play`; the other ends
    // leave it without one.
    this.#hasEnded = end !== 'max-tokens'
    if (end === 'unfinished') response.end()
    if (end !== 'broken') return
    this.#open()
    // What was written has to arrive before the connection breaks.
    await this.#wait(20)
    response.destroy()
  }
}

/**
 * Answers with a plain JSON error instead of a stream. Fields of `error` are merged over those of
 * the API's own error object, if its body has one.
 */
export function refuse(
  response: ServerResponse,
  api: ModelApi,
  status: number,
  message: string,
  retryAfter?: number | string,
  error?: JsonObject,
): void {
  const headers: OutgoingHttpHeaders = { 'content-type': 'application/json' }
  if (retryAfter !== undefined) headers['retry-after'] = String(retryAfter)
  const body = api.failure(failureType(status), message)
  if (isRecord(body.error)) Object.assign(body.error, error)
  response.writeHead(status, headers).end(JSON.stringify(body))
}

function failureType(status: number): string {
  return FAILURE_TYPES[status] ?? 'api_error'
}

/** Some endpoints repeat the key that they refuse, so this one does. */
function describeFailure(status: number, { headers }: ModelRequest): string {
  if (status !== 401) return `The script fails with ${status}.`
  // Looks for `x-api-key` first, then for the bearer token.
  const key = headers['x-api-key'] ?? headers.authorization?.replace('Bearer ', '') ?? 'none'
  return `Incorrect API key provided: ${String(key)}.`
}
