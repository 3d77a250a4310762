import { parseSquadTaskSubSessionId, parseSubSessionId } from '@loomdesk/engine-shared'

/** The chat that a session belongs to. People see and steer a delegated agent there, so it is judged and asked about there. */
export function findRootSession(sessionId: string): string {
  const subSession = parseSquadTaskSubSessionId(sessionId) ?? parseSubSessionId(sessionId)
  return subSession?.rootSessionId ?? sessionId
}
