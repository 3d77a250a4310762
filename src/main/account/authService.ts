/*
 * Carries out the account operations of the application by sending requests to one account service
 * and turning the answers into results or typed refusals. The address, the language and the token
 * are put on a request in `request`; `post` and `signInWith` build on it and differ in whether a
 * success opens a session. The open session lives in one shared AccountSession, which supplies the
 * token and the status. An operation that changes or ends the session takes a hold of it first, so
 * that an answer arriving late is not applied to another session.
 */
import { isRecord } from '@loomdesk/engine-shared'
import {
  type AuthFailure,
  type AuthResult,
  type AuthSessionStatus,
  resetRedirectUrl,
  verifyCallbackUrl,
} from '@loomdesk/ipc/areas/auth'
import { language } from '@loomdesk/ipc/areas/system'
import type { ConfigStore } from '../platform/index.ts'
import { AccountSession, type AccountSessionNeeds } from './accountSession.ts'
import { mapAuthFailure } from './authFailures.ts'
import { type AccountsAnswer, callAccountsService, type Fetch } from './callAccountsService.ts'
import { askGoogleForCode } from './googleSignIn.ts'
import { createOrganizationClient, type OrganizationClient } from './organizationClient.ts'
import { authEmailPage, resolveAuthBaseUrl, resolveAuthUrl } from './serviceAddress.ts'

interface Needs extends AccountSessionNeeds {
  fetch: Fetch
  config: Pick<ConfigStore, 'get'>
  /** Opens the system's browser, where the person sees the real address. */
  openExternal(url: string): Promise<void>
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

/**
 * A success brings the status after the change, so the caller need not ask for it separately.
 */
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

export function createAuthService(needs: Needs): AuthService {
  const { fetch, config, configuredUrl, openExternal, log, now } = needs
  const session = new AccountSession({
    ...needs,
    // The session asks through `request`, which works here because function declarations are
    // hoisted. The constructor must not call this at once, though: `getBaseUrl` and `getLocale`
    // are constants declared below, and reading them too early throws.
    askForSession: (token) => request('GET', '/get-session', { token }),
  })
  // The address is the one given at creation and stays for the life of this object, while the
  // language is read from the settings for each request and so follows a change at once.
  const getBaseUrl = () => resolveAuthBaseUrl(configuredUrl)
  const getLocale = () => config.get(language) ?? null

  function request(method: 'GET' | 'POST', path: string, call: { body?: object; token?: string } = {}) {
    return callAccountsService({ fetch, baseUrl: getBaseUrl(), locale: getLocale(), method, path, ...call })
  }

  /** Sends a request whose answer matters only when it is a refusal. */
  async function post(path: string, body: object, on401: AuthFailure, token?: string): Promise<AuthResult> {
    const answer = await request('POST', path, { body, ...(token !== undefined && { token }) })
    return answer.ok ? { ok: true } : refusal(answer, on401)
  }

  // `begin` gets the whole answer, because the new token stands beside the data. `on401` names
  // what a 401 means for this way in: a wrong password for the form, a failed social sign-in for
  // Google.
  async function signInWith(path: string, body: object, on401: AuthFailure): Promise<SignInResult> {
    const answer = await request('POST', path, { body })
    return answer.ok ? { ok: true, status: await session.begin(answer) } : refusal(answer, on401)
  }

  async function reportSignOut(token: string): Promise<void> {
    // A refusal and a thrown error both become a plain value here. `signOut` does not wait for
    // this promise, so a rejection would go unhandled.
    const failure = await post('/sign-out', {}, 'session_invalid', token).then(
      (result) => (result.ok ? undefined : result.error),
      (error: unknown) => error,
    )
    if (failure === undefined) return
    log.warn({ failure }, 'no se pudo avisar al servicio del cierre de sesión; se cierra en local igualmente')
  }

  function emailPage(page: typeof verifyCallbackUrl | typeof resetRedirectUrl, kind: 'verify' | 'reset'): string {
    // Both settings are read when the mail is requested, so a change of page or language counts
    // from the next mail.
    return resolveAuthUrl(config.get(page), page.key, authEmailPage(getBaseUrl(), getLocale(), kind))
  }

  return {
    status: () => session.status(),
    sessionToken: () => session.token(),

    async ask(method, path, body) {
      // `session.token()` throws when nobody is signed in, so the status is looked at first. The
      // caller gets the same shape as for a 401 from the service, without a request being sent.
      if (!session.status().signedIn) return { ok: false, status: 401, code: null }
      // A GET must come without a body: fetch rejects that pair, and callAccountsService would
      // report it as no answer at all, with a null status.
      return request(method, path, { token: session.token(), ...(body && { body }) })
    },

    signIn: (email, password) => signInWith('/sign-in/email', { email, password }, 'invalid_credentials'),

    async signUp({ name, lastName, country, email, password }) {
      const callbackURL = emailPage(verifyCallbackUrl, 'verify')
      const body = { name, lastName, country, email, password, callbackURL }
      const result = await post('/sign-up/email', body, 'server_error')
      // A successful sign-up opens no session. The email goes back to the caller, and signing in
      // is a separate step.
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
      // An answer such as `{ google: "yes" }` or a list throws instead of counting as false, so
      // "not offered" stays distinct from "not known".
      if (typeof google !== 'boolean') throw new Error('el servicio de cuentas no ha dicho si Google está disponible')
      return { google }
    },

    async signInWithGoogle() {
      const callback = await askGoogleForCode({ baseUrl: getBaseUrl(), openExternal, log })
      // A cancelled or failed trip to the browser already has the shape of a refusal and goes back
      // as it is. Otherwise the code is exchanged for a session like any other sign-in.
      if (!callback.ok) return callback
      return signInWith('/one-time-token/verify', { token: callback.code }, 'social_failed')
    },

    async signOut() {
      // The hold must be taken before `end`, since the token is still needed afterwards to tell
      // the service.
      const held = session.hold()
      const status = await session.end()
      // The person is signed out, however long the service takes.
      if (held) void reportSignOut(held.token)
      return status
    },

    async deleteAccount(password) {
      const held = session.hold()
      if (!held) return { ok: false, error: 'session_invalid' }
      const body = password === undefined ? {} : { password }
      const result = await post('/delete-user', body, 'invalid_credentials', held.token)
      // The person may have signed out while the service was answering. Ending the session without
      // this check could close one that was opened since.
      if (result.ok && held.isOpen()) await session.end()
      return result
    },

    async updateProfile({ name, lastName, country }) {
      const held = session.hold()
      if (!held) return { ok: false, error: 'session_invalid' }
      const profile = { name, lastName, country }
      const result = await post('/update-user', profile, 'session_invalid', held.token)
      if (!result.ok) return result
      // If the held session was closed meanwhile, there is no status to give and the answer is
      // `session_invalid`, although the service has accepted the new profile.
      const status = held.isOpen() ? await session.changeUser(profile) : undefined
      return status ? { ok: true, status } : { ok: false, error: 'session_invalid' }
    },

    ...createOrganizationClient({
      get: (path, token) => request('GET', path, { token }),
      sessionToken: () => session.token(),
      now,
    }),

    dispose: () => session.dispose(),
  }
}

/**
 * `as const` keeps `ok` as the literal false, so the result fits the failing side of each result
 * type. A null status, meaning no answer came, is passed on to the mapping as well.
 */
function refusal({ status, code }: AccountsAnswer & { ok: false }, on401: AuthFailure) {
  return { ok: false as const, error: mapAuthFailure(status, code, on401) }
}
