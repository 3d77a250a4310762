import { createHash, randomBytes } from 'node:crypto'
import { raceWithAbort } from '@loomdesk/engine-shared'
import {
  type AuthorizationInput,
  parseAuthorizationInput,
  resolveAuthorizationCodeInput,
} from './authorizationInput.ts'
import type { OAuthClientCallbacks } from './clientCallbacks.ts'
import { OPENAI_CODEX_OAUTH_CONFIG as CONFIG } from './codexConfig.ts'
import { exchangeAuthorizationCode, toCodexCredentials } from './codexTokens.ts'
import type { OAuthCredentials } from './credentials.ts'
import { startLocalOAuthServer } from './localOAuthServer.ts'
import { OAuthSignInError } from './signInError.ts'

interface AuthorizationFlow {
  /** Proves with the code that the same program asks for the tokens. */
  verifier: string
  state: string
  url: string
}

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

function createPkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(48).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

/** 32 characters that nobody guesses. */
function createState(): string {
  return randomBytes(24).toString('base64url')
}

interface CallbackServerConfig {
  host: string
  port: number
  callbackPath: string
  redirectUri: string
}

function resolveCallbackServerConfig(redirectUri: string = CONFIG.redirectUri): CallbackServerConfig {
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
  running?.abort(new OAuthSignInError('replaced', 'Another sign-in has begun.'))
  running = attempt
  try {
    return await signIn(callbacks, signal ? AbortSignal.any([signal, attempt.signal]) : attempt.signal)
  } finally {
    if (running === attempt) running = undefined
  }
}

async function signIn(callbacks: OAuthClientCallbacks, signal: AbortSignal): Promise<OAuthCredentials> {
  const { onAuth, onPrompt, onServerListening, onServerClose } = callbacks
  const { port, callbackPath, redirectUri: usualUri } = resolveCallbackServerConfig()
  const { verifier, state, url } = createAuthorizationFlow()
  const server = await startLocalOAuthServer({
    ports: [port, CONFIG.otherCallbackPort],
    callbackPath,
    expectedState: state,
    timeoutMs: CONFIG.deviceAuthLifetimeMs,
  })
  const close = () => server.close()
  signal.addEventListener('abort', close, { once: true })
  try {
    signal.throwIfAborted()
    if (server.callbackUrl) onServerListening?.()
    else if (onPrompt) close()
    else throw new OAuthSignInError('ports-taken', 'Other programs have the ports to which the browser comes back.')

    const redirectUri = server.callbackUrl || usualUri
    const address = new URL(url)
    address.searchParams.set('redirect_uri', redirectUri)
    onAuth?.({ url: address.href })
    let answer = await resolveAuthorizationCodeInput({ waitForCallback: server.waitForCallback, cancelWait: close })
    signal.throwIfAborted()
    if (!answer.code && !answer.error && onPrompt) {
      const question = 'Paste the address at which the browser has ended, or the code that it shows.'
      answer = parseAuthorizationInput(await raceWithAbort(onPrompt({ message: question }), signal))
    }
    const result = await exchangeAuthorizationCode(readCode(answer, state), verifier, redirectUri, signal)
    if (result.type === 'failed') {
      throw new OAuthSignInError('unusable-answer', 'The service gave no tokens for the sign-in.', result.cause)
    }
    return toCodexCredentials(result)
  } finally {
    signal.removeEventListener('abort', close)
    close()
    if (server.callbackUrl) onServerClose?.()
  }
}

function readCode({ code, state, error }: AuthorizationInput, expectedState: string): string {
  if (error) throw new OAuthSignInError('declined', `The sign-in was declined: ${error}`)
  // A bare code has no state, and is of no use without this attempt's verifier.
  if (state !== undefined && state !== expectedState) {
    throw new OAuthSignInError('unusable-answer', 'The answer belongs to another sign-in.')
  }
  if (!code) throw new OAuthSignInError('timed-out', 'Nobody has signed in.')
  return code
}
