/*
 * Signs a person in through the browser with the authorization code flow and PKCE. One attempt
 * builds the address with a fresh verifier and state, lets `visitSignInPage` bring back the code,
 * and trades that code for tokens. The module-wide `running` controller lets only the newest
 * attempt go on, since they all want the same callback ports. The caller's signal and that
 * controller are joined, so either can end an attempt.
 */
import { createPkcePair, createState, visitSignInPage } from './browserSignIn.ts'
import type { OAuthClientCallbacks } from './clientCallbacks.ts'
import { OPENAI_CODEX_OAUTH_CONFIG as CONFIG } from './codexConfig.ts'
import { exchangeAuthorizationCode, toCodexCredentials } from './codexTokens.ts'
import type { OAuthCredentials } from './credentials.ts'
import { OAuthSignInError } from './signInError.ts'

interface AuthorizationFlow {
  verifier: string
  state: string
  url: string
}

/**
 * Only the hash of the verifier goes into the address. The verifier itself stays with the attempt
 * until the code is exchanged.
 */
function createAuthorizationFlow(originator = 'tarvo'): AuthorizationFlow {
  const { verifier, challenge } = createPkcePair()
  const state = createState()
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: CONFIG.clientId,
    redirect_uri: CONFIG.redirectUri,
    scope: CONFIG.scopes,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    state,
    id_token_add_organizations: 'true',
    codex_cli_simplified_flow: 'true',
    originator,
  })
  return { verifier, state, url: `${CONFIG.authorizationEndpoint}?${query.toString()}` }
}

interface CallbackServerConfig {
  host: string
  port: number
  callbackPath: string
  redirectUri: string
}

function resolveCallbackServerConfig(redirectUri: string = CONFIG.redirectUri): CallbackServerConfig {
  // `URL.parse` answers null for an unreadable address instead of throwing, and the fallbacks
  // below then apply. An address without a port, or with its scheme's default one, also gets
  // `callbackPort`.
  const url = URL.parse(redirectUri)
  return {
    host: url?.hostname || 'localhost',
    port: Number(url?.port) || CONFIG.callbackPort,
    callbackPath: url && url.pathname !== '/' ? url.pathname : '/auth/callback',
    redirectUri: url?.href ?? redirectUri,
  }
}

/** The ports are the same for each attempt, so a new one ends the one before. */
let running: AbortController | undefined

/**
 * Lets the person sign in with their ChatGPT account, in the browser. `signal` ends the attempt. Fails with an
 * `OAuthSignInError`, whose code says what may help.
 */
export async function loginOpenAICodex(
  callbacks: OAuthClientCallbacks,
  { signal }: { signal?: AbortSignal } = {},
): Promise<OAuthCredentials> {
  const attempt = new AbortController()
  // Aborting runs the listeners at once, so an earlier attempt that is waiting closes its server
  // before this one asks for the ports.
  running?.abort(new OAuthSignInError('replaced', 'Another sign-in has begun.'))
  running = attempt
  try {
    return await signIn(callbacks, signal ? AbortSignal.any([signal, attempt.signal]) : attempt.signal)
  } finally {
    // A replaced attempt gets here after its successor has begun. Clearing without this check
    // would drop the successor's controller, and a third attempt could not end the second.
    if (running === attempt) running = undefined
  }
}

async function signIn(callbacks: OAuthClientCallbacks, signal: AbortSignal): Promise<OAuthCredentials> {
  const { port, callbackPath, redirectUri: usualUri } = resolveCallbackServerConfig()
  const { verifier, state, url } = createAuthorizationFlow()
  const { code, redirectUri } = await visitSignInPage({
    ports: [port, CONFIG.otherCallbackPort],
    callbackPath,
    usualUri,
    state,
    timeoutMs: CONFIG.deviceAuthLifetimeMs,
    // Which port is free shows only once the server listens. If 1455 is taken and 1457 is not, the
    // address must name 1457, so the prepared value is replaced.
    buildUrl(redirectUri) {
      const address = new URL(url)
      address.searchParams.set('redirect_uri', redirectUri)
      return address.href
    },
    callbacks,
    signal,
  })
  // The exchange has to name the same redirect address as the sign-in page got, so the one that
  // was really used is passed on.
  const result = await exchangeAuthorizationCode(code, verifier, redirectUri, signal)
  if (result.type === 'failed') {
    throw new OAuthSignInError('unusable-answer', 'The service gave no tokens for the sign-in.', result.cause)
  }
  return toCodexCredentials(result)
}
