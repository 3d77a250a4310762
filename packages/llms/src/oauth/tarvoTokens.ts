/*
 * Gets an account's credentials from the account service in exchange for a WorkOS token pair, a
 * browser's code or an earlier refresh token. All three ways go through `post`, which picks the
 * path and the error texts by operation, sends the body and checks the answer's shape;
 * `toTarvoCredentials` then turns the answer into credentials. An answer with a failing status
 * becomes a `TarvoOAuthTokenError`, by which `getValidCredentials` tells an ended sign-in from a
 * passing failure. Nothing is kept between calls, so storing the result is up to the caller.
 */
import { isRecord, withoutUndefined } from '@loomdesk/engine-shared'
import type { OAuthCredentials } from './credentials.ts'
import { OAuthTokenError, parseOAuthError } from './tokenError.ts'
import { describeProblem, postSecretly, requireSetting } from './tokenRequest.ts'
import { getValidCredentials, type Telemetry, type ValidityOptions } from './validCredentials.ts'

/**
 * Shorter than the two minutes that `OAuthTokenManager` waits for its lock. The limit covers the
 * reading of the answer too, as the signal also aborts the body.
 */
export const DEFAULT_HTTP_TIMEOUT_MS = 30_000

/** Below the address of the account service. */
const DEFAULT_AUTH_ENDPOINTS = {
  register: '/api/v1/auth/register',
  token: '/api/v1/auth/token',
  refresh: '/api/v1/auth/refresh',
}

export class TarvoOAuthTokenError extends OAuthTokenError {
  override readonly name = 'TarvoOAuthTokenError'

  /**
   * The first pattern is tried on the error code whatever the status, the second on the message
   * only with status 400, 401 or 403. So a 503 that says "token expired" and has no code counts as
   * a passing failure, and nobody is signed out.
   */
  isLikelyInvalidGrant(): boolean {
    return this.matches(/invalid_grant|invalid_token|unauthorized/i, /invalid|expired|revoked|unauthorized/i)
  }
}

export interface TarvoProviderOptions {
  /** Where the account service stands. */
  apiBaseUrl: string
  /**
   * A function is called again for each request, so it can give values that change. These headers
   * are spread after the content type and can replace it.
   */
  headers?: Record<string, string> | (() => Record<string, string> | Promise<Record<string, string>>)
  requestTimeoutMs?: number
  /** Through whom the account signs in. */
  provider?: string
  telemetry?: Telemetry
}

/** What the account service says of a sign-in. */
interface TokenData {
  accessToken: string
  /**
   * May be missing after a refresh, where the old one then stays in use. At a first sign-in its
   * absence is an error.
   */
  refreshToken?: string
  tokenType?: string
  /** A date, or seconds or milliseconds since the epoch. */
  expiresAt: string | number
  userInfo?: { tarvoUserId?: string; email?: string; [name: string]: unknown } | null
}

/** Gets an account's own tokens for those of WorkOS. */
export async function registerWorkOSTokens(
  { accessToken, refreshToken }: { accessToken: string; refreshToken: string },
  options: TarvoProviderOptions,
  provider: string | undefined = options.provider,
): Promise<OAuthCredentials> {
  const data = await post('register', { accessToken, refreshToken }, options)
  return toTarvoCredentials(data, provider)
}

/** Gets an account's tokens for the code that a browser has brought back. */
export async function exchangeAuthorizationCode(
  code: string,
  callbackUrl: string,
  options: TarvoProviderOptions,
  provider: string | undefined = options.provider,
): Promise<OAuthCredentials> {
  const body = {
    grant_type: 'authorization_code',
    code,
    client_type: 'extension',
    redirect_uri: callbackUrl,
    provider,
  }
  return toTarvoCredentials(await post('token', body, options), provider)
}

async function refreshTarvoToken(current: OAuthCredentials, options: TarvoProviderOptions): Promise<OAuthCredentials> {
  const data = await post('refresh', { refreshToken: current.refresh, grantType: 'refresh_token' }, options)
  // The provider noted at sign-in goes before the configured one. `current` fills in the refresh
  // token, account id and email where the answer leaves them out.
  return toTarvoCredentials(data, current.metadata?.provider ?? options.provider, current)
}

