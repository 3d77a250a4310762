import { isRecord } from '@loomdesk/engine-shared'
import type { AccountRepair, AccountUser, AuthSessionStatus } from '@loomdesk/ipc/areas/auth'
import type { Logger } from '../platform/index.ts'
import type { SecretStore } from '../secrets/index.ts'
import { mapAuthFailure } from './authFailures.ts'
import { type AccountsAnswer, TOKEN_HEADER, unreadableAnswer } from './callAccountsService.ts'
import { isSameService, usesLocalService } from './serviceAddress.ts'
import {
  AUTH_SESSION_SECRET_ID,
  parseAuthUser,
  parseSessionEnvelope,
  parseStoredSession,
  statusFromStored,
  type StoredSignIn,
} from './sessionRecord.ts'

export interface AccountSessionNeeds {
  /** Where the service is, as it was configured when the application started. */
  configuredUrl: string | undefined
  repair?: AccountRepair | undefined
  secrets: SecretStore
  /** Gets every new status. */
  broadcast(status: AuthSessionStatus): void
  log: Pick<Logger, 'info' | 'warn' | 'error'>
  now(): number
  /** The timer must not keep the process alive. */
  setTimer(run: () => void, ms: number): unknown
  clearTimer(timer: unknown): void
}

interface Needs extends AccountSessionNeeds {
  /** Asks the service for the session as it knows it. */
  askForSession(token: string): Promise<AccountsAnswer>
}

/** A session at the beginning of a call, which may last longer than the session. */
interface HeldSession {
  token: string
  /** Whether it has neither ended nor been followed by another one. */
  isOpen(): boolean
}

const FIRST_CHECK_MS = 3_000
const RENEWAL_MS = 12 * 60 * 60 * 1000
const FIRST_RETRY_MS = 30_000
const LONGEST_RETRY_MS = 60 * 60 * 1000

/** The person's session with the account service. It is kept among the secrets, and confirmed by the service now and then. */
export class AccountSession {
  readonly #needs: Needs
  /** Rises when a session begins or ends. */
  #number = 0
  /** How often in a row the service could not confirm the session. */
  #failedChecks = 0
  #timer: unknown
  #isDisposed = false

  constructor(needs: Needs) {
    this.#needs = needs
    // A session from the last run is checked too.
    this.#checkIn(FIRST_CHECK_MS)
  }

  status(): AuthSessionStatus {
    const { configuredUrl, repair, now } = this.#needs
    return {
      ...statusFromStored(this.#read(), now(), this.#failedChecks > 0),
      ...(usesLocalService(configuredUrl) && { local: true }),
      ...(repair && { repair }),
    }
  }

  /** Throws when nobody is signed in. */
  token(): string {
    const stored = this.#read()
    if (!stored || !this.status().signedIn) throw new Error('No account is signed in.')
    return stored.token
  }

  /** The session that is stored, with a check whether it is still the same. `undefined` without one. */
  hold(): HeldSession | undefined {
    const stored = this.#read()
    const number = this.#number
    return stored ? { token: stored.token, isOpen: () => number === this.#number } : undefined
  }

  /** Takes the session over that the service has given for a sign-in. */
  async begin({ data, token }: AccountsAnswer & { ok: true }): Promise<AuthSessionStatus> {
    if (!token) throw unreadableAnswer(`el servicio de cuentas no devolvió el testigo en la cabecera ${TOKEN_HEADER}`)
    const now = this.#time()
    const user = parseAuthUser(isRecord(data) ? data.user : undefined, now)
    this.#number++
    this.#checkIn(FIRST_CHECK_MS)
    await this.#store({ token, user, expiresAt: null, lastVerifiedAt: now })
    this.#failedChecks = 0
    return this.#publish()
  }

  async end(): Promise<AuthSessionStatus> {
    const { secrets, clearTimer } = this.#needs
    this.#number++
    // A check that began while the record is deleted would bring it back.
    clearTimer(this.#timer)
    await secrets.delete(AUTH_SESSION_SECRET_ID)
    this.#failedChecks = 0
    return this.#publish()
  }

  /** Answers nothing when there is no session any more. */
  async changeUser(changes: Partial<AccountUser>): Promise<AuthSessionStatus | undefined> {
    // The token may have been renewed since the service was asked for the change.
    const stored = this.#read()
    if (!stored) return undefined
    await this.#store({ ...stored, user: { ...stored.user, ...changes }, lastVerifiedAt: this.#time() })
    return this.#publish()
  }

  dispose(): void {
    this.#isDisposed = true
    this.#needs.clearTimer(this.#timer)
  }

  #checkIn(ms: number): void {
    const { configuredUrl, log, setTimer, clearTimer } = this.#needs
    clearTimer(this.#timer)
    // The local session ends with the process. Nothing can be learnt about it, and nobody could sign in again.
    if (this.#isDisposed || usesLocalService(configuredUrl)) return
    this.#timer = setTimer(() => {
      this.#check().catch((error: unknown) => {
        log.error({ err: error }, 'no se puede revalidar la sesión')
        this.#keepUnconfirmed()
      })
    }, ms)
  }

  async #check(): Promise<void> {
    const held = this.hold()
    if (!held) return
    const answer = await this.#needs.askForSession(held.token)
    if (this.#isDisposed || !held.isOpen()) return
    const isRefused = !answer.ok && mapAuthFailure(answer.status, answer.code, 'session_invalid') === 'session_invalid'
    if (!answer.ok && !isRefused) {
      this.#keepUnconfirmed()
      return
    }
    const renewed = answer.ok ? parseSessionEnvelope(answer.data, answer.token ?? held.token, this.#time()) : null
    if (!renewed) {
      this.#needs.log.info({}, 'el servicio de cuentas ya no reconoce la sesión; cerrando sesión')
      await this.end()
      return
    }
    // The service has just confirmed the session: if its end seems to be over, the clock of this computer is wrong.
    const hasEnded = !statusFromStored(renewed, this.#needs.now(), false).signedIn
    await this.#store(hasEnded ? { ...renewed, expiresAt: null } : renewed)
    this.#failedChecks = 0
    this.#publish()
    this.#checkIn(RENEWAL_MS)
  }

  /** The person stays signed in, is told that the service could not confirm it, and it is asked again later. */
  #keepUnconfirmed(): void {
    this.#failedChecks++
    this.#publish()
    this.#checkIn(Math.min(FIRST_RETRY_MS * 2 ** (this.#failedChecks - 1), LONGEST_RETRY_MS))
  }

  #publish(): AuthSessionStatus {
    const status = this.status()
    this.#needs.broadcast(status)
    return status
  }

  /**
   * A record that cannot be read counts as none, whatever the reason: the application must start with a locked keychain
   * too, and the person can sign in again. It stays until then.
   */
  #read(): StoredSignIn | null {
    const { secrets, configuredUrl, log } = this.#needs
    try {
      const text = secrets.get(AUTH_SESSION_SECRET_ID)
      const stored = text === null ? null : parseStoredSession(text, this.#time())
      const isOfThisService = stored?.baseUrl === undefined || isSameService(stored.baseUrl, configuredUrl)
      return isOfThisService ? stored : null
    } catch (error) {
      log.error({ err: error }, 'el registro de sesión guardado es ilegible')
      return null
    }
  }

  async #store(session: StoredSignIn): Promise<void> {
    const { secrets, configuredUrl: baseUrl } = this.#needs
    await secrets.set(AUTH_SESSION_SECRET_ID, JSON.stringify({ ...session, baseUrl }))
  }

  #time(): string {
    return new Date(this.#needs.now()).toISOString()
  }
}
