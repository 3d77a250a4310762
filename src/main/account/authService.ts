import { isRecord } from '@loomdesk/engine-shared'
import {
  type AccountRepair,
  type AuthFailure,
  type AuthResult,
  type AuthSessionStatus,
  resetRedirectUrl,
  verifyCallbackUrl,
} from '@loomdesk/ipc/areas/auth'
import { language } from '@loomdesk/ipc/areas/system'
import type { ConfigStore, Logger } from '../platform/index.ts'
import type { SecretStore } from '../secrets/index.ts'
import { mapAuthFailure } from './authFailures.ts'
import { type AccountsAnswer, callAccountsService, type Fetch, TOKEN_HEADER } from './callAccountsService.ts'
import { askGoogleForCode } from './googleSignIn.ts'
import { createOrganizationClient, type OrganizationClient } from './organizationClient.ts'
import { authEmailPage, resolveAuthBaseUrl, resolveAuthUrl, usesLocalService } from './serviceAddress.ts'
import {
  AUTH_SESSION_SECRET_ID,
  parseAuthUser,
  parseSessionEnvelope,
  parseStoredSession,
  statusFromStored,
  type StoredSignIn,
} from './sessionRecord.ts'

export interface AuthNeeds {
  fetch: Fetch
  config: Pick<ConfigStore, 'get'>
  /** Where the service is, as it was configured when the application started. */
  configuredUrl: string | undefined
  repair?: AccountRepair | undefined
  secrets: SecretStore
  /** Gets every new status. */
  broadcast(status: AuthSessionStatus): void
  /** Opens the system's browser, where the person sees the real address. */
  openExternal(url: string): Promise<void>
  log: Pick<Logger, 'info' | 'warn' | 'error'>
  now(): number
  /** The timer must not keep the process alive. */
  setTimer(run: () => void, ms: number): unknown
  clearTimer(timer: unknown): void
}

interface Profile {
  name: string
  lastName: string
  country: string | null
}

/**
 * Sends one request to the account service in the name of the signed-in person. `path` holds the query, too. Without anybody
 * signed in the answer is that of a session which has ended.
 */
export type AskAccountsService = (method: 'GET' | 'POST', path: string, body?: object) => Promise<AccountsAnswer>

type SignInResult = AuthResult<{ status: AuthSessionStatus }>

/** The person's account. The session's token never leaves the main process. */
export interface AuthService extends OrganizationClient {
  status(): AuthSessionStatus
  ask: AskAccountsService
  /** Throws when nobody is signed in. */
  sessionToken(): string
  signIn(email: string, password: string): Promise<SignInResult>
  signUp(person: Profile & { email: string; password: string }): Promise<AuthResult<{ email: string }>>
  resendVerification(email: string): Promise<AuthResult>
  requestPasswordReset(email: string): Promise<AuthResult>
  /** Throws when the service cannot say. */
  socialProviders(): Promise<{ google: boolean }>
  signInWithGoogle(): Promise<SignInResult>
  signOut(): Promise<AuthSessionStatus>
  deleteAccount(password?: string): Promise<AuthResult>
  updateProfile(profile: Profile): Promise<SignInResult>
  dispose(): void
}

const FIRST_CHECK_MS = 3_000
const RENEWAL_MS = 12 * 60 * 60 * 1000
const FIRST_RETRY_MS = 30_000
const LONGEST_RETRY_MS = 60 * 60 * 1000

