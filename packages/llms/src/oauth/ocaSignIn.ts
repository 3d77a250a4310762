/*
 * Takes a person through the OCA authorization code flow with PKCE. It makes the secrets of one
 * attempt, sends the browser to the identity service and trades the returned code for credentials.
 * The verifier, nonce and redirect address travel in OCA_FLOW_STATE under the attempt's state,
 * which must be filled before the exchange looks it up.
 */
import { createPkcePair, createState, visitSignInPage } from './browserSignIn.ts'
import type { OAuthClientCallbacks } from './clientCallbacks.ts'
import type { OAuthCredentials } from './credentials.ts'
import {
  type OcaConfig,
  type OcaMode,
  ocaVariable,
  type PartialOcaConfig,
  resolveConfig,
  resolveMode,
} from './ocaConfig.ts'
import { exchangeAuthorizationCode, normalizeBaseUrl, OCA_FLOW_STATE } from './ocaTokens.ts'
import { requireSafeAddress, requireSetting } from './tokenRequest.ts'

/** How long a person has to sign in. */
const SIGN_IN_MS = 15 * 60_000

/** Lets the person sign in to OCA, in the browser. Fails with an `OAuthSignInError` when that brings nothing. */
export async function loginOca({
  callbacks,
  mode: chosen,
  config,
  signal,
}: {
  callbacks: OAuthClientCallbacks
  mode?: string
  config?: PartialOcaConfig
  signal?: AbortSignal
}): Promise<OAuthCredentials> {
  const mode = resolveMode(chosen)
  const resolved = resolveConfig(config)
  const { verifier, challenge } = createPkcePair()
  const [state, nonce] = [createState(), createState()]
  try {
    // Port 0 lets the system pick a free port, so the redirect address is not known before
    // buildUrl is called.
    const { code } = await visitSignInPage({
      ports: [0],
      callbackPath: '/auth/oca',
      state,
      timeoutMs: SIGN_IN_MS,
      buildUrl(callbackUrl) {
        // Stored before the page can open, since the exchange has to repeat this very redirect
        // address and prove itself with the verifier.
        OCA_FLOW_STATE.set(state, { verifier, nonce, redirectUri: callbackUrl })
        return buildAuthorizationUrl({ mode, config: resolved, challenge, callbackUrl, state, nonce })
      },
      callbacks,
      signal,
    })
    return await exchangeAuthorizationCode({ state, code, mode, config: resolved })
  } finally {
    // The exchange takes the entry away itself; this covers attempts that end before it, such as a
    // declined or aborted one.
    OCA_FLOW_STATE.delete(state)
  }
}

interface AuthorizationRequest {
  mode: OcaMode
  config: OcaConfig
  challenge: string
  callbackUrl: string
  state: string
  nonce: string
}

function buildAuthorizationUrl({ mode, config, challenge, callbackUrl, state, nonce }: AuthorizationRequest): string {
  const { clientId, idcsUrl, scopes } = config[mode]
  // With both settings empty, the error names the client ID, as the address is looked at only
  // afterwards.
  const query = new URLSearchParams({
    client_id: requireSetting(clientId, ocaVariable(mode, 'CLIENT_ID')),
    response_type: 'code',
    scope: scopes,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    redirect_uri: callbackUrl,
    state,
    nonce,
  })
  const base = requireSafeAddress(normalizeBaseUrl(requireSetting(idcsUrl, ocaVariable(mode, 'IDCS_URL'))))
  return `${base}/oauth2/v1/authorize?${query.toString()}`
}
