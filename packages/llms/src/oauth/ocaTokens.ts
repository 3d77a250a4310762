/*
 * Trades codes and refresh tokens for OCA credentials. Both ways go through postForm, which finds
 * the token endpoint of the mode's identity service, adds the client ID and turns a refusal into
 * an OcaOAuthTokenError; toOcaCredentials then shapes the answer. An exchange depends on the entry
 * that the sign-in left in OCA_FLOW_STATE, while a refresh fills gaps from the credentials it
 * replaces. Discovered endpoints are shared by all calls through one cache.
 */
import { isRecord, withoutUndefined } from '@loomdesk/engine-shared'
import { BoundedTtlCache } from './boundedTtlCache.ts'
import { decodeJwtPayload, type OAuthCredentials, readExpiryFromToken } from './credentials.ts'
import {
  type OcaConfig,
  type OcaMode,
  ocaVariable,
  type PartialOcaConfig,
  resolveConfig,
  resolveMode,
} from './ocaConfig.ts'
import { OAuthTokenError, parseOAuthErrorPayload, readText } from './tokenError.ts'
import { limitRequest, describeProblem, postSecretly, requireSafeAddress, requireSetting } from './tokenRequest.ts'
import { getValidCredentials, type Telemetry, type ValidityOptions } from './validCredentials.ts'

const DEFAULT_HTTP_TIMEOUT_MS = 30_000
/** How long the usual endpoint is assumed after a failed discovery. */
const DISCOVERY_ERROR_FALLBACK_TTL_MS = 60_000
const ONE_HOUR_MS = 60 * 60_000

/**
 * Keyed by normalized base address. An entry lasts an hour unless it is stored with a shorter
 * time, as the fallback is.
 */
const discoveryEndpointCache = new BoundedTtlCache<string>({ ttlMs: ONE_HOUR_MS, maxEntries: 8 })

/** What a sign-in that is under way has to remember until the browser comes back. */
export interface OcaFlow {
  verifier: string
  nonce: string
  redirectUri: string
}

/** By state. Each serves one exchange. */
export const OCA_FLOW_STATE = new Map<string, OcaFlow>()

class OcaOAuthTokenError extends OAuthTokenError {
  override readonly name = 'OcaOAuthTokenError'

  isLikelyInvalidGrant(): boolean {
    return this.matches(/invalid_grant|invalid_token|unauthorized/i, /(?:)/)
  }
}

interface OcaRequestOptions {
  config?: PartialOcaConfig
  requestTimeoutMs?: number
  mode?: string
}

/**
 * forceRefresh is left out here because it comes with the separate options of
 * getValidOcaCredentials.
 */
interface OcaProviderOptions extends OcaRequestOptions, Omit<ValidityOptions, 'forceRefresh'> {
  telemetry?: Telemetry
}

/**
 * Finishes a sign-in. It needs the flow stored under this state and a code that was issued for the
 * same redirect address; without an ID token that carries the flow's nonce, no credentials come
 * out.
 */
export async function exchangeAuthorizationCode({
  state,
  code,
  mode,
  config,
  requestTimeoutMs,
}: {
  state: string
  code: string
  mode: OcaMode
  config: OcaConfig
  requestTimeoutMs?: number
}): Promise<OAuthCredentials> {
  const flow = OCA_FLOW_STATE.get(state)
  if (!flow) throw new Error('No PKCE verifier found for this state')
  // Removed before the first await, so a second call with the same state fails even while the
  // first is under way. A failed exchange does not bring it back: the person has to sign in again.
  OCA_FLOW_STATE.delete(state)
  const { redirectUri, verifier, nonce } = flow
  const form = { grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier }
  const answer = await postForm('Token exchange failed', form, mode, config, requestTimeoutMs)
  // Nobody but the service itself could have sent the token, so its signature needs no check.
  const identity = decodeJwtPayload(readText(answer.id_token))
  if (!identity) throw new Error('No ID token received from OCA')
  // Ties the token to this attempt: the nonce went out in the sign-in address and has to come back
  // unchanged in the ID token.
  if (identity.nonce !== nonce) throw new Error('OIDC nonce verification failed')
  return toOcaCredentials(answer, mode)
}

async function refreshOcaToken(
  credentials: OAuthCredentials,
  { config, requestTimeoutMs, mode }: OcaRequestOptions = {},
): Promise<OAuthCredentials> {
  // A token is worth nothing where the account is not.
  const own = credentials.metadata?.mode
  // The mode recorded at sign-in wins over the caller's. Credentials marked 'external' are
  // refreshed there even when 'internal' is asked for; the caller's mode counts only where no
  // valid one is recorded.
  const signedInAt = own === 'internal' || own === 'external' ? own : resolveMode(mode)
  const form = { grant_type: 'refresh_token', refresh_token: credentials.refresh }
  const answer = await postForm('Token refresh failed', form, signedInAt, resolveConfig(config), requestTimeoutMs)
  return toOcaCredentials(answer, signedInAt, credentials)
}

