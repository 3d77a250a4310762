/**
 * Delegated agents work in sessions of their own. The id alone tells which chat such a session belongs to:
 *
 *     <root>__<agent>                       a sub-agent
 *     <root>__squadtask__<agent>__<task>    one task of a squad member
 *
 * Neither a root nor a task contains "__".
 */
const SEPARATOR = '__'
const SQUAD_TASK_MARKER = '__squadtask__'

export interface SubSession {
  rootSessionId: string
  agentId: string
}

export interface SquadTaskSession extends SubSession {
  squadTaskId: string
}

export function makeSubSessionId(rootSessionId: string, agentId: string): string {
  return rootSessionId + SEPARATOR + agentId
}

/** Each call is a new task. */
export function makeSquadTaskSubSessionId(rootSessionId: string, agentId: string): string {
  return rootSessionId + SQUAD_TASK_MARKER + agentId + SEPARATOR + crypto.randomUUID()
}

/** Null for the id of a chat and of a squad's task. */
export function parseSubSessionId(sessionId: string): SubSession | null {
  if (parseSquadTaskSubSessionId(sessionId)) return null
  const [rootSessionId, agentId] = splitAt(sessionId, sessionId.indexOf(SEPARATOR), SEPARATOR)
  return rootSessionId && agentId ? { rootSessionId, agentId } : null
}

export function parseSquadTaskSubSessionId(sessionId: string): SquadTaskSession | null {
  const [rootSessionId, rest] = splitAt(sessionId, sessionId.indexOf(SQUAD_TASK_MARKER), SQUAD_TASK_MARKER)
  const [agentId, squadTaskId] = splitAt(rest, rest.lastIndexOf(SEPARATOR), SEPARATOR)
  return rootSessionId && agentId && squadTaskId ? { rootSessionId, agentId, squadTaskId } : null
}

/** The chat that a session belongs to: a chat itself, or that for which a delegated agent works. */
export function findRootSession(sessionId: string): string {
  return (parseSquadTaskSubSessionId(sessionId) ?? parseSubSessionId(sessionId))?.rootSessionId ?? sessionId
}

function splitAt(text: string, index: number, separator: string): [string, string] {
  return index < 0 ? ['', ''] : [text.slice(0, index), text.slice(index + separator.length)]
}
