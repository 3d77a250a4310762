import { AsyncLocalStorage } from 'node:async_hooks'
import { join } from 'node:path'
import { assertSafeSessionId } from '@loomdesk/engine-shared'
import { withFileLock } from '@loomdesk/engine-shared/storage'

export interface SessionScopesNeeds {
  dataDir: string
  /** Called with each lock taken, so that the records show what other processes did under it. */
  refreshSessionsFromDisk(): void
}

/**
 * One lock a session, across all processes: whoever holds it alone decides on what the session belongs to, and whether
 * it exists. Hold it for reads and writes of files, never while an engine, a person or the network is waited for.
 *
 * Locks are taken in this order: scopes by ascending session id, then that of `sessions.json`, which only the store
 * takes. Local fences (`SessionFences`) come before any of them.
 */
export class SessionScopes {
  readonly #needs: SessionScopesNeeds
  readonly #held = new AsyncLocalStorage<readonly HeldScope[]>()

  constructor(needs: SessionScopesNeeds) {
    this.#needs = needs
  }

  /** Runs at once when the calling code holds the scope already. */
  withSessionScopeTransaction<T>(sessionId: string, operation: () => T | Promise<T>): Promise<T> {
    return this.withSessionScopeTransactions([sessionId], operation)
  }

  async withSessionScopeTransactions<T>(sessionIds: readonly string[], operation: () => T | Promise<T>): Promise<T> {
    const held = this.#heldIds()
    const pending = [...new Set(sessionIds)].filter((id) => !held.includes(id)).toSorted()
    const highest = held.toSorted().at(-1)
    if (highest !== undefined && pending.some((id) => id < highest)) {
      // Another chain that takes them in order could wait for this one for ever, and this one for it.
      throw new Error(`Cannot acquire session locks out of order (${highest} before ${pending.join(', ')}).`)
    }
    return this.#withScopes(pending, operation)
  }

  async #withScopes<T>([sessionId, ...others]: readonly string[], operation: () => T | Promise<T>): Promise<T> {
    if (sessionId === undefined) return operation()
    return withFileLock(this.#sessionScopePath(sessionId), async () => {
      const scope: HeldScope = { sessionId, isHeld: true }
      try {
        return await this.#held.run([...(this.#held.getStore() ?? []), scope], () => {
          this.#needs.refreshSessionsFromDisk()
          return this.#withScopes(others, operation)
        })
      } finally {
        scope.isHeld = false
      }
    })
  }

  #heldIds(): string[] {
    return (this.#held.getStore() ?? []).filter(({ isHeld }) => isHeld).map(({ sessionId }) => sessionId)
  }

  #sessionScopePath(sessionId: string): string {
    return join(this.#needs.dataDir, 'session-scopes', assertSafeSessionId(sessionId))
  }
}

/** Work that an operation leaves behind still finds it in its context, but no longer held. */
interface HeldScope {
  readonly sessionId: string
  isHeld: boolean
}
