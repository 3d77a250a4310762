import type { SessionDeletions } from './sessionDeletions.ts'
import type { SessionFences } from './sessionFences.ts'
import type { SessionScopes } from './sessionScopes.ts'
import type { SessionStore } from './sessionStore.ts'

/**
 * Lets another service write data of a session, such as an uploaded file. No process deletes the session meanwhile, and
 * a session that is gone or about to go refuses.
 */
export function withSessionDataMutation<T>(
  {
    fences,
    scopes,
    store,
    deletions,
  }: {
    fences: SessionFences
    scopes: SessionScopes
    store: SessionStore
    deletions: SessionDeletions
  },
  sessionId: string,
  operation: () => T | Promise<T>,
): Promise<T> {
  return fences.whileProducing(sessionId, () =>
    scopes.withSessionScopeTransaction(sessionId, () => {
      store.refreshSessionsFromDisk(true)
      store.requireRecord(sessionId)
      deletions.assertNoDeletionPending(sessionId)
      return operation()
    }),
  )
}
