/*
 * Trades authorization codes and refresh tokens for new tokens at one endpoint, and turns the
 * answers into the credentials that get stored. Both ways share the form request, the reading of
 * refusals and the check of the body. An internal result keeps success and failure apart until the
 * exported functions or their callers decide what to throw. On a refresh, the earlier credentials
 * fill in what the new answer leaves out.
 */
import { isRecord, withoutUndefined } from '@loomdesk/engine-shared'
import { deriveOpenAICodexAccountId } from '../config/openAiCodexHeaders.ts'
import { OPENAI_CODEX_OAUTH_CONFIG as CONFIG } from './codexConfig.ts'
import { decodeJwtPayload, type OAuthCredentials, readExpiryFromToken } from './credentials.ts'
import { OAuthTokenError, parseOAuthError } from './tokenError.ts'
import { describeProblem, limitRequest } from './tokenRequest.ts'

class OpenAICodexOAuthTokenError extends OAuthTokenError {
  override readonly name = 'OpenAICodexOAuthTokenError'

  isLikelyInvalidGrant(): boolean {
    return this.matches(
      /invalid_grant|refresh_token_(reused|expired|invalidated)/i,
      /invalid_grant|revoked|expired|invalid refresh/i,
    )
  }
}

type TokenResult =
  | { type: 'success'; access: string; refresh: string; expires: number; email?: string; idToken?: string }
  | { type: 'failed'; cause?: unknown }

type Tokens = Extract<TokenResult, { type: 'success' }>

/**
 * A refusal by the service comes back as `failed` with its cause. A broken connection, an abort or
 * a body that is not JSON rejects instead, so callers must expect both.
 */
export async function exchangeAuthorizationCode(
  code: string,
  verifier: string,
  redirectUri: string = CONFIG.redirectUri,
  signal?: AbortSignal,
): Promise<TokenResult> {
  const form = { grant_type: 'authorization_code', code, code_verifier: verifier, redirect_uri: redirectUri }
  const response = await postForm(form, signal)
  return response.ok ? readTokens(await response.json()) : { type: 'failed', cause: await readRefusal(response) }
}

async function refreshAccessToken(refreshToken: string): Promise<TokenResult> {
  try {
    const response = await postForm({ grant_type: 'refresh_token', refresh_token: refreshToken })
    if (!response.ok) throw await readRefusal(response, 'Token refresh failed')
    // A service that doesn't replace the refresh token may leave it out.
    return readTokens(await response.json(), refreshToken)
  } catch (error) {
    // The refusal thrown above passes through with its own class, so that callers can still ask
    // `isLikelyInvalidGrant`. Whatever else goes wrong becomes a `failed` result.
    if (error instanceof OpenAICodexOAuthTokenError) throw error
    return { type: 'failed', cause: error }
  }
}

export async function refreshOpenAICodexToken(
  refreshToken: string,
  fallback?: OAuthCredentials,
): Promise<OAuthCredentials> {
  const result = await refreshAccessToken(refreshToken)
  if (result.type === 'failed') {
    throw new Error('Failed to refresh OpenAI Codex token', { cause: result.cause })
  }
  return toCodexCredentials(result, fallback)
}

export function toCodexCredentials(
  { access, refresh, expires, idToken, email }: Tokens,
  fallback?: OAuthCredentials,
): OAuthCredentials {
  // The tokens' own account comes first and the stored one second. Credentials without an account
  // are never returned.
  const accountId = getAccountId(access, idToken) ?? fallback?.accountId
  if (!accountId) throw new Error('Failed to extract accountId from token')
  // The answer's own email goes before the one in the ID token. If the result is empty or not a
  // text, the stored one stays.
  const named = email ?? decodeJwtPayload(idToken)?.email
  return withoutUndefined({
    access,
    refresh,
    expires,
    accountId,
    email: typeof named === 'string' && named ? named : fallback?.email,
    metadata: { ...fallback?.metadata, provider: 'openai-codex' },
  })
}

/** The account of the ID token, if there is one that can be read. */
function getAccountId(accessToken: string, idToken?: string): string | undefined {
  return deriveOpenAICodexAccountId(decodeJwtPayload(idToken) ? idToken : accessToken)
}

function postForm(form: Record<string, string>, signal?: AbortSignal): Promise<Response> {
  return fetch(CONFIG.tokenEndpoint, {
    method: 'POST',
    body: new URLSearchParams({ ...form, client_id: CONFIG.clientId }),
    signal: boundRequest(signal),
  })
}

/**
 * The requests for device codes and for the model list use this as well, so one time limit is set
 * for them all.
 */
export function boundRequest(signal: AbortSignal | undefined): AbortSignal {
  return limitRequest(signal, CONFIG.httpTimeoutMs)
}

async function readRefusal(response: Response, what = 'Token exchange failed'): Promise<OpenAICodexOAuthTokenError> {
  return new OpenAICodexOAuthTokenError(
    ...describeProblem(what, response.status, parseOAuthError(await response.text())),
  )
}

function readTokens(body: unknown, spentToken?: string): TokenResult {
  if (!isRecord(body)) return { type: 'failed' }
  // The spent token steps in only when the field is missing; a null does not bring it in and fails
  // the next check. In a code exchange there is no spent token, so the service must send a refresh
  // token.
  const { access_token: access, refresh_token: refresh = spentToken, expires_in: seconds, id_token: idToken } = body
  if (typeof access !== 'string' || typeof refresh !== 'string' || !access || !refresh) return { type: 'failed' }
  // A lifetime of 3600 gives a moment 3,600,000 ms from now. Without a number, the access token's
  // own `exp` decides, and with neither the answer counts as failed.
  const expires = typeof seconds === 'number' ? Date.now() + seconds * 1000 : readExpiryFromToken(access)
  if (expires === undefined) return { type: 'failed' }
  return {
    type: 'success',
    access,
    refresh,
    expires,
    ...(typeof body.email === 'string' && { email: body.email }),
    ...(typeof idToken === 'string' && { idToken }),
  }
}
