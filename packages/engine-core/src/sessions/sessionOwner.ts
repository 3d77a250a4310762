import {
  getProcessStartIdentity,
  isLegacyProcessOwnerAlive,
  isProcessOwnerAlive,
} from '@loomdesk/engine-shared/storage'
import type { SessionRow } from './sessionRow.ts'
import type { SessionMetadata } from './types.ts'

let ownIdentity: string | undefined

/** Names this run of this process. */
export function getOwnProcessIdentity(): string | undefined {
  return (ownIdentity ??= getProcessStartIdentity(process.pid))
}

/**
 * Tells whether the process that runs a session still lives. Asking the operating system can take a second, so this
 * process does not ask about itself, and others are looked up once: make a new check for each sweep.
 */
export function createOwnerCheck(): (session: SessionRow) => boolean {
  const answers = new Map<string, boolean>()
  return ({ pid, processIdentity, updatedAt }) => {
    if (pid === process.pid && processIdentity !== undefined && processIdentity === getOwnProcessIdentity()) return true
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

/** What the metadata of a session says whose process is gone. */
export function describeDeath(pid: number, detectedAt: string): SessionMetadata {
  return {
    terminal_marker: 'The process that ran the session is gone.',
    terminal_marker_at: detectedAt,
    terminal_marker_pid: pid,
    terminal_marker_source: 'session_reconciliation',
  }
}
