import type { EmbeddedView } from '@loomdesk/desktop-shell'

/** A request that its server or a proxy answers only with a name and a password. */
export interface SignInRequest {
  requestId: string
  sessionId: string
  frameId: string
  resourceType: string
  authChallenge: { origin: string }
}

export interface Credentials {
  name: string
  password: string
}

/** The requests of a page that wait until the person signs in. */
export class SignIns {
  readonly #view: EmbeddedView
  #waiting: SignInRequest[] = []

  constructor(view: EmbeddedView) {
    this.#view = view
  }

  /** Who asks the person now. */
  get origin(): string | undefined {
    return this.#waiting[0]?.authChallenge.origin
  }

  add(request: SignInRequest): void {
    this.#waiting.push(request)
  }

  /** Answers all that the same server has asked. Without credentials it sends what it has for strangers. */
  answer(origin: string, credentials?: Credentials): void {
    const isAsked = ({ authChallenge }: SignInRequest) => authChallenge.origin === origin
    for (const request of this.#waiting.filter(isAsked)) this.#send(request, credentials)
    this.#waiting = this.#waiting.filter((request) => !isAsked(request))
  }

  refuseAll(): void {
    for (const request of this.#waiting.splice(0)) this.#send(request)
  }

  #send({ requestId, sessionId }: SignInRequest, credentials?: Credentials): void {
    const authChallengeResponse = credentials
      ? { response: 'ProvideCredentials', username: credentials.name, password: credentials.password }
      : { response: 'CancelAuth' }
    // The page may have left already.
    this.#view.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }, sessionId).catch(() => {})
  }
}
