/*
 * Signs a person in with a short code that they enter in a browser elsewhere. The first step
 * fetches the code and works out its end; the caller shows it, then polls with the same object, at
 * least `intervalMs` apart, until credentials come back or an error is thrown. Nothing is
 * remembered here between polls, so that object carries the whole state. A successful poll also
 * trades the service's answer for tokens before it returns.
 */
import { isRecord } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { OPENAI_CODEX_OAUTH_CONFIG as CONFIG } from './codexConfig.ts'
import { boundRequest, exchangeAuthorizationCode, toCodexCredentials } from './codexTokens.ts'
import type { OAuthCredentials } from './credentials.ts'

/** A code that the person enters on another device. Whoever knows it can take the sign-in, so it goes nowhere else. */
export interface CodexDeviceAuth {
  deviceAuthId: string
  userCode: string
  verificationUrl: string
  /** How long to wait between two polls, at least. */
  intervalMs: number
  /** In milliseconds since the epoch. */
  expiresAt: number
}

const DeviceCode = z
  .object({
    device_auth_id: z.string().min(1),
    user_code: z.string().min(1).optional(),
    usercode: z.string().min(1).optional(),
    // The service writes the number as a text.
    interval: z.coerce.number().positive().default(5),
  })
  .transform(({ user_code, usercode, ...others }, context) => {
    // Either spelling will do, and `user_code` wins when both are there. With neither, the issue
    // makes the parse fail, so the caller gets no data.
    const userCode = user_code ?? usercode
    if (userCode === undefined) {
      context.addIssue('The code is missing')
      return z.NEVER
    }
    return { ...others, userCode }
  })

export async function startOpenAICodexDeviceAuth(signal?: AbortSignal): Promise<CodexDeviceAuth> {
  const response = await postJson(CONFIG.deviceCodeEndpoint, { client_id: CONFIG.clientId }, boundRequest(signal))
  // At the start these two statuses end the sign-in. The poll below reads the same two as "not
  // yet".
  if (response.status === 404 || response.status === 403) throw new Error('CHATGPT_DEVICE_AUTH_DISABLED')
  if (!response.ok) throw new Error(`CHATGPT_DEVICE_AUTH_REQUEST: ${response.status}`)
  const { data } = DeviceCode.safeParse(await readBody(response, signal))
  if (!data) throw new Error('CHATGPT_DEVICE_AUTH_INVALID_RESPONSE')
  // An interval of "5" becomes the number 5 and then 5000 ms, as does one that is left out. The
  // end is counted on this machine's clock, from when the answer has been read.
  return {
    deviceAuthId: data.device_auth_id,
    userCode: data.userCode,
    verificationUrl: CONFIG.deviceVerificationUrl,
    intervalMs: data.interval * 1000,
    expiresAt: Date.now() + CONFIG.deviceAuthLifetimeMs,
  }
}

/** Asks once whether the person has entered the code. Nothing: not yet. */
export async function pollOpenAICodexDeviceAuth(
  { deviceAuthId, userCode, expiresAt }: CodexDeviceAuth,
  signal?: AbortSignal,
): Promise<OAuthCredentials | undefined> {
  const left = expiresAt - Date.now()
  if (left <= 0) throw new Error('CHATGPT_DEVICE_AUTH_EXPIRED')
  // The rest of the code's life bounds the whole poll, the token exchange included: with 10
  // seconds left, all of it is aborted after 10 seconds.
  const lifetime = AbortSignal.timeout(left)
  const bound = signal ? AbortSignal.any([signal, lifetime]) : lifetime

  const question = { device_auth_id: deviceAuthId, user_code: userCode }
  const response = await postJson(CONFIG.deviceTokenEndpoint, question, boundRequest(bound))
  if (response.status === 404 || response.status === 403) return undefined
  if (!response.ok) throw new Error(`CHATGPT_DEVICE_AUTH_REQUEST: ${response.status}`)
  const body = await readBody(response, bound)
  // In this flow the service hands out the verifier together with the code, so no PKCE pair is
  // made here. A body that could not be read counts as an empty one and fails the next check.
  const { authorization_code: code, code_verifier: verifier } = isRecord(body) ? body : {}
  if (typeof code !== 'string' || typeof verifier !== 'string' || !code || !verifier) {
    throw new Error('CHATGPT_DEVICE_AUTH_INVALID_RESPONSE')
  }
  const result = await exchangeAuthorizationCode(code, verifier, CONFIG.deviceRedirectUri, bound)
  if (result.type === 'failed') throw new Error('CHATGPT_DEVICE_AUTH_TOKEN_EXCHANGE', { cause: result.cause })
  return toCodexCredentials(result)
}

function postJson(url: string, body: object, signal: AbortSignal): Promise<Response> {
  return fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  })
}

async function readBody(response: Response, signal: AbortSignal | undefined): Promise<unknown> {
  try {
    return await response.json()
  } catch {
    // Reading also fails when the signal fires. Then the reason of the abort must come out, not a
    // complaint about an invalid answer.
    signal?.throwIfAborted()
    return undefined
  }
}
