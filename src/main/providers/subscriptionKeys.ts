import { join } from 'node:path'
import {
  findRefreshFailure,
  type OAuthCredentials,
  OAuthReauthRequiredError,
  OAuthTokenManager,
} from '@loomdesk/engine-llms'
import { localizedText } from '@loomdesk/ipc'
import type { ProviderAccount, SignInProblem } from '@loomdesk/ipc/areas/provider'
import { engineIdForRecord } from './modelServices.ts'
import type { ProviderRecord } from './providerRecord.ts'

/** Chooses the credentials to store. A new sign-in does not read the stored ones, which may be unreadable. */
export type ChooseSignIn = (readStored: () => OAuthCredentials | undefined) => OAuthCredentials | undefined

interface Needs {
  dataDir: string
  getSignIn(id: string): OAuthCredentials | undefined
  changeSignIn(id: string, choose: ChooseSignIn): Promise<boolean>
}

type Subscription = Pick<ProviderRecord, 'id' | 'name' | 'type'>

/** The subscription cannot be used until the person signs in, for the first time or anew. */
class SignInRequiredError extends Error {
  override readonly name = 'SignInRequiredError'
  /** What a service says to a key that it does not know. */
  readonly status = 401

  constructor(message: string, problem: SignInProblem, { id, name }: Subscription, options?: ErrorOptions) {
    super(localizedText(message, `signInProblem.${problem}`, { name, providerId: id }), options)
  }
}

/** Has the key for each request to a subscription, and keeps people signed in meanwhile. */
export class SubscriptionKeys {
  readonly #needs: Needs
  readonly #manager: OAuthTokenManager
  /** The refresh tokens that the services no longer take, by provider. */
  readonly #ended = new Map<string, string | undefined>()

  constructor(needs: Needs) {
    const { dataDir, getSignIn, changeSignIn } = needs
    this.#needs = needs
    this.#manager = new OAuthTokenManager({
      store: {
        read(id) {
          const credentials = getSignIn(id)
          return credentials && { credentials }
        },
        replace: (id, spentToken, next) =>
          changeSignIn(id, (readStored) => (readStored()?.refresh === spentToken ? next : undefined)),
        refreshLockPath: (id) => join(dataDir, `sign-in-${encodeURIComponent(id)}`),
      },
    })
  }

  /** Answers a key other than the refused one. Fails with a `SignInRequiredError` when only the person can help. */
  async resolve(provider: Subscription, refusedKey?: string): Promise<string> {
    const { id, name } = provider
    this.#readSignIn(provider)
    try {
      const request = { providerId: engineIdForRecord(provider), storageId: id, refusedKey }
      const key = await this.#manager.resolveProviderApiKey(request)
      if (key) return key.apiKey
    } catch (error) {
      if (!(error instanceof OAuthReauthRequiredError)) throw findRefreshFailure(error)
      this.#ended.set(id, this.#needs.getSignIn(id)?.refresh)
      const message = `The "${name}" session expired — sign in again to load its models.`
      throw new SignInRequiredError(message, 'ended', provider, { cause: error })
    }
    const message = `"${name}" is not signed in — connect the ChatGPT subscription before loading its models.`
    throw new SignInRequiredError(message, 'missing', provider)
  }

  getAccount(provider: Subscription): ProviderAccount {
    const { email, refresh } = this.#readSignIn(provider) ?? {}
    return { connected: refresh !== undefined && this.#ended.get(provider.id) !== refresh, email }
  }

  /**
   * Fails with a `SignInRequiredError` for credentials that cannot be decrypted, as when the data comes from another
   * computer.
   */
  #readSignIn(provider: Subscription): OAuthCredentials | undefined {
    try {
      return this.#needs.getSignIn(provider.id)
    } catch (error) {
      const message = `The sign-in to "${provider.name}" cannot be read — sign in again.`
      throw new SignInRequiredError(message, 'unreadable', provider, { cause: error })
    }
  }

  /** Waits for running refreshes. One that is cut off would have spent its token and stored no new one. */
  settle(): Promise<void> {
    return this.#manager.settle()
  }
}
