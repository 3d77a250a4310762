/*
 * Builds complete session objects for tests, so that a test names just the fields it is about.
 * Both builders write their defaults first and spread the caller's fields last, which lets the
 * caller override them.
 */
import type { SessionSnapshot, SessionSummary } from '@loomdesk/ipc/areas/session'

/** A session at rest, called by its id. */
export function sessionOf(id: string, fields: Partial<SessionSummary> = {}): SessionSummary {
  return {
    id,
    kind: 'session',
    title: id,
    role: 'chat',
    projectPath: '/work',
    environmentId: 'local',
    workspaceRoot: '/work',
    mode: 'ask',
    state: 'idle',
    pendingApproval: false,
    archived: false,
    spentUsd: 0,
    planEscalation: true,
    fastMode: false,
    ultraMode: false,
    raridAzevu: false,
    lifecycleRevision: 0,
    updatedAt: 1,
    ...fields,
  }
}

/** What the main process knows of a session in which nothing has happened yet. */
export function snapshotOf(session: SessionSummary, active: Partial<SessionSnapshot['active']> = {}): SessionSnapshot {
  // Overrides reach `active` alone. Its state is not taken from the session, so a running session
  // needs `state: 'running'` here as well.
  return {
    session,
    isFolderGone: false,
    messages: [],
    turns: [],
    notices: [],
    compactions: [],
    active: {
      state: 'idle',
      status: 'idle',
      pendingApproval: false,
      queued: 0,
      queue: [],
      archived: false,
      compacting: false,
      approvals: [],
      questions: [],
      eventNumber: 0,
      ...active,
    },
  }
}
