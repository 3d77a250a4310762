import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { isActive } from './runRecord.ts'

/** How the sidebar shows a session, the most pressing first. */
const sidebarStatuses = [
  'waiting_approval',
  'error',
  'interrupted',
  'pending_review',
  'working',
  'done',
  'stopped',
] as const
export type SidebarStatus = (typeof sidebarStatuses)[number]

export function uiStatus(session: SessionSummary): SidebarStatus {
  const { state, pendingApproval, pendingReview, agentsAtWork, recovery } = session
  // A failed turn can be taken up again as well, but what counts is that it has failed.
  if (state === 'error') return state
  if (pendingApproval || state === 'waiting_approval') return 'waiting_approval'
  // A paused turn waits for the person until somebody resumes it.
  if (recovery?.status === 'paused' && state !== 'running') return 'waiting_approval'
  switch (state) {
    case 'running':
      return 'working'
    case 'interrupted':
      return state
    case 'idle':
    case 'completed':
      break
  }
  if (agentsAtWork) return 'working'
  if (pendingReview) return 'pending_review'
  return state === 'completed' ? 'done' : 'stopped'
}

/** How many of them the person would stop by deleting them. */
export function countAtWork(sessions: readonly SessionSummary[]): number {
  return sessions.filter(({ state, agentsAtWork }) => isActive(state) || agentsAtWork).length
}

/** What a closed group says of the sessions in it. */
export function mostPressing(sessions: readonly SessionSummary[]): SidebarStatus | undefined {
  const present = new Set(sessions.map(uiStatus))
  const quiet: readonly SidebarStatus[] = ['done', 'stopped']
  return sidebarStatuses.find((status) => present.has(status) && !quiet.includes(status))
}
