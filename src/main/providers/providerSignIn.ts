/*
 * Runs the two ways of signing in to a subscription and hands the resulting credentials to the
 * store. Either way begins by registering an attempt, which replaces an earlier one for the same
 * provider, and ends by removing it. The attempt's abort signal carries cancellation through the
 * network calls and up to the moment of storing. The code on another device needs a start and then
 * repeated polls that name the same `loginId`.
 */
import { randomUUID } from 'node:crypto'
import {
  type CodexDeviceAuth,
  createOAuthClientCallbacks,
  loginOpenAICodex,
  type OAuthCredentials,
  OAuthSignInError,
  pollOpenAICodexDeviceAuth,
  startOpenAICodexDeviceAuth,
} from '@loomdesk/engine-llms'
import { localizedError } from '@loomdesk/ipc'
import type { DeviceSignIn, ProviderAccount, SignInProblem } from '@loomdesk/ipc/areas/provider'
import { explainOutage } from './explainOutage.ts'
import type { ProviderRecord } from './providerRecord.ts'
import type { ProviderStore } from './providerStore.ts'

/** The name by which the interface knows that another code is needed. */
const EXPIRED = 'CHATGPT_DEVICE_AUTH_EXPIRED'

interface Needs {
  providers: ProviderStore
  /** Shows a web address in the person's own browser. */
  openExternal(url: string): Promise<void>
  /** The provider's models can be read now. */
  onSignedIn(id: string): void
  /** Milliseconds since the epoch. */
  now(): number
}

interface Attempt {
  loginId: string
  controller: AbortController
  /**
   * Set once the service has issued a code; a browser sign-in never has it.
   */
  device?: {
    auth: CodexDeviceAuth
    expiry: NodeJS.Timeout
    nextPollAt: number
    polling?: Promise<ProviderAccount>
  }
}

/** Lets people sign in to their subscriptions, in the browser or with a code on another device. */
export class ProviderSignIn {
  readonly #needs: Needs
  /** The attempts by provider. A new one ends the one before. */
  readonly #attempts = new Map<string, Attempt>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers as whom the person is signed in. */
  getAccount(id: string): ProviderAccount {
    return this.#needs.providers.subscriptions.getAccount(this.#requireSubscription(id))
  }

  /** Resolves when the person has signed in in the browser. */
  async oauthLogin(id: string): Promise<ProviderAccount> {
    const { loginId, controller } = this.#begin(id)
    const callbacks = createOAuthClientCallbacks({
      openUrl: (url) => this.#needs.openExternal(url),
      // Without a browser the login would wait for an answer that cannot come, so it is aborted
      // with the reason.
      onOpenUrlError: ({ error }) => controller.abort(describeProblem('no-browser', error)),
    })
    try {
      const credentials = await loginOpenAICodex(callbacks, { signal: controller.signal })
      return await this.#finish(id, controller.signal, credentials)
    } catch (error) {
      throw explain(error)
    } finally {
      // Naming the `loginId` matters: a replaced login also ends here, and must not cancel its
      // successor.
      this.cancel(id, loginId)
    }
  }

