/*
 * Builds the fields of a session record that say where it works: one folder becomes both the
 * workspace root and the single entry of the roots, and a copy's worktreePath alone decides
 * between 'worktree' and 'shared'.
 */
import type { SessionRecord } from '../sessions/index.ts'

type SessionPlace = Pick<
  SessionRecord,
  'baseBranch' | 'branch' | 'workspaceIsolation' | 'workspaceRoot' | 'workspaceRoots' | 'worktreePath'
>

/** What a record says of where its agent works. */
export function placeSession(
  sessionId: string,
  folder: string,
  copy: Pick<SessionPlace, 'baseBranch' | 'branch' | 'worktreePath'> = {},
): SessionPlace {
  return {
    workspaceRoot: folder,
    workspaceRoots: [{ rootId: 'root', path: folder, owner: sessionId }],
    workspaceIsolation: copy.worktreePath === undefined ? 'shared' : 'worktree',
    worktreePath: copy.worktreePath,
    branch: copy.branch,
    baseBranch: copy.baseBranch,
  }
}
