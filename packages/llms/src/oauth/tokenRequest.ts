import type { OAuthProblem } from './tokenError.ts'

export function limitRequest(signal: AbortSignal | undefined, timeoutMs: number): AbortSignal {
  const timeout = AbortSignal.timeout(timeoutMs)
  return signal ? AbortSignal.any([signal, timeout]) : timeout
}

interface TokenRequest {
  url: string
  /** A form, or what goes as JSON. */
  body: URLSearchParams | object
  headers?: Record<string, string>
  timeoutMs: number
  signal?: AbortSignal
}

/** Sends a secret, so nobody on the way may read it, and the service may not pass it on to another address. */
export function postSecretly({ url, body, headers, timeoutMs, signal }: TokenRequest): Promise<Response> {
  const isForm = body instanceof URLSearchParams
  return fetch(requireSafeAddress(url), {
    method: 'POST',
    headers: { ...(!isForm && { 'content-type': 'application/json' }), ...headers },
    body: isForm ? body : JSON.stringify(body),
    redirect: 'error',
    signal: limitRequest(signal, timeoutMs),
  })
}

export function requireSafeAddress(address: string): string {
  const url = URL.parse(address)
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(url?.hostname ?? '')
  if (url?.protocol === 'https:' || (isLocal && url?.protocol === 'http:')) return address
  throw new Error(`Tokens go to https addresses only, not to "${address}".`)
}

/** For the constructor of an `OAuthTokenError`: which status the answer has, and the reason where the service gives one. */
export function describeProblem(
  what: string,
  status: number,
  { code, message }: OAuthProblem,
): [message: string, details: { status: number; errorCode?: string }] {
  const reason = message ? ` - ${message.slice(0, 500)}` : ''
  return [`${what}: ${status}${reason}`, { status, errorCode: code }]
}

/** A sign-in cannot begin before somebody has said where the service is. */
export function requireSetting(value: string, name: string): string {
  if (!value) throw new Error(`Nobody can sign in there yet: ${name} is not set.`)
  return value
}
