import { assertSafePathSegment } from '../paths/index.ts'

export class SessionNotFoundError extends Error {
  override name = 'SessionNotFoundError'
  readonly code = 'session_not_found'
  readonly sessionId: string

  constructor(sessionId: string) {
    super(`Session not found: ${sessionId}`)
    this.sessionId = sessionId
  }
}

/** A new id that begins with the prefix. Its milliseconds let ids be sorted by creation. */
export function createSessionId(prefix = ''): string {
  return `${prefix}${Date.now()}_${crypto.randomUUID().slice(-12)}`
}

/** Session ids name folders and files. Answers the trimmed id, and throws when it could lead to another place. */
export function assertSafeSessionId(sessionId: string): string {
  return assertSafePathSegment(sessionId, 'sessionId')
}
