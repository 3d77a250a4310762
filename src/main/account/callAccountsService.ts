import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { AuthLocale } from './serviceAddress.ts'

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

interface Call {
  fetch: Fetch
  baseUrl: string
  /** The language of a mail that the call may cause. */
  locale: AuthLocale | null
  /** The session's, when the call needs one. */
  token?: string
  method: 'GET' | 'POST'
  /** The path with its query. */
  path: string
  body?: object
}

export type AccountsAnswer =
  /** `token` is a new one for the session. */
  | { ok: true; data: unknown; token: string | null }
  /** Without a status there was no answer at all. */
  | { ok: false; status: number | null; code: string | null }

export const TOKEN_HEADER = 'set-auth-token'

/** Covers the whole answer, which can take long on a busy machine. An unreachable service fails much earlier. */
const TIMEOUT_MS = 60_000

/** Sends one request to the account service. A refusal is an answer; only a fault of ours throws. */
export async function callAccountsService(call: Call): Promise<AccountsAnswer> {
  const { fetch, baseUrl, locale, token, method, path, body } = call
  let response: Response
  let text: string
  try {
    response = await fetch(baseUrl + path, {
      method,
      headers: {
        accept: 'application/json',
        ...(body && { 'content-type': 'application/json' }),
        ...(token !== undefined && { authorization: `Bearer ${token}` }),
        ...(locale && { 'accept-language': locale }),
      },
      ...(body && { body: JSON.stringify(body) }),
      // A password must not travel on to wherever the answer points.
      redirect: 'manual',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    text = await response.text()
  } catch {
    return { ok: false, status: null, code: null }
  }
  const data = parseJson(text)
  // The sign-in page of a hotel's network answers 200 to everything.
  if (response.ok && data !== undefined) return { ok: true, data, token: response.headers.get(TOKEN_HEADER) }
  const code = isRecord(data) && typeof data.code === 'string' ? data.code : null
  return { ok: false, status: response.status, code }
}

/** The error for an answer that is malformed or incomplete. */
export function unreadableAnswer(message: string): Error {
  return localizedError(message, 'accountFailure.unreadable')
}