export function createAuthService(needs: AuthNeeds): AuthService {
  const { fetch, config, configuredUrl, repair, secrets, broadcast, openExternal, log, now } = needs

  let unverified = false
  let failedChecks = 0
  let timer: unknown
  let isStopped = false
  /** Counts beginnings and ends of sessions, so that a late answer is not applied to another session than its own. */
  let sessionNumber = 0

  const getBaseUrl = () => resolveAuthBaseUrl(configuredUrl)
  const getLocale = () => config.get(language) ?? null
  const isLocal = () => usesLocalService(configuredUrl)
  const nowIso = () => new Date(now()).toISOString()

  function request(method: 'GET' | 'POST', path: string, call: { body?: object; token?: string } = {}) {
    return callAccountsService({ fetch, baseUrl: getBaseUrl(), locale: getLocale(), method, path, ...call })
  }

  /** For calls of which only the refusals matter. */
  async function post(path: string, body: object, on401: AuthFailure, token?: string): Promise<AuthResult> {
    const answer = await request('POST', path, { body, ...(token !== undefined && { token }) })
    return answer.ok ? { ok: true } : refusal(answer, on401)
  }

  function status(): AuthSessionStatus {
    return {
      ...statusFromStored(readStored(), now(), unverified),
      ...(isLocal() && { local: true }),
      ...(repair && { repair }),
    }
  }

  function publish(): AuthSessionStatus {
    const current = status()
    broadcast(current)
    return current
  }

  /**
   * A record that cannot be read counts as none, whatever the reason: the application must start with a locked keychain
   * too, and the person can sign in again. It stays until then.
   */
  function readStored(): StoredSignIn | null {
    let stored: StoredSignIn
    try {
      const text = secrets.get(AUTH_SESSION_SECRET_ID)
      if (text === null) return null
      stored = parseStoredSession(text, nowIso())
    } catch (error) {
      log.error({ err: error }, 'el registro de sesión guardado es ilegible')
      return null
    }
    const isOfThisService = stored.baseUrl === undefined || stored.baseUrl === configuredUrl
    return isOfThisService ? stored : null
  }

  async function store(session: StoredSignIn): Promise<void> {
    await secrets.set(AUTH_SESSION_SECRET_ID, JSON.stringify({ ...session, baseUrl: configuredUrl }))
  }

  async function beginSession({ data, token }: AccountsAnswer & { ok: true }): Promise<SignInResult> {
    if (!token) throw new Error(`el servicio de cuentas no devolvió el testigo en la cabecera ${TOKEN_HEADER}`)
    const user = parseAuthUser(isRecord(data) ? data.user : undefined, nowIso())
    sessionNumber++
    await store({ token, user, expiresAt: null, lastVerifiedAt: nowIso() })
    confirm()
    const current = publish()
    arm(FIRST_CHECK_MS)
    return { ok: true, status: current }
  }

  async function endSession(): Promise<AuthSessionStatus> {
    sessionNumber++
    await secrets.delete(AUTH_SESSION_SECRET_ID)
    confirm()
    disarm()
    return publish()
  }

  async function reportSignOut(token: string): Promise<void> {
    const failure = await post('/sign-out', {}, 'session_invalid', token).then(
      (result) => (result.ok ? undefined : result.error),
      (error: unknown) => error,
    )
    if (failure === undefined) return
    log.warn({ failure }, 'no se pudo avisar al servicio del cierre de sesión; se cierra en local igualmente')
  }

  function confirm(): void {
    failedChecks = 0
    unverified = false
  }

  function disarm(): void {
    needs.clearTimer(timer)
  }

  function arm(ms: number): void {
    disarm()
    // The local session ends with the process. Nothing can be learnt about it, and nobody could sign in again.
    if (isStopped || isLocal()) return
    timer = needs.setTimer(() => {
      revalidate().catch((error: unknown) => {
        log.error({ err: error }, 'The session could not be checked')
        retryLater()
      })
    }, ms)
  }

  function retryLater(): void {
    failedChecks++
    arm(Math.min(FIRST_RETRY_MS * 2 ** (failedChecks - 1), LONGEST_RETRY_MS))
  }

  /** Keeps the person signed in and says that the service could not confirm it. */
  function keepUnverified(): void {
    unverified = true
    publish()
    retryLater()
  }

  async function revalidate(): Promise<void> {
    const stored = readStored()
    if (!stored) return
    const checkedSession = sessionNumber
    let answer: AccountsAnswer
    try {
      answer = await request('GET', '/get-session', { token: stored.token })
    } catch (error) {
      log.error({ err: error }, 'no se puede revalidar la sesión: configuración inválida')
      unverified = true
      publish()
      return
    }
    if (isStopped || checkedSession !== sessionNumber) return

    if (!answer.ok) {
      if (refusal(answer, 'session_invalid').error !== 'session_invalid') {
        keepUnverified()
        return
      }
      log.info({}, 'el servicio de cuentas dice que la sesión ya no vale; cerrando sesión')
      await endSession()
      return
    }
    let renewed: StoredSignIn | null
    try {
      renewed = parseSessionEnvelope(answer.data, answer.token ?? stored.token, nowIso())
    } catch (error) {
      log.error({ err: error }, 'respuesta de sesión ilegible')
      keepUnverified()
      return
    }
    if (!renewed) {
      log.info({}, 'el servicio de cuentas ya no reconoce la sesión; cerrando sesión')
      await endSession()
      return
    }
    // The service has just confirmed the session: if its end seems to be over, the clock of this computer is wrong.
    const hasEnded = !statusFromStored(renewed, now(), false).signedIn
    await store(hasEnded ? { ...renewed, expiresAt: null } : renewed)
    confirm()
    publish()
    arm(RENEWAL_MS)
  }

  function sessionToken(): string {
    const stored = readStored()
    if (!stored || !statusFromStored(stored, now(), unverified).signedIn) throw new Error('No account is signed in.')
    return stored.token
  }

  function emailPage(page: typeof verifyCallbackUrl | typeof resetRedirectUrl, kind: 'verify' | 'reset'): string {
    return resolveAuthUrl(config.get(page), page.key, authEmailPage(getBaseUrl(), getLocale(), kind))
  }

  // A session from the last run is checked too.
  arm(FIRST_CHECK_MS)

  return {
    status,
    sessionToken,

    async ask(method, path, body) {
      if (!status().signedIn) return { ok: false, status: 401, code: null }
      return request(method, path, { token: sessionToken(), ...(body && { body }) })
    },

    async signIn(email, password) {
      const answer = await request('POST', '/sign-in/email', { body: { email, password } })
      return answer.ok ? beginSession(answer) : refusal(answer, 'invalid_credentials')
    },

    async signUp({ name, lastName, country, email, password }) {
      const callbackURL = emailPage(verifyCallbackUrl, 'verify')
      const body = { name, lastName, country, email, password, callbackURL }
      const result = await post('/sign-up/email', body, 'server_error')
      return result.ok ? { ok: true, email } : result
    },

    resendVerification(email) {
      const callbackURL = emailPage(verifyCallbackUrl, 'verify')
      return post('/send-verification-email', { email, callbackURL }, 'server_error')
    },

    requestPasswordReset(email) {
      const redirectTo = emailPage(resetRedirectUrl, 'reset')
      return post('/request-password-reset', { email, redirectTo }, 'server_error')
    },

    async socialProviders() {
      const answer = await request('GET', '/social/providers')
      if (!answer.ok) {
        const { error } = refusal(answer, 'server_error')
        throw new Error(`el servicio de cuentas no ha dicho qué formas de entrar ofrece (${error})`)
      }
      const google = isRecord(answer.data) ? answer.data.google : undefined
      if (typeof google !== 'boolean') throw new Error('el servicio de cuentas no ha dicho si Google está disponible')
      return { google }
    },

    async signInWithGoogle() {
      const callback = await askGoogleForCode({ baseUrl: getBaseUrl(), openExternal, log })
      if (!callback.ok) return callback
      const answer = await request('POST', '/one-time-token/verify', { body: { token: callback.code } })
      return answer.ok ? beginSession(answer) : refusal(answer, 'social_failed')
    },

    async signOut() {
      const stored = readStored()
      const status = await endSession()
      // The person is signed out, however long the service takes.
      if (stored) void reportSignOut(stored.token)
      return status
    },

    async deleteAccount(password) {
      const stored = readStored()
      if (!stored) return { ok: false, error: 'session_invalid' }
      const deletedSession = sessionNumber
      const body = password === undefined ? {} : { password }
      const result = await post('/delete-user', body, 'invalid_credentials', stored.token)
      if (result.ok && deletedSession === sessionNumber) await endSession()
      return result
    },

    async updateProfile({ name, lastName, country }) {
      const stored = readStored()
      const changedSession = sessionNumber
      if (!stored) return { ok: false, error: 'session_invalid' }
      const profile = { name, lastName, country }
      const result = await post('/update-user', profile, 'session_invalid', stored.token)
      if (!result.ok) return result
      // The token may have been renewed meanwhile, or the person have signed out.
      const current = readStored()
      if (!current || changedSession !== sessionNumber) return { ok: false, error: 'session_invalid' }
      await store({ ...current, user: { ...current.user, ...profile }, lastVerifiedAt: nowIso() })
      return { ok: true, status: publish() }
    },

    ...createOrganizationClient({
      get: (path, token) => request('GET', path, { token }),
      sessionToken,
      now,
    }),

    dispose() {
      isStopped = true
      disarm()
    },
  }
}

function refusal({ status, code }: AccountsAnswer & { ok: false }, on401: AuthFailure) {
  return { ok: false as const, error: mapAuthFailure(status, code, on401) }
}
