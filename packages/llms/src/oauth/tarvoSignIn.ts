/*
 * Signs a person in with a device code: WorkOS issues a code, the person enters it on a page, and
 * this side polls until tokens arrive. Those are then registered with the account service, whose
 * answer becomes the credentials. Both WorkOS calls go through askWorkOS, which returns error
 * answers instead of throwing, so that the polling can tell a person who is not done yet from a
 * refusal.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord } from '@loomdesk/engine-shared'
import { getTarvoEnvironmentConfig } from '../config/tarvoEnvironment.ts'
import type { OAuthClientCallbacks } from './clientCallbacks.ts'
import type { OAuthCredentials } from './credentials.ts'
import { OAuthSignInError } from './signInError.ts'
import {
  DEFAULT_HTTP_TIMEOUT_MS,
  registerWorkOSTokens,
  TarvoOAuthTokenError,
  type TarvoProviderOptions,
} from './tarvoTokens.ts'
import { readText } from './tokenError.ts'
import { describeProblem, postSecretly, requireSetting } from './tokenRequest.ts'

const DEFAULT_DEVICE_AUTH_EXPIRES_IN_SECONDS = 300
const DEFAULT_DEVICE_AUTH_INTERVAL_SECONDS = 5

/** Below the address of WorkOS. */
const DEFAULT_WORKOS_ENDPOINTS = {
  deviceAuthorization: '/user_management/authorize/device',
  deviceToken: '/user_management/authenticate',
}

/** What a person enters on another page to sign in. */
interface WorkOSDeviceAuthorization {
  deviceCode: string
  userCode: string
  verificationUri: string
  /** The same page with the code in it. */
  verificationUriComplete?: string
  expiresInSeconds: number
  pollIntervalSeconds: number
}

/** Lets the person sign in to their account service, with a code that they enter on a page of WorkOS. */
export async function loginTarvoOAuth({
  callbacks,
  signal,
  ...options
}: TarvoProviderOptions & { callbacks: OAuthClientCallbacks; signal?: AbortSignal }): Promise<OAuthCredentials> {
  // Needed only at the very end, but checked first, so that nobody enters a code for a sign-in
  // that could not be finished.
  requireSetting(options.apiBaseUrl, 'TARVO_API_BASE_URL')
  const clientId = requireSetting(getTarvoEnvironmentConfig().workosClientId, 'TARVO_WORKOS_CLIENT_ID')
  const device = await requestWorkOSDeviceAuthorization(clientId, options)
  // Prefers the page with the code already in it and falls back to the plain one; the instructions
  // name the code in either case.
  const { verificationUri, verificationUriComplete = verificationUri, userCode } = device
  callbacks.onAuth?.({ url: verificationUriComplete, instructions: `Sign in with the code ${userCode}.` })
  // Polling starts only after the callback has been given the address and the code.
  return registerWorkOSTokens(await waitForTokens(clientId, device, signal), options)
}

async function requestWorkOSDeviceAuthorization(
  clientId: string,
  { requestTimeoutMs }: { requestTimeoutMs?: number } = {},
): Promise<WorkOSDeviceAuthorization> {
  const { response, body } = await askWorkOS('deviceAuthorization', { client_id: clientId }, { requestTimeoutMs })
  if (!response.ok) {
    throw new TarvoOAuthTokenError(
      ...describeProblem('Device authorization failed', response.status, readProblem(body)),
    )
  }
  const [deviceCode, userCode, verificationUri, verificationUriComplete] = [
    body.device_code,
    body.user_code,
    body.verification_uri,
    body.verification_uri_complete,
  ].map(readText)
  // Without any one of these three the person could not enter the code or the polling could not
  // ask for it. The other fields have substitutes.
  if (!deviceCode || !userCode || !verificationUri) throw new Error('Invalid WorkOS device authorization response')
  return {
    deviceCode,
    userCode,
    verificationUri,
    ...(verificationUriComplete && { verificationUriComplete }),
    expiresInSeconds: toSeconds(body.expires_in) ?? DEFAULT_DEVICE_AUTH_EXPIRES_IN_SECONDS,
    pollIntervalSeconds: toSeconds(body.interval) ?? DEFAULT_DEVICE_AUTH_INTERVAL_SECONDS,
  }
}

