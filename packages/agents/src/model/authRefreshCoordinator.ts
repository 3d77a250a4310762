import { raceWithAbort } from '@loomdesk/engine-shared'

/** Renews the credentials of a provider. The signal is aborted when nobody waits for them any more. */
export type CredentialRefresh = (providerId: string, signal: AbortSignal) => Promise<unknown>

interface SharedRefresh {
  work: Promise<unknown>
  controller: AbortController
  waiting: number
}

/** Sees to it that sessions which need new credentials of one provider at the same time refresh them once. */
export class AuthRefreshCoordinator {
  readonly #inFlight = new Map<string, SharedRefresh>()

  get inFlightCount(): number {
    return this.#inFlight.size
  }

  /** Joins the refresh that is under way, or starts one. An abort ends only this caller's wait. */
  async refresh(providerId: string, refresh: CredentialRefresh, signal?: AbortSignal): Promise<unknown> {
    signal?.throwIfAborted()
    const shared = this.#inFlight.get(providerId) ?? this.#start(providerId, refresh)
    shared.waiting += 1
    try {
      return await raceWithAbort(shared.work, signal)
    } finally {
      shared.waiting -= 1
      if (shared.waiting === 0) {
        this.#forget(providerId, shared)
        shared.controller.abort()
      }
    }
  }

  #start(providerId: string, refresh: CredentialRefresh): SharedRefresh {
    const controller = new AbortController()
    const work = Promise.resolve().then(() => refresh(providerId, controller.signal))
    const shared = { work, controller, waiting: 0 }
    this.#inFlight.set(providerId, shared)
    return shared
  }

  #forget(providerId: string, shared: SharedRefresh): void {
    if (this.#inFlight.get(providerId) === shared) this.#inFlight.delete(providerId)
  }
}
