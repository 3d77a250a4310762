import type { RunningTurns } from './runningTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionFences } from './sessionFences.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

interface Needs extends Pick<SessionServices, 'log' | 'sessionSurfaceRegistration'> {
  store: SessionStore
  changes: SessionChanges
  fences: SessionFences
  engines: SessionEngines
  turns: RunningTurns
}

/**
 * Ends the turns of processes that have died, and those of this one whose end could not be stored, as on a full disk. What
 * another process may be running is left alone.
 */
export function endOrphanedTurns(needs: Needs, state: 'idle' | 'interrupted'): void {
  const { store, fences, turns, log } = needs
  const ended = store
    .records()
    .filter((record) => record.state === 'running' || record.state === 'waiting_approval')
    .map(({ id }) => id)
    .filter((id) => !turns.get(id) && !fences.hasProducers(id))
    .filter((id) => endTurn(needs, id, state))
  if (ended.length > 0) log.warn({ sessionIds: ended }, 'turnos huérfanos marcados como interrumpidos')
}

function endTurn(
  { sessionSurfaceRegistration, engines, changes, log }: Needs,
  sessionId: string,
  state: 'idle' | 'interrupted',
): boolean {
  const end = () => changes.update(sessionId, () => ({ state, pendingApproval: false }))
  try {
    if (!engines.isStarted(sessionId)) return sessionSurfaceRegistration.engines.runIfEngineUnowned(sessionId, end)
    end()
    return true
  } catch (error) {
    log.warn({ err: error, sessionId }, 'no se pudieron revisar los turnos huérfanos')
    return false
  }
}
