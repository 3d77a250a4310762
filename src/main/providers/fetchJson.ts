import { STATUS_CODES } from 'node:http'
import { CONNECTION_OPTIONS } from '@loomdesk/engine-llms'
import { maskSecrets, parseJson } from '@loomdesk/engine-shared'

const DEFAULT_TIMEOUT_MS = 15_000
/** The longest answer that is read. The longest lists of models take a few megabytes. */
const MAX_ANSWER_BYTES = 50 * 1024 * 1024
/** The length from which on header values are taken for keys. Shorter ones may be ordinary words. */
const SHORTEST_KEY = 12

interface RequestOptions {
  method?: string
  headers?: Record<string, string>
  /** Sent as JSON, unless it is a form. */
  body?: unknown
  timeoutMs?: number
  signal?: AbortSignal
}

/** The server has answered, and the answer was no. */
export class HttpStatusError extends Error {
  override readonly name = 'HttpStatusError'
  readonly status: number
  /** Whether the server wants another key, or one at all. */
  readonly isAboutKey: boolean

  /** A server may repeat the key that it got, so nothing of what it wrote is quoted as it stands. */
  constructor(url: string, { status, headers }: Response, body: string, secrets: readonly string[]) {
    const location = headers.get('location')
    const target = location === null ? null : URL.parse(location, url)
    const hint = target ? `. It points to ${maskSecrets(target.origin + target.pathname, secrets, '[redacted]')}` : ''
    super(`Request to ${url} failed with HTTP ${status} ${STATUS_CODES[status] ?? ''}`.trimEnd() + hint)
    this.status = status
    // Google refuses a wrong key as it does a malformed request.
    this.isAboutKey = status === 401 || status === 403 || body.includes('API_KEY_INVALID')
  }
}

/** Asks a server for JSON. An empty answer is null. */
export async function fetchJson(url: string, options: RequestOptions = {}): Promise<unknown> {
  const { method, headers, body, timeoutMs = DEFAULT_TIMEOUT_MS, signal } = options
  if (!/^https?:\/\//i.test(url)) throw new Error('The address must begin with "http://" or "https://".')
  const timeout = AbortSignal.timeout(timeoutMs)
  const isReady = body === undefined || body instanceof FormData
  try {
    const response = await fetch(url, {
      // The time-out alone limits how long a server may say nothing.
      ...CONNECTION_OPTIONS,
      method,
      headers: isReady ? headers : { ...headers, 'content-type': 'application/json' },
      body: isReady ? body : JSON.stringify(body),
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    })
    if (!response.ok) {
      const body = await readText(url, response)
      const secrets = Object.values(headers ?? {}).filter(({ length }) => length >= SHORTEST_KEY)
      throw new HttpStatusError(url, response, body, secrets)
    }
    const text = await readText(url, response)
    if (text === '') return null
    const answer = parseJson(text)
    if (answer === undefined) throw new SyntaxError(`Request to ${url} was answered with something else than JSON`)
    return answer
  } catch (error) {
    if (!timeout.aborted || signal?.aborted) throw error
    throw new Error(`Request to ${url} timed out after ${timeoutMs}ms`, { cause: error })
  }
}

/** Reads an answer, unless it has no end: an address may lead to anything. */
async function readText(url: string, { body }: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of body ?? []) {
    length += chunk.length
    if (length > MAX_ANSWER_BYTES)
      throw new Error(`Request to ${url} was answered with more than ${MAX_ANSWER_BYTES} bytes`)
    chunks.push(chunk)
  }
  return new TextDecoder().decode(Buffer.concat(chunks))
}