  async deviceAuthStart(id: string): Promise<DeviceSignIn> {
    const attempt = this.#begin(id)
    const { loginId, controller } = attempt
    try {
      const auth = await startOpenAICodexDeviceAuth(controller.signal)
      // The attempt may have been cancelled while the code was fetched. Going on would set a timer
      // that `cancel` can no longer find. The timer itself is unreferenced, so it does not keep
      // the process alive.
      controller.signal.throwIfAborted()
      const { userCode, verificationUrl, intervalMs, expiresAt } = auth
      const expiry = setTimeout(
        () => this.cancel(id, loginId, new Error(EXPIRED)),
        expiresAt - this.#needs.now(),
      ).unref()
      attempt.device = { auth, expiry, nextPollAt: this.#needs.now() + intervalMs }
      return { loginId, userCode, verificationUrl, intervalMs, expiresAt }
    } catch (error) {
      this.cancel(id, loginId)
      throw explain(error)
    }
  }

  /** Asks the service whether the person has entered the code, but not more often than it wants. */
  deviceAuthPoll(id: string, loginId: string): Promise<ProviderAccount> {
    const attempt = this.#attempts.get(id)
    const device = attempt?.loginId === loginId ? attempt.device : undefined
    if (!attempt || !device) throw new Error(EXPIRED)
    // Calls that overlap share one request.
    if (device.polling) return device.polling
    const now = this.#needs.now()
    if (now < device.nextPollAt) return Promise.resolve({ connected: false })
    // Counted from the start of the request. With an interval of 5,000 ms, a poll at 10,000 allows
    // the next at 15,000, and a call at 12,000 is told "not connected" at once.
    device.nextPollAt = now + device.auth.intervalMs
    device.polling = this.#poll(id, attempt, device.auth).finally(() => (device.polling = undefined))
    return device.polling
  }

  /** Ends the sign-in that is under way. With a `loginId`, it ends only that one. */
  cancel(id: string, loginId?: string, reason?: Error): void {
    const attempt = this.#attempts.get(id)
    // A `loginId` that is out of date is ignored, as is a provider without an attempt.
    if (!attempt || (loginId !== undefined && attempt.loginId !== loginId)) return
    clearTimeout(attempt.device?.expiry)
    // Removed before the abort, so that whatever the abort sets off finds the attempt gone.
    this.#attempts.delete(id)
    attempt.controller.abort(reason)
  }

  dispose(): void {
    for (const id of this.#attempts.keys()) this.cancel(id)
  }

  #begin(id: string): Attempt {
    this.#requireSubscription(id)
    // Follows the check of the provider, so a request for an unsuitable one leaves a running
    // attempt alone.
    this.cancel(id, undefined, describeProblem('replaced'))
    const attempt = { loginId: randomUUID(), controller: new AbortController() }
    this.#attempts.set(id, attempt)
    return attempt
  }

  async #poll(id: string, { loginId, controller }: Attempt, auth: CodexDeviceAuth): Promise<ProviderAccount> {
    try {
      const credentials = await pollOpenAICodexDeviceAuth(auth, controller.signal)
      // An attempt that was cancelled during the request fails, even if no credentials came back.
      controller.signal.throwIfAborted()
      // The person has not entered the code yet. The attempt stays open for the next poll, whereas
      // success and any error end it.
      if (!credentials) return { connected: false }
      const account = await this.#finish(id, controller.signal, credentials)
      this.cancel(id, loginId)
      return account
    } catch (error) {
      this.cancel(id, loginId)
      throw explain(error)
    }
  }

  async #finish(id: string, signal: AbortSignal, credentials: OAuthCredentials): Promise<ProviderAccount> {
    const { providers, onSignedIn } = this.#needs
    // The signal is checked inside the callback, when the store asks for the credentials, so an
    // attempt cancelled while waiting for the store saves nothing.
    const isStored = await providers.changeSignIn(id, () => {
      signal.throwIfAborted()
      return credentials
    })
    // The provider was removed or replaced meanwhile.
    if (!isStored) this.#requireSubscription(id)
    onSignedIn(id)
    return { connected: true, email: credentials.email }
  }

  #requireSubscription(id: string): ProviderRecord {
    const record = this.#needs.providers.requireRecord(id)
    if (record.authMode !== 'oauth-native') throw new Error(`Nobody signs in to the provider "${record.name}".`)
    return record
  }
}

const MESSAGES: Record<OAuthSignInError['code'] | 'no-browser', string> = {
  declined: 'The sign-in was declined in the browser.',
  'no-browser': 'The browser could not be opened.',
  'ports-taken': 'Other programs use the ports to which the browser comes back.',
  replaced: 'A later sign-in has taken the place of this one.',
  'timed-out': 'The browser sign-in did not complete automatically — close this and try again.',
  'unusable-answer': 'The browser sign-in did not complete automatically — close this and try again.',
}

/**
 * Sign-in errors get their message by code; anything else is treated as a possible outage.
 */
function explain(error: unknown): unknown {
  return error instanceof OAuthSignInError ? describeProblem(error.code, error) : explainOutage(error)
}

/**
 * The problem also forms the translation key: "declined" gives "signInProblem.declined", with the
 * English text beside it.
 */
function describeProblem(problem: keyof typeof MESSAGES & SignInProblem, cause?: unknown): Error {
  return localizedError(MESSAGES[problem], `signInProblem.${problem}`, undefined, cause)
}
