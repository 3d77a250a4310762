/*
 * Builds a session summary from fixed defaults, an idle local chat; the given fields are spread
 * last and so replace any default.
 */
import type { SessionSummary } from '@loomdesk/ipc'

export function sessionOf(id: string, fields: Partial<SessionSummary> = {}): SessionSummary {
  return {
    id,
    kind: 'session',
    title: 'Fix the login',
    role: 'chat',
    projectPath: '/code/website',
    environmentId: 'local',
    workspaceRoot: '/code/website',
    state: 'idle',
    pendingApproval: false,
    archived: false,
    lifecycleRevision: 1,
    updatedAt: 1,
    mode: 'ask',
    spentUsd: 0,
    ...fields,
  }
}