export function getValidTarvoCredentials(
  current: OAuthCredentials | undefined,
  providerOptions: TarvoProviderOptions,
  options: ValidityOptions = {},
): Promise<OAuthCredentials | undefined> {
  // Nothing comes back without credentials or once the service has ended the sign-in. After any
  // other failure the current ones are returned if they last beyond the grace period, otherwise
  // the error is thrown.
  return getValidCredentials(current, {
    ...options,
    providerName: providerOptions.provider ?? 'tarvo',
    telemetry: providerOptions.telemetry,
    refresh: (credentials) => refreshTarvoToken(credentials, providerOptions),
  })
}

const OPERATIONS = {
  register: { failure: 'Token registration failed', unusable: 'Invalid token exchange response' },
  token: { failure: 'Token exchange failed', unusable: 'Invalid token exchange response' },
  refresh: { failure: 'Token refresh failed', unusable: 'Invalid token refresh response' },
}

async function post(
  operation: keyof typeof OPERATIONS,
  body: object,
  { apiBaseUrl, headers, requestTimeoutMs = DEFAULT_HTTP_TIMEOUT_MS }: TarvoProviderOptions,
): Promise<TokenData> {
  const base = requireSetting(apiBaseUrl, 'TARVO_API_BASE_URL').replace(/\/+$/, '')
  const response = await postSecretly({
    url: base + DEFAULT_AUTH_ENDPOINTS[operation],
    body,
    headers: typeof headers === 'function' ? await headers() : headers,
    timeoutMs: requestTimeoutMs,
  })
  const { failure, unusable } = OPERATIONS[operation]
  if (!response.ok) {
    // A 401 with the code "invalid_grant" and the message "Token revoked" gives "Token refresh
    // failed: 401 - Token revoked" and keeps the code for `isLikelyInvalidGrant`.
    throw new TarvoOAuthTokenError(...describeProblem(failure, response.status, parseOAuthError(await response.text())))
  }
  return requireTarvoTokenResponse(await response.json(), unusable)
}

/** The service puts its answers under "data". */
function requireTarvoTokenResponse(body: unknown, message: string): TokenData {
  const data = isRecord(body) ? body.data : undefined
  // A plain `Error`, so `getValidCredentials` doesn't take a malformed answer for the end of the
  // sign-in.
  if (!isTokenData(data)) throw new Error(message)
  return data
}

function isTokenData(data: unknown): data is TokenData {
  if (!isRecord(data) || typeof data.accessToken !== 'string' || !data.accessToken) return false
  // An expiry that cannot be read makes the whole answer unusable, so the 0 in
  // `toTarvoCredentials` is never reached.
  return toEpochMs(data.expiresAt) !== undefined && (!data.userInfo || isRecord(data.userInfo))
}

function toTarvoCredentials(
  { accessToken, refreshToken, tokenType, expiresAt, userInfo }: TokenData,
  provider: string | undefined = 'tarvo',
  fallback?: OAuthCredentials,
): OAuthCredentials {
  // With `||`, an empty refresh token also falls back to the earlier one.
  const refresh = refreshToken || fallback?.refresh
  if (!refresh) throw new Error('Token response did not include a refresh token')
  return withoutUndefined({
    access: accessToken,
    refresh,
    expires: toEpochMs(expiresAt) ?? 0,
    accountId: userInfo?.tarvoUserId ?? fallback?.accountId,
    email: userInfo?.email || fallback?.email,
    metadata: { provider, tokenType, userInfo },
  })
}

function toEpochMs(time: unknown): number | undefined {
  const parsed = typeof time === 'string' ? Date.parse(time) : time
  if (typeof parsed !== 'number' || !Number.isFinite(parsed)) return undefined
  // Smaller numbers are taken as seconds: 1_700_000_000 becomes 1_700_000_000_000, which itself
  // would stay as it is. In milliseconds the limit lies in April 1970, in seconds in the year
  // 2286.
  return parsed < 10_000_000_000 ? parsed * 1000 : parsed
}
