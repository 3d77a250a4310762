import { CONNECTION_OPTIONS } from '@loomdesk/engine-llms'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { explainLocalFailure, fetchJson, ollamaRootUrl, type ProviderStore } from '../providers/index.ts'

/** Where a server is managed, and what it wants to see for that. */
export interface OllamaEndpoint {
  /** The address without a path. */
  baseUrl: string
  headers?: Record<string, string>
}

export type ResolveEndpoint = (providerId: string) => OllamaEndpoint

interface RequestOptions {
  method?: string
  body?: unknown
  timeoutMs?: number
  signal?: AbortSignal
}

/** Finds a server among the person's providers. It is managed with the key that chats bring, too. */
export function resolveOllamaEndpoint(providers: ProviderStore, providerId: string): OllamaEndpoint {
  const record = providers.getProviderRecord(providerId)
  if (!record) throw new Error(`There is no provider with id "${providerId}".`)
  const { name, type, baseUrl, headers } = record
  if (type !== 'ollama') {
    throw new Error(
      `Provider "${name}" is not an Ollama server (it is "${type}"), so its models cannot be managed here.`,
    )
  }
  const apiKey = providers.getProviderApiKey(providerId)
  return {
    baseUrl: ollamaRootUrl(baseUrl),
    headers: apiKey ? { ...headers, authorization: `Bearer ${apiKey}` } : headers,
  }
}

/** Asks for something that is answered in one piece. */
export function ask({ baseUrl, headers }: OllamaEndpoint, path: string, options?: RequestOptions): Promise<unknown> {
  return fetchJson(baseUrl + path, { ...options, headers })
}

/** Asks for what tells people whether the server is there. Its failure says what to do. */
export async function look(endpoint: OllamaEndpoint, path: string): Promise<unknown> {
  const { baseUrl, headers } = endpoint
  try {
    return await ask(endpoint, path)
  } catch (error) {
    throw explainLocalFailure('Ollama', baseUrl, headers?.authorization, error)
  }
}

interface LongRequest {
  method: string
  /** Sent as JSON. */
  body?: object
  /** Sent as it is, piece by piece. */
  content?: AsyncIterable<Uint8Array>
  signal: AbortSignal
}

/** Sends what may take hours, and in which the server may say nothing for many minutes. */
export function send(
  { baseUrl, headers }: OllamaEndpoint,
  path: string,
  { method, body, content, signal }: LongRequest,
): Promise<Response> {
  // The types of browsers, with which this is checked as well, know no content that comes in pieces.
  const request: object = {
    ...CONNECTION_OPTIONS,
    method,
    headers: { ...headers, 'content-type': content ? 'application/octet-stream' : 'application/json' },
    body: content ?? (body && JSON.stringify(body)),
    duplex: 'half',
    signal,
  }
  return fetch(baseUrl + path, request)
}

/** What the server says of a request that it has refused, with the status. */
export async function describeRefusal(response: Response): Promise<string> {
  const answer = parseJson(await response.text())
  const reason = isRecord(answer) && typeof answer.error === 'string' ? `: ${answer.error}` : '.'
  return `The server answered HTTP ${response.status}${reason}`
}

/** The lines of a streamed answer, without the empty ones. Whoever stops reading closes the connection. */
export async function* ndjsonLines(body: ReadableStream<Uint8Array> | null): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for await (const piece of body ?? []) {
    const lines = (rest + decoder.decode(piece, { stream: true })).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) if (line.trim() !== '') yield line.trim()
  }
  const last = (rest + decoder.decode()).trim()
  if (last !== '') yield last
}
