import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { FolderStore } from '../folders/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionDraft } from './sessionCreation.ts'
import type { SessionManager } from './sessionManager.ts'

export interface NewSessionNeeds extends Pick<ServiceBase, 'broadcast'> {
  sessions: SessionManager
  folders: FolderStore
  /** Fails for a project that the signed-in account may not work with. */
  requireProjectAccess?(projectId: string, surface: string): Promise<void>
  /** Makes a session with a copy of its project. */
  createInWorktree?(input: SessionDraft): Promise<SessionSummary>
  /** Has a new session go on with the conversation of another one. */
  takeOver(sessionId: string, create: (id: string) => Promise<SessionSummary>): Promise<SessionSummary>
}

/** Makes a session for a person or an agent, with all that belongs to it. */
export async function openNewSession(needs: NewSessionNeeds, input: SessionDraft): Promise<SessionSummary> {
  const { sessions, folders, broadcast, requireProjectAccess, createInWorktree, takeOver } = needs
  if (input.createWorktree && !createInWorktree) {
    throw new Error('Cannot create a worktree: no worktree manager configured.')
  }
  if (input.projectId !== undefined) {
    if (!requireProjectAccess) throw new Error('Session project access requires the project service.')
    await requireProjectAccess(input.projectId, 'Session')
  }
  const create = async (fields: SessionDraft) =>
    (await (fields.createWorktree ? createInWorktree?.(fields) : undefined)) ?? sessions.creation.createSession(fields)
  const { transitionFromSessionId: source } = input
  const session = await (source === undefined
    ? create(input)
    : takeOver(source, (sessionId) => create({ ...input, sessionId })))
  // No session lives in a folder that the sidebar does not show.
  await folders.show(input.projectPath)
  broadcast({ kind: 'folders-updated', payload: { folderPath: input.projectPath } })
  return session
}
