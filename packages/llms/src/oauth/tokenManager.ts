import { withFileLock } from '@loomdesk/engine-shared/storage'
import { getProviderAuthHandler, type ProviderAuthHandler } from './authHandlers.ts'
import type { CredentialStore, StoredSignIn } from './credentialStore.ts'
import { isCredentialLikelyExpired, type OAuthCredentials } from './credentials.ts'
import { REFRESH_BUFFER_MS, type Telemetry } from './validCredentials.ts'

/** Longer than a refresh may take. */
const REFRESH_WAIT_MS = 2 * 60_000

/** The stored sign-in has ended. It stays stored, and the person has to sign in again. */
export class OAuthReauthRequiredError extends Error {
  override readonly name = 'OAuthReauthRequiredError'
  readonly providerId: string

  constructor(providerId: string) {
    super(`The sign-in of ${providerId} has ended. Sign in again.`)
    this.providerId = providerId
  }
}

/** Why a refresh has failed. It tells whether another attempt may help, as where nobody reaches the service. */
export function findRefreshFailure(error: unknown): unknown {
  return error instanceof Error && error.cause instanceof Error ? error.cause : error
}

interface KeyRequest {
  /** The engine's id of the provider, such as "openai-codex". */
  providerId: string
  /** Under which id the store keeps the sign-in, unless that is the provider's own. */
  storageId?: string
  /** Only the key of this account. */
  accountId?: string
  /** The key that the service has just refused. Another one is got, unless somebody has done so already. */
  refusedKey?: string
  /** As `refusedKey`, for callers that no longer know the key. */
  forceRefresh?: boolean
}

interface ProviderKey {
  apiKey: string
  accountId?: string
  /** This call has stored new credentials. */
  refreshed: boolean
}

/**
 * Answers the key for the next request, and keeps people signed in meanwhile. A refresh token can be spent once, and services
 * end the whole sign-in when that happens twice. So one caller of all processes refreshes, and the others take what it got.
 */
export class OAuthTokenManager {
  readonly #store: CredentialStore
  readonly #telemetry: Telemetry | undefined
  readonly #underWay = new Map<string, Promise<ProviderKey | undefined>>()
  readonly #unstored = new Map<string, { spentToken: string; next: OAuthCredentials }>()

  constructor({ store, telemetry }: { store: CredentialStore; telemetry?: Telemetry }) {
    this.#store = store
    this.#telemetry = telemetry
  }

  /**
   * Answers the provider's current key, refreshed where it has to be, or nothing where nobody is signed in to this account.
   */
  async resolveProviderApiKey(request: KeyRequest): Promise<ProviderKey | undefined> {
    const { providerId, accountId, refusedKey, forceRefresh } = request
    const handler = getProviderAuthHandler(providerId)
    if (!handler) {
      const stored = this.#store.readApiKey?.(request.storageId ?? providerId)
      const isOther = accountId !== undefined && stored?.accountId !== undefined && stored.accountId !== accountId
      return stored && !isOther ? { ...stored, refreshed: false } : undefined
    }
    const id = request.storageId ?? handler.storageProviderId
    const stored = await this.#store.read(id)
    if (!stored) return undefined
    const key = toKey(handler, stored, false)
    if (accountId !== undefined && key.accountId !== accountId) return undefined
    const isRefused = refusedKey === undefined ? forceRefresh === true : refusedKey === key.apiKey
    if (!isRefused && !isCredentialLikelyExpired(stored.credentials, REFRESH_BUFFER_MS)) return key

    const renewed = await this.#refreshOnce({ handler, id, providerId, seen: stored, isRefused })
    return accountId === undefined || renewed?.accountId === accountId ? renewed : undefined
  }

  /** Resolves when no refresh is under way. A program that ends before has spent a token and stored no other. */
  async settle(): Promise<void> {
    await Promise.allSettled(this.#underWay.values())
  }

  /** Joins callers that have seen the same key into one refresh. When it fails, it fails for all of them. */
  #refreshOnce(attempt: Attempt): Promise<ProviderKey | undefined> {
    const name = JSON.stringify([attempt.id, attempt.isRefused, attempt.seen.credentials.access])
    const running = this.#underWay.get(name)
    if (running) return running
    const refresh = withFileLock(this.#store.refreshLockPath(attempt.id), () => this.#refresh(attempt), {
      timeoutMs: REFRESH_WAIT_MS,
    }).finally(() => this.#underWay.delete(name))
    this.#underWay.set(name, refresh)
    return refresh
  }

  async #refresh({ handler, id, providerId, seen, isRefused }: Attempt): Promise<ProviderKey | undefined> {
    let stored = await this.#store.read(id)
    if (!stored) return undefined
    // While this caller waited, another may have got a new key.
    let forceRefresh = isRefused && stored.credentials.access === seen.credentials.access
    if (!forceRefresh && !isCredentialLikelyExpired(stored.credentials, REFRESH_BUFFER_MS)) {
      return toKey(handler, stored, false)
    }
    for (let isLastAttempt = false; ; isLastAttempt = true) {
      const { credentials, settings } = stored
      const next =
        this.#findUnstored(id, credentials.refresh) ??
        (await handler.refresh({ settings, credentials, forceRefresh, telemetry: this.#telemetry }))
      if (next) return next === credentials ? toKey(handler, stored, false) : this.#commit(handler, id, stored, next)

      // A program that knows no lock may have spent the token first.
      const latest = await this.#store.read(id)
      if (isLastAttempt || !latest || latest.credentials.refresh === credentials.refresh) {
        throw new OAuthReauthRequiredError(providerId)
      }
      stored = latest
      forceRefresh = false
    }
  }

  async #commit(handler: ProviderAuthHandler, id: string, { credentials }: StoredSignIn, next: OAuthCredentials) {
    // When the disk is full, the next attempt stores them: the service gives no others for the spent token.
    this.#unstored.set(id, { spentToken: credentials.refresh, next })
    const isStored = await this.#store.replace(id, credentials.refresh, next)
    this.#unstored.delete(id)
    if (isStored) return toKey(handler, { credentials: next }, true)
    const latest = await this.#store.read(id)
    return latest && toKey(handler, latest, false)
  }

  #findUnstored(id: string, spentToken: string): OAuthCredentials | undefined {
    const unstored = this.#unstored.get(id)
    return unstored?.spentToken === spentToken ? unstored.next : undefined
  }
}

interface Attempt {
  handler: ProviderAuthHandler
  id: string
  providerId: string
  /** What the caller has found stored. */
  seen: StoredSignIn
  isRefused: boolean
}

function toKey(handler: ProviderAuthHandler, { credentials }: StoredSignIn, refreshed: boolean): ProviderKey {
  const { access, accountId } = credentials
  return { apiKey: handler.formatAccessToken?.(access) || access, ...(accountId && { accountId }), refreshed }
}
