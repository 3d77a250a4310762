/*
 * Serves the git channels of a session and keeps the workspace states of local sessions up to
 * date. A handler turns the session id into a folder and leaves the work to a git helper. Commit
 * and discard run under the access of the session and then broadcast 'git-changed'. An event of
 * that kind, or a turn coming to rest, refreshes the state of the folder. The caller gets the
 * channels, settings, probes and session hook back, and has to call dispose to stop following
 * events.
 */
import {
  coAuthor,
  commitAuthorEmail,
  commitAuthorName,
  commitTemplate,
  gitChannels,
  isCoAuthored,
} from '@loomdesk/ipc/areas/git'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { localizedError, localizedText } from '@loomdesk/ipc'
import { moveToTrash } from '../files/index.ts'
import { LOCAL_DEVICE_ID, serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { commandAvailable, type DoctorProbe } from '../system/index.ts'
import { discardChanges } from './discardChanges.ts'
import { isWithoutRepository } from './git.ts'
import { commit, log } from './gitCommit.ts'
import { diff, listChanges, readChanges, readFirstChanges } from './gitDiff.ts'
import { COMMIT_HOOKS, listHooks } from './listHooks.ts'
import { listBranches } from './readHead.ts'
import { WorkspaceStates } from './workspaceStates.ts'
import { status } from './workspaceStatus.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'config' | 'onEvent'> {
  sessions: SessionManager
  /** The folders of the sidebar and of all sessions, archived ones included. */
  listKnownFolders(): string[]
  /** Moves files and folders to the trash, by their absolute paths. */
  moveToTrash?(paths: string[]): Promise<void>
}

/** Opens what shows people the changes in the folders of their sessions, and lets them commit or discard these. */
export function openGit({
  config,
  broadcast,
  onEvent,
  sessions,
  listKnownFolders,
  moveToTrash: trash = moveToTrash,
}: Needs) {
  // The records are fetched through a function, so that each call sees the sessions of that
  // moment.
  const states = new WorkspaceStates({ broadcast, listSessions: () => sessions.store.records() })
  const refresh = (sessionId: string) => {
    const { environmentId, workspaceRoot } = sessions.store.requireRecord(sessionId)
    // Sessions in other environments are passed over. The refresh is not awaited, so neither an
    // event nor the end of a turn waits for git.
    if (environmentId === 'local') void states.refresh(workspaceRoot)
  }
  const announce = (sessionId: string) => broadcast({ kind: 'git-changed', sessionId, payload: {} })
  const stopFollowing = onEvent(({ kind, sessionId }) => {
    if (kind === 'git-changed') refresh(sessionId)
  })
  const channels = serve(gitChannels, {
    'git:status': ({ sessionId }) =>
      status(sessions.resolveFolder(sessionId)).catch((error: unknown) => {
        // A folder without a repository is an ordinary case and answers null. Other failures still
        // reach the caller.
        if (isWithoutRepository(error)) return null
        throw error
      }),
    'git:changes': ({ sessionId }) => listChanges(sessions.resolveFolder(sessionId)),
    'git:changedLines': ({ sessionId, beginning }) =>
      (beginning ? readFirstChanges : readChanges)(sessions.resolveFolder(sessionId)),
    'git:diff': ({ sessionId, files }) => diff(sessions.resolveFolder(sessionId), files),
    'git:commitHooks': ({ sessionId }) => listHooks(sessions.resolveFolder(sessionId), COMMIT_HOOKS),
    'git:commit': ({ sessionId, message }) =>
      sessions.access.read(sessionId, async () => {
        const result = await commit(sessions.resolveFolder(sessionId), { message }, config)
        // Reached only when the commit went through, as a failed one throws before it.
        announce(sessionId)
        return result
      }),
    'git:discard': ({ sessionId }) =>
      sessions.access.change(sessionId, async () => {
        const folder = sessions.resolveFolder(sessionId)
        // Asked by folder and not by session, so a worker of another session in the same folder
        // blocks this as well. It comes before the first file is touched.
        if (sessions.activity.findWorker(folder)) {
          throw localizedError('An agent is working in this folder. Discard the changes after its turn.', 'git.working')
        }
        await discardChanges(folder, trash)
        announce(sessionId)
      }),
    'git:log': ({ sessionId, limit }) => log(sessions.resolveFolder(sessionId), limit),
    'git:branchesForPath': ({ projectPath }, { deviceId }) => {
      // Another device may name only a folder that is known already, while the local one may name
      // any. The comparison is exact: with "/work/app" known, "/work/app/" is refused.
      if (deviceId !== LOCAL_DEVICE_ID && !listKnownFolders().includes(projectPath)) {
        throw new Error(`No session of yours works in "${projectPath}".`)
      }
      return listBranches(projectPath)
    },
  })
  const sessionModule: SessionModule = { onTurnAtRest: refresh }
  return {
    settings: [commitAuthorName, commitAuthorEmail, isCoAuthored, coAuthor, commitTemplate],
    channels,
    sessionModule,
    probes,
    dispose: stopFollowing,
    markWorkspaces: (listed: readonly SessionSummary[]) => states.mark(listed),
  }
}

const probes: readonly DoctorProbe[] = [
  {
    id: 'git',
    async look() {
      const { ok, detail } = await commandAvailable('git', ['--version'])
      if (ok) return { state: 'ok', detail }
      // ENOENT means that the program was not found, which gets a text of its own. Other failures
      // show their detail as it came.
      return { state: 'error', detail: detail.includes('ENOENT') ? localizedText(detail, 'git.notInstalled') : detail }
    },
    cure: 'installGit',
  },
  {
    id: 'git-lfs',
    // A missing git-lfs counts as unsupported, where a missing git counts as an error.
    async look() {
      const { ok, detail } = await commandAvailable('git-lfs', ['version'])
      // Few repositories need it.
      return ok ? { state: 'ok', detail } : { state: 'unsupported', detail: localizedText(detail, 'doctor.withoutLfs') }
    },
    cure: 'installGitLfs',
  },
]
