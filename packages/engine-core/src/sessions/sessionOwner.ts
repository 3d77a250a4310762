import {
  getCurrentProcessIdentity,
  isLegacyProcessOwnerAlive,
  isProcessOwnerAlive,
} from '@loomdesk/engine-shared/storage'
import type { SessionRow } from './sessionRow.ts'
import type { SessionMetadata } from './types.ts'

/**
 * Tells whether the process that runs a session still lives. Asking the operating system can take a second, so this
 * process does not ask about itself, and others are looked up once: make a new check for each sweep.
 */
export function createOwnerCheck(): (session: SessionRow) => boolean {
  const answers = new Map<string, boolean>()
  return ({ pid, processIdentity, updatedAt }) => {
    if (pid === process.pid && processIdentity !== undefined && processIdentity === getCurrentProcessIdentity())
      return true
    const key = `${pid} ${processIdentity ?? updatedAt}`
    const answer =
      answers.get(key) ??
      (processIdentity === undefined
        ? isLegacyProcessOwnerAlive({ pid, at: Date.parse(updatedAt) })
        : isProcessOwnerAlive({ pid, processIdentity }))
    answers.set(key, answer)
    return answer
  }
}

export const STALE_REASON = 'The process that ran the session is gone.'
export const STALE_SOURCE = 'session_reconciliation'

/** A session that has ended with the process that ran it. */
export interface DeadSession {
  sessionId: string
  pid: number
  /** When it was noticed, as ISO 8601. */
  at: string
  reason: string
  source: string
}

/** The metadata by which a dead session is known. */
export function markDeath({ pid, at, reason, source }: DeadSession): SessionMetadata {
  return {
    terminal_marker: reason,
    terminal_marker_at: at,
    terminal_marker_pid: pid,
    terminal_marker_source: source,
  }
}
