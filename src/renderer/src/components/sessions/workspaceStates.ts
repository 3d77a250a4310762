import type { WorkspaceState } from '@loomdesk/ipc/areas/session'

/** Whether something in a session's folder is not committed, by the session's id. It is only told when somebody asks. */
export const workspaceStates = new Map<string, WorkspaceState>()