/**
 * Polls until there are tokens, a refusal or no time left. The error codes in the switch are those
 * of the OAuth device flow.
 */
async function waitForTokens(
  clientId: string,
  { deviceCode, expiresInSeconds, pollIntervalSeconds }: WorkOSDeviceAuthorization,
  signal: AbortSignal | undefined,
): Promise<{ accessToken: string; refreshToken: string }> {
  const form = {
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    device_code: deviceCode,
    client_id: clientId,
  }
  // Counted from now by the local clock, with the lifetime that the service gave for the code.
  const deadline = Date.now() + expiresInSeconds * 1000
  for (let interval = pollIntervalSeconds; ;) {
    // Waits before the first poll too, as nobody can have entered the code yet. An abort ends the
    // wait at once with an error.
    await sleep(interval * 1000, undefined, { signal })
    // Checked after the wait, so no poll goes out past the deadline. With 300 seconds and an
    // interval of 5, that leaves about 59 polls.
    if (Date.now() >= deadline) throw new OAuthSignInError('timed-out', 'Nobody has signed in.')
    // A single failed request does not end the sign-in; it counts as no answer.
    const answer = await askWorkOS('deviceToken', form, { signal }).catch(() => undefined)
    // The catch above also swallows the error of an aborted request. Without this check, an abort
    // would pass for a lost connection and be noticed only at the next wait.
    signal?.throwIfAborted()
    if (!answer) {
      // The connection may come back while the person is still at it.
      interval += 5
      continue
    }
    const { response, body } = answer
    const [accessToken, refreshToken] = [body.access_token, body.refresh_token].map(readText)
    // A success that lacks either token does not count. It has no known error code, so it ends in
    // the default case.
    if (response.ok && accessToken && refreshToken) return { accessToken, refreshToken }
    switch (body.error) {
      case 'authorization_pending':
        // Goes on with the loop, not the switch, and keeps the interval as it is.
        continue
      case 'slow_down':
        // The longer interval stays for all later polls: after two such answers, 5 seconds have
        // become 15.
        interval += 5
        continue
      case 'access_denied':
        throw new OAuthSignInError('declined', 'The sign-in was declined.')
      case 'expired_token':
        throw new OAuthSignInError('timed-out', 'Nobody has signed in.')
      default:
        throw new TarvoOAuthTokenError(
          ...describeProblem('Device authorization failed', response.status, readProblem(body)),
        )
    }
  }
}

/**
 * Posts a form to WorkOS and gives back the response along with its body. It does not look at the
 * status, which is left to the caller.
 */
async function askWorkOS(
  endpoint: keyof typeof DEFAULT_WORKOS_ENDPOINTS,
  form: Record<string, string>,
  { requestTimeoutMs = DEFAULT_HTTP_TIMEOUT_MS, signal }: { requestTimeoutMs?: number; signal?: AbortSignal },
) {
  const base = requireSetting(getTarvoEnvironmentConfig().workosApiBaseUrl, 'TARVO_WORKOS_API_BASE_URL')
  const url = base + DEFAULT_WORKOS_ENDPOINTS[endpoint]
  const response = await postSecretly({ url, body: new URLSearchParams(form), timeoutMs: requestTimeoutMs, signal })
  // A body that is not JSON, such as the error page of a proxy, becomes an empty object, so the
  // caller can still report the status.
  const body: unknown = await response.json().catch(() => undefined)
  return { response, body: isRecord(body) ? body : {} }
}

function readProblem({ error, error_description }: Record<string, unknown>) {
  return { code: readText(error), message: readText(error_description) }
}

/**
 * Accepts numbers and numeric strings: '5' gives 5. Zero, negative, absent or unreadable values
 * give undefined, and the caller's default steps in; an interval of 0 would otherwise poll without
 * a pause.
 */
function toSeconds(value: unknown): number | undefined {
  const seconds = Number(value)
  return Number.isFinite(seconds) && seconds > 0 ? seconds : undefined
}
