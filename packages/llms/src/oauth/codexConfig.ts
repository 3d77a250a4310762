/** How people sign in with the account of their ChatGPT plan. */
export const OPENAI_CODEX_OAUTH_CONFIG = {
  clientId: 'app_EMoamEEZ73f0CkXaXp7hrann',
  /** The service lists the models that this version of its own program knows. */
  clientVersion: '0.177.0',
  scopes: 'openid profile email offline_access',
  /** The service knows these two addresses alone. */
  redirectUri: 'http://127.0.0.1:1455/auth/callback',
  callbackPort: 1455,
  otherCallbackPort: 1457,
  /** The part of the tokens that names the account. */
  jwtClaimPath: 'https://api.openai.com/auth',
  httpTimeoutMs: 30_000,
  /** How long a person has to sign in. */
  deviceAuthLifetimeMs: 15 * 60_000,
  refreshBufferMs: 5 * 60_000,
  retryableTokenGraceMs: 30_000,
  get authorizationEndpoint() {
    return `${authHost()}/oauth/authorize`
  },
  get tokenEndpoint() {
    return `${authHost()}/oauth/token`
  },
  get deviceCodeEndpoint() {
    return `${authHost()}/api/accounts/deviceauth/usercode`
  },
  get deviceTokenEndpoint() {
    return `${authHost()}/api/accounts/deviceauth/token`
  },
  get deviceVerificationUrl() {
    return `${authHost()}/codex/device`
  },
  get deviceRedirectUri() {
    return `${authHost()}/deviceauth/callback`
  },
  get modelEndpoint() {
    return `${getModelHost()}/codex`
  },
  /** Says how much of the plan is left. */
  get planUsageEndpoint() {
    return `${getModelHost()}/wham/usage`
  },
}

/** Where the models of a plan are. */
function getModelHost(): string {
  return process.env.LOOMDESK_CHATGPT_URL?.trim().replace(/\/+$/, '') || 'https://chatgpt.com/backend-api'
}

/** The sign-in service. LOOMDESK_OPENAI_AUTH_URL names another one, for tests. */
function authHost(): string {
  return process.env.LOOMDESK_OPENAI_AUTH_URL?.trim().replace(/\/+$/, '') || 'https://auth.openai.com'
}