export function getValidOcaCredentials(
  current: OAuthCredentials | undefined,
  options: ValidityOptions = {},
  { refreshBufferMs, retryableTokenGraceMs, telemetry, ...requests }: OcaProviderOptions = {},
): Promise<OAuthCredentials | undefined> {
  // The order decides: options set for this call override the two provider-wide times, and those
  // left undefined do not erase them. Name, telemetry and refresh come last, so options cannot
  // replace them.
  return getValidCredentials(current, {
    refreshBufferMs,
    retryableTokenGraceMs,
    ...withoutUndefined(options),
    providerName: 'oca',
    telemetry,
    refresh: (credentials) => refreshOcaToken(credentials, requests),
  })
}

/**
 * Sends one form to the token endpoint of the mode. The time limit is handed to discovery and to
 * the request separately, so both together may take up to twice as long.
 */
async function postForm(
  failure: string,
  form: Record<string, string>,
  mode: OcaMode,
  config: OcaConfig,
  timeoutMs = DEFAULT_HTTP_TIMEOUT_MS,
): Promise<Record<string, unknown>> {
  const { clientId, idcsUrl } = config[mode]
  const url = await discoverTokenEndpoint(requireSetting(idcsUrl, ocaVariable(mode, 'IDCS_URL')), timeoutMs)
  // The client ID is added to every form here, so callers pass only what differs between the
  // grants.
  const body = new URLSearchParams({ ...form, client_id: requireSetting(clientId, ocaVariable(mode, 'CLIENT_ID')) })
  const response = await postSecretly({ url, body, timeoutMs })
  const answer: unknown = await response.json()
  if (!response.ok) {
    throw new OcaOAuthTokenError(...describeProblem(failure, response.status, parseOAuthErrorPayload(answer)))
  }
  // An answer that is not an object becomes an empty one, and the check for an access token then
  // rejects it.
  return isRecord(answer) ? answer : {}
}

/**
 * Asks the identity service where its token endpoint is and remembers the answer. A request that
 * fails outright is not remembered; its error goes to the caller.
 */
export async function discoverTokenEndpoint(idcsUrl: string, requestTimeoutMs: number): Promise<string> {
  const base = normalizeBaseUrl(idcsUrl)
  const known = discoveryEndpointCache.get(base)
  if (known) return known
  const usual = `${base}/oauth2/v1/token`
  const signal = limitRequest(undefined, requestTimeoutMs)
  const response = await fetch(requireSafeAddress(`${base}/.well-known/openid-configuration`), { signal })
  if (!response.ok) {
    // Nobody reads this body, and cancelling it frees the connection.
    await response.body?.cancel()
    // Remembered for a minute instead of an hour: an outage does not cost a lookup per request,
    // and a recovered service is noticed soon.
    discoveryEndpointCache.set(base, usual, Date.now(), DISCOVERY_ERROR_FALLBACK_TTL_MS)
    return usual
  }
  const document: unknown = await response.json()
  // A document without a usable token_endpoint also leads to the usual path, but that is kept for
  // the full hour.
  const endpoint = (isRecord(document) && readText(document.token_endpoint)) || usual
  discoveryEndpointCache.set(base, endpoint)
  return endpoint
}

export function normalizeBaseUrl(address: string): string {
  return address.trim().replace(/\/+$/, '')
}

function toOcaCredentials(
  response: Record<string, unknown>,
  mode: OcaMode,
  fallback?: OAuthCredentials,
): OAuthCredentials {
  const access = readText(response.access_token)
  if (!access) throw new Error('Token response did not include an access token')
  // A service may leave out the refresh token when the old one stays valid. At a first sign-in
  // there is no old one, and the answer is refused.
  const refresh = readText(response.refresh_token) ?? fallback?.refresh
  if (!refresh) throw new Error('Token response did not include a refresh token')
  const idToken = readText(response.id_token)
  const claims = [idToken, access].map(decodeJwtPayload)
  // The ID token is asked first and the access token second, for each claim by itself: the subject
  // may come from one and the email from the other.
  const [subject, email] = ['sub', 'email'].map((name) => claims.map((claim) => readText(claim?.[name])).find(Boolean))
  return withoutUndefined({
    access,
    refresh,
    expires: resolveExpiryEpochMs(response, access, idToken),
    accountId: subject ?? fallback?.accountId,
    email: email ?? fallback?.email,
    metadata: { ...fallback?.metadata, provider: 'oca', mode, subject, idToken },
  })
}

function resolveExpiryEpochMs(
  { expires_in: seconds }: Record<string, unknown>,
  accessToken: string,
  idToken?: string,
): number {
  // An expires_in of 60 gives now plus 60,000 ms. Zero, a negative number or a string does not
  // count.
  if (typeof seconds === 'number' && seconds > 0) return Date.now() + seconds * 1000
  // Next come the expiry of the access token, then that of the ID token, and at last an assumed
  // hour, so there is always a number.
  return readExpiryFromToken(accessToken) ?? readExpiryFromToken(idToken) ?? Date.now() + ONE_HOUR_MS
}
