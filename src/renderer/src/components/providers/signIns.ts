import { formatError } from '@loomdesk/engine-shared/browser'
import type { DeviceSignIn, ProviderAccount, SignInProblem } from '@loomdesk/ipc/areas/provider'
import { parseLocalizedError } from '@loomdesk/ipc/page'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent, Refusal } from '../../ipc/index.ts'
import { SharedReading, Store, storePerKey } from '../../store/index.ts'

/** The account with which a person uses a subscription, by its provider. */
export const accountOf = storePerKey(
  (id) =>
    new SharedReading<ProviderAccount>({
      read: () => invoke('provider:oauthStatus', { id }),
      // The models are read after each sign-in.
      follow: (onChange) =>
        onEvent(({ kind, payload }) => {
          if (kind === 'provider-models-updated' && payload.providerId === id) onChange()
        }),
    }),
)

export function describeAccount({ connected, email }: ProviderAccount): string {
  if (!connected) return i18n.t('signIn.notSignedIn')
  return email ? i18n.t('signIn.signedInAs', { email }) : i18n.t('signIn.signedIn')
}

/** The provider to which the person has to sign in before a request that has failed can be made again. */
export function findWantedSignIn(failure: string): string | undefined {
  const { key, params } = parseLocalizedError(failure) ?? {}
  const problems: readonly SignInProblem[] = ['ended', 'missing', 'unreadable']
  const isWanted = problems.some((problem) => key === `signInProblem.${problem}`)
  return isWanted && typeof params?.providerId === 'string' ? params.providerId : undefined
}

type SignInState =
  | { kind: 'none' | 'browser' }
  /** Without a code until the service has given one. */
  | { kind: 'code'; code?: DeviceSignIn }
  | { kind: 'failed'; message: string }

/** A person signs in to a subscription. That goes on while they look at something else. */
class SignIn {
  readonly #id: string
  readonly #state = new Store<SignInState>({ kind: 'none' })
  readonly getState = this.#state.getState
  readonly subscribe = this.#state.subscribe
  /** What comes of an earlier one no longer counts. */
  #attempt: symbol | undefined

  constructor(id: string) {
    this.#id = id
  }

  /** Opens the browser. Answers whether the person has signed in there. */
  openBrowser(): Promise<boolean> {
    return this.#try({ kind: 'browser' }, () => invoke('provider:oauthLogin', { id: this.#id }))
  }

  /** Shows a code for another device. Answers whether the person has entered it. */
  showCode(): Promise<boolean> {
    const id = this.#id
    return this.#try({ kind: 'code' }, async (isCurrent) => {
      const code = await invoke('provider:deviceAuthStart', { id })
      const { loginId, intervalMs } = code
      if (isCurrent()) this.#state.set({ kind: 'code', code })
      while (isCurrent()) {
        const account = await invoke('provider:deviceAuthPoll', { id, loginId })
        if (account.connected) return account
        await new Promise((resolve) => setTimeout(resolve, intervalMs))
      }
      return undefined
    })
  }

  async cancel(): Promise<void> {
    this.#attempt = undefined
    this.#state.set({ kind: 'none' })
    await invoke('provider:deviceAuthCancel', { id: this.#id })
  }

  async #try(
    beginning: SignInState,
    work: (isCurrent: () => boolean) => Promise<ProviderAccount | undefined>,
  ): Promise<boolean> {
    const attempt = Symbol('sign-in')
    this.#attempt = attempt
    const isCurrent = () => this.#attempt === attempt
    this.#state.set(beginning)
    try {
      const account = await work(isCurrent)
      if (!account || !isCurrent()) return false
      accountOf(this.#id).publish(account)
      this.#state.set({ kind: 'none' })
      return true
    } catch (error) {
      if (isCurrent()) this.#state.set({ kind: 'failed', message: explain(error) })
      return false
    }
  }
}

export const signInOf = storePerKey((id) => new SignIn(id))

/** The service has names for what can go wrong with a code. */
function explain(error: unknown): string {
  const message = formatError(error)
  if (message.includes('CHATGPT_DEVICE_AUTH_DISABLED')) return i18n.t('signIn.codeDisabled')
  if (message.includes('CHATGPT_DEVICE_AUTH_EXPIRED')) return i18n.t('signIn.codeExpired')
  if (message.includes('CHATGPT_DEVICE_AUTH_')) return i18n.t('signIn.codeFailed')
  return error instanceof Refusal ? message : i18n.t('signIn.failed', { error: message })
}
