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

/** Ends the turns of processes that have died. Those that another process may be running are left alone. */
export function endOrphanedTurns(needs: Needs, state: 'idle' | 'interrupted'): string[] {
  const { store, fences, engines, turns, log } = needs
  const ended = store
    .records()
    .filter((record) => record.state === 'running' || record.state === 'waiting_approval')
    .map(({ id }) => id)
    .filter((id) => !engines.isStarted(id) && !turns.get(id) && !fences.hasProducers(id))
    .filter((id) => endIfUnowned(needs, id, state))
  if (ended.length > 0) log.warn({ sessionIds: ended }, 'turnos huérfanos marcados como interrumpidos')
  return ended
}

function endIfUnowned(
  { sessionSurfaceRegistration, changes, log }: Needs,
  sessionId: string,
  state: 'idle' | 'interrupted',
): boolean {
  try {
    return sessionSurfaceRegistration.engines.runIfEngineUnowned(sessionId, () =>
      changes.update(sessionId, () => ({ state, pendingApproval: false })),
    )
  } catch (error) {
    log.warn({ err: error, sessionId }, 'no se pudieron revisar los turnos huérfanos')
    return false
  }
}
