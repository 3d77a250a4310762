import { isFilled, isRecord, parseJson } from '@loomdesk/engine-shared'
import type { GatewayRequest, ProviderCallContext, StickySessionSetting } from '../request/index.ts'

type FetchInput = Parameters<typeof fetch>[0]
type FetchCall = [input: FetchInput, init?: RequestInit]

/** What every HTTP request of a session carries, so that the provider sends them all to the same place. */
interface StickySession extends Pick<StickySessionSetting, 'transport' | 'field'> {
  value: string
}

/** Writes the session of a request into every HTTP request, for providers that ask for it. */
export function wrapFetchForStickySession(
  baseFetch: typeof fetch | undefined,
  request: GatewayRequest,
  context: ProviderCallContext,
): typeof fetch | undefined {
  const session = resolveStickySession(request, context)
  if (!session) return baseFetch
  const delegate = baseFetch ?? fetch
  const inject = session.transport === 'json-body' ? injectJsonBodyStickySession : injectHeaderStickySession
  const wrapped: typeof fetch = async (input, init) => delegate(...(await inject(input, init, session)))
  if ('preconnect' in delegate && typeof delegate.preconnect === 'function') {
    Object.assign(wrapped, { preconnect: delegate.preconnect.bind(delegate) })
  }
  return wrapped
}

function resolveStickySession(
  { metadata }: GatewayRequest,
  { provider }: ProviderCallContext,
): StickySession | undefined {
  const setting = provider.metadata?.stickySession
  if (!setting) return undefined
  const value = metadata?.[setting.metadataKey]
  if (typeof value !== 'string' || !value.trim()) return undefined
  return { transport: setting.transport, field: setting.field, value: value.trim() }
}

/** A field that already holds text stays as it is, and so does a body that is no JSON object. */
async function injectJsonBodyStickySession(
  input: FetchInput,
  init: RequestInit | undefined,
  { field, value }: StickySession,
): Promise<FetchCall> {
  const found = await bodyTextFromFetchInput(input, init)
  const body = found && parseObject(found.text)
  if (!body) return [input, init]
  if (!isFilled(body[field])) body[field] = value
  const text = JSON.stringify(body)
  const { request } = found
  return request
    ? [new Request(request, { method: request.method, body: text }), init]
    : [input, { ...init, body: text }]
}

/** A header that already holds text stays as it is. */
function injectHeaderStickySession(
  input: FetchInput,
  init: RequestInit | undefined,
  { field, value }: StickySession,
): FetchCall {
  const headers = new Headers(input instanceof Request ? input.headers : undefined)
  new Headers(init?.headers).forEach((content, name) => headers.set(name, content))
  if (!isFilled(headers.get(field))) headers.set(field, value)
  return [input, { ...init, headers }]
}

/** The body of a call as text, with the request object that holds it, if one does. Nothing for streams and forms. */
async function bodyTextFromFetchInput(
  input: FetchInput,
  init: RequestInit | undefined,
): Promise<{ text: string; request?: Request } | undefined> {
  const body = init?.body
  if (typeof body === 'string') return { text: body }
  if (body instanceof URLSearchParams) return { text: body.toString() }
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return { text: new TextDecoder().decode(body) }
  if (body !== undefined || !(input instanceof Request)) return undefined
  try {
    return { text: await input.clone().text(), request: input }
  } catch {
    return undefined
  }
}

function parseObject(text: string): Record<string, unknown> | undefined {
  if (!text.trimStart().startsWith('{')) return undefined
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}
