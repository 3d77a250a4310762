/*
 * Keeps the list of sessions, the selection and the loading error as one immutable state that
 * changes through actions. A loaded list is merged with the rows already held, and a patch is
 * compared with its row, so that unchanged rows and states stay the same objects. Removing the
 * selected session also chooses its successor, in the same step.
 */
import type { SessionStateChange, SessionSummary } from '@loomdesk/ipc/areas/session'
import { isAutomationRun } from './isAutomationRun.ts'

export interface SessionsState {
  /** In the order of the main process. What the page adds stands first. */
  sessions: readonly SessionSummary[]
  selectedSessionId: string | null
  loaded: boolean
  /** Why the list could not be loaded. */
  error: string | null
}

export const initialSessionsState: SessionsState = { sessions: [], selectedSessionId: null, loaded: false, error: null }

export type SessionsAction =
  | { type: 'sessions/loaded'; sessions: readonly SessionSummary[] }
  | { type: 'sessions/failed'; error: string }
  | { type: 'session/added'; session: SessionSummary }
  | { type: 'session/selected'; sessionId: string | null }
  | { type: 'session/removed'; sessionId: string; nextSessionId?: string }
  | { type: 'session/statePatched'; sessionId: string; patch: SessionPatch; now: number }

/**
 * `state` takes its type from the change event because an event can also say `closed`, which
 * `patchRow` turns into a removal instead of storing it.
 */
type SessionPatch = Partial<Omit<SessionSummary, 'state'>> & Partial<Pick<SessionStateChange, 'state'>>

/** Rows that did not change keep their identity, and an action that changes nothing answers the same state. */
export function sessionsReducer(state: SessionsState, action: SessionsAction): SessionsState {
  switch (action.type) {
    case 'sessions/loaded':
      return load(state, action.sessions)
    case 'sessions/failed':
      return state.error === action.error ? state : { ...state, error: action.error }
    case 'session/added': {
      // Taking out a row with the same id first keeps ids unique when a session is added twice.
      const others = state.sessions.filter(({ id }) => id !== action.session.id)
      return { ...state, sessions: [action.session, ...others] }
    }
    case 'session/selected':
      // The id is not checked against the list here. The next load replaces one that is not
      // listed.
      return state.selectedSessionId === action.sessionId ? state : { ...state, selectedSessionId: action.sessionId }
    case 'session/removed':
      return remove(state, action.sessionId, action.nextSessionId)
    case 'session/statePatched':
      break
  }
  return patchRow(state, action.sessionId, action.patch, action.now)
}

/** The current session while it is listed, else the first that is not archived and no automation's. */
function resolveSelection(sessions: readonly SessionSummary[], current: string | null): string | null {
  if (current !== null && sessions.some(({ id }) => id === current)) return current
  return sessions.find((session) => !session.archived && !isAutomationRun(session))?.id ?? null
}

function load(state: SessionsState, loaded: readonly SessionSummary[]): SessionsState {
  const known = new Map(state.sessions.map((session) => [session.id, session]))
  const sessions = loaded.map((session) => {
    const previous = known.get(session.id)
    // The held row wins even if its `updatedAt` differs, because `isSameSession` leaves that field
    // out.
    return previous && isSameSession(previous, session) ? previous : session
  })
  const selectedSessionId = resolveSelection(sessions, state.selectedSessionId)
  // The comparison by index also notices a new order of the same rows. A first load is a change
  // even when the list is empty, since `loaded` must become true.
  const isUnchanged =
    state.loaded &&
    state.error === null &&
    selectedSessionId === state.selectedSessionId &&
    sessions.length === state.sessions.length &&
    sessions.every((session, index) => session === state.sessions[index])
  return isUnchanged ? state : { sessions, selectedSessionId, loaded: true, error: null }
}

function remove(state: SessionsState, sessionId: string, nextSessionId?: string): SessionsState {
  const sessions = state.sessions.filter(({ id }) => id !== sessionId)
  if (sessions.length === state.sessions.length) return state
  const selectedSessionId =
    state.selectedSessionId === sessionId
      ? (nextSessionId ?? resolveSelection(sessions, null))
      : state.selectedSessionId
  return { ...state, sessions, selectedSessionId }
}

function patchRow(state: SessionsState, sessionId: string, patch: SessionPatch, now: number): SessionsState {
  const { state: sessionState, ...fields } = patch
  if (sessionState === 'closed') return remove(state, sessionId)
  // An unlisted id gives index -1, no row and the same state. Without that exit, `with(-1, …)`
  // below would overwrite the last row.
  const index = state.sessions.findIndex(({ id }) => id === sessionId)
  const row = state.sessions[index]
  if (!row) return state
  // A change with its time tells all of the session: what it lacks has been taken away.
  const kept = fields.updatedAt === undefined ? row : ({ id: row.id } as SessionSummary)
  // `state` is spread only when present, as an undefined one would overwrite the row's own.
  const patched = { ...kept, ...fields, ...(sessionState && { state: sessionState }) }
  if (isSameSession(row, patched)) return state
  // Looking at a finished session does not move it up the list.
  const updatedAt = isSameSession({ ...row, pendingReview: false }, { ...patched, pendingReview: false })
    ? row.updatedAt
    : now
  // The row keeps its place. With the clock at 1000, a row from 500 that starts running gets 1000;
  // one that merely loses its review mark keeps 500.
  return { ...state, sessions: state.sessions.with(index, { ...patched, updatedAt }) }
}

function isSameSession(a: SessionSummary, b: SessionSummary): boolean {
  // Keys of both sides are needed: a field that only one of them has is a change, unless its value
  // is undefined.
  const keys = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof SessionSummary>
  keys.delete('updatedAt')
  return [...keys].every((key) => isSameValue(a[key], b[key]))
}

function isSameValue(a: unknown, b: unknown): boolean {
  const areObjects = typeof a === 'object' && a !== null && typeof b === 'object' && b !== null
  // Objects are compared by their JSON text, so the same fields in another order count as
  // different.
  return Object.is(a, b) || (areObjects && JSON.stringify(a) === JSON.stringify(b))
}
