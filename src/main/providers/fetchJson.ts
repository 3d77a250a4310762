const DEFAULT_TIMEOUT_MS = 15_000

interface RequestOptions {
  method?: string
  headers?: Record<string, string>
  /** Sent as JSON. */
  body?: unknown
  timeoutMs?: number
  signal?: AbortSignal
}

/** The server has answered, and the answer was no. */
export class HttpStatusError extends Error {
  override readonly name = 'HttpStatusError'
  readonly status: number

  constructor(url: string, { status, statusText, headers }: Response) {
    const location = headers.get('location')
    const target = location === null ? null : URL.parse(location, url)
    const hint = target ? `. It points to ${target.origin}${target.pathname}` : ''
    super(`Request to ${url} failed with HTTP ${status} ${statusText}`.trimEnd() + hint)
    this.status = status
  }
}

/** Asks a server for JSON. An empty answer is null. */
export async function fetchJson(url: string, options: RequestOptions = {}): Promise<unknown> {
  const { method, headers, body, timeoutMs = DEFAULT_TIMEOUT_MS, signal } = options
  if (!/^https?:\/\//i.test(url)) throw new Error('The address must begin with "http://" or "https://".')
  const timeout = AbortSignal.timeout(timeoutMs)
  try {
    const response = await fetch(url, {
      method,
      headers: body === undefined ? headers : { ...headers, 'content-type': 'application/json' },
      body: body === undefined ? undefined : JSON.stringify(body),
      // A key is for the address that it was entered with, and must not travel on to wherever that one points.
      redirect: 'manual',
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    })
    if (!response.ok) {
      await response.body?.cancel()
      throw new HttpStatusError(url, response)
    }
    const text = await response.text()
    return text === '' ? null : JSON.parse(text)
  } catch (error) {
    if (!timeout.aborted || signal?.aborted) throw error
    throw new Error(`Request to ${url} timed out after ${timeoutMs}ms`, { cause: error })
  }
}
