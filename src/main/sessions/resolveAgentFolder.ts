import { findRootSession } from '@loomdesk/engine-shared'
import type { ApprovalGate } from '../approvals/index.ts'

interface Needs {
  approvals: Pick<ApprovalGate, 'findCopy'>
  sessions: { resolveFolder(sessionId: string): string }
}

/** Finds where a session's agent works. Those that it has called may have a copy of their own. */
export function resolveAgentFolder({ approvals, sessions }: Needs, sessionId: string): string {
  return approvals.findCopy(sessionId) ?? sessions.resolveFolder(findRootSession(sessionId))
}
