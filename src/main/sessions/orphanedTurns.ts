import type { SessionAccess } from './access/sessionAccess.ts'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionEngines } from './sessionEngines.ts'
import { isActive } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

interface Needs extends Pick<SessionServices, 'approvals' | 'log'> {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  engines: SessionEngines
  turns: RunningTurns
}

/**
 * Ends the turns of processes that have died, and those of this one whose end could not be stored, as on a full disk. What
 * another process may be running is left alone. Answers the sessions whose process has died.
 */
export function endOrphanedTurns(needs: Needs): string[] {
  const { store, turns, approvals, log } = needs
  const ended = store
    .records()
    .filter(({ state: shown, pendingApproval }) => isActive(shown) || pendingApproval)
    .map(({ id }) => id)
    // A person may be asked about something while no turn runs.
    .filter((id) => !turns.get(id) && approvals.requests.list(id).length === 0)
    .filter((id) => endTurn(needs, id))
  if (ended.length > 0) log.warn({ sessionIds: ended }, 'turnos huérfanos marcados como interrumpidos')
  return ended.filter((id) => store.rawRecord(id)?.hasUnrecordedTurn)
}

function endTurn({ access, changes, engines, log }: Needs, sessionId: string): boolean {
  const state = engines.isStarted(sessionId) ? 'idle' : 'interrupted'
  try {
    return access.changeIfFree(sessionId, () =>
      changes.update(sessionId, ({ state: shown, pendingReview, updatedAt }) => ({
        ...(isActive(shown) && { state, pendingReview: pendingReview || state === 'interrupted' }),
        ...(isActive(shown) && state === 'interrupted' && { hasUnrecordedTurn: true }),
        pendingApproval: false,
        updatedAt,
      })),
    )
  } catch (error) {
    log.warn({ err: error, sessionId }, 'no se pudieron revisar los turnos huérfanos')
    return false
  }
}
