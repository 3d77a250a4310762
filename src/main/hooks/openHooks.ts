/*
 * Connects the hook engine to sessions, confirmations and the window's channels. One lifecycle
 * serves both sides: the extension of each session runs hooks through it, and the channels list,
 * read and confirm them. Both describe where hooks apply as a place, made by placeOf from a
 * session record.
 */
import { createHookExtension, DeferredHookMessages, HookLifecycle, type HookPlace } from '@loomdesk/engine-core/hooks'
import { resolveHooksConfigSearchPaths } from '@loomdesk/engine-core/instructions'
import { hookChannels } from '@loomdesk/ipc/areas/hook'
import { stripInternalUserNotes } from '../../shared/internalUserNotes.ts'
import type { ApprovalGate } from '../approvals/index.ts'
import type { Confirmations } from '../confirmations/index.ts'
import { serve } from '../ipc/index.ts'
import { toEngineLogger } from '../platform/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule, SessionRecord } from '../sessions/index.ts'
import { isSafeModeComponentIsolated } from '../system/index.ts'

interface Needs extends ServiceBase {
  confirmations: Confirmations
  sessions: Pick<SessionManager, 'store'>
  approvals: Pick<ApprovalGate, 'findCopy'>
}

/** Opens the programs that people and their projects have run at certain points of an agent's work. */
export function openHooks({ sessions, approvals, confirmations, ...base }: Needs) {
  const logger = toEngineLogger(base.log)
  const lifecycle = new HookLifecycle({
    ...base,
    logger,
    // Asked through a function, so a later change of safe mode counts without opening the hooks
    // again.
    isIsolated: () => isSafeModeComponentIsolated(base.config, 'project'),
    isConfirmed: (hook) => confirmations.has(hook),
  })
  // Shared by the extensions of all sessions, which each pass their own session id.
  const messages = new DeferredHookMessages()

  // A session id wins over a folder. A folder alone serves as both project and workspace; with
  // neither, there is no place.
  const toPlace = ({ sessionId, folder }: { sessionId?: string | undefined; folder?: string | undefined }) => {
    if (sessionId !== undefined) return placeOf(sessions.store.requireRecord(sessionId))
    return folder === undefined ? undefined : { projectPath: folder, workspaceRoot: folder }
  }

  const sessionModule: SessionModule = {
    extensions: (sessionId) => [
      createHookExtension({
        lifecycle,
        messages,
        sessionId,
        logger,
        now: base.now,
        stripNotes: stripInternalUserNotes,
        getPlace(agentSessionId = sessionId) {
          const session = sessions.store.rawRecord(sessionId)
          // Agents of a deleted session may still be ending.
          if (!session) return undefined
          // The record is that of the session, but the copy is looked up by the agent's own id.
          // Only workspaceRoot changes, so an agent in a copy keeps the projectPath of its
          // session.
          return placeOf({ ...session, workspaceRoot: approvals.findCopy(agentSessionId) ?? session.workspaceRoot })
        },
      }),
    ],
    // Closing for another reason keeps what the lifecycle knows of the session.
    close: (sessionId, reason) => (reason === 'deleted' ? lifecycle.forget(sessionId) : undefined),
    dispose: () => lifecycle.dispose(),
  }
  return {
    sessionModule,
    channels: serve(hookChannels, {
      'hook:list': (place) =>
        lifecycle
          .list(toPlace(place))
          .map(({ project, ...hook }) => ({ ...hook, ofProject: project !== undefined, disabled: false })),
      'hook:read': ({ path, ...place }) => lifecycle.read(toPlace(place), path),
      'hook:trust': ({ path, sha256, trusted, ...place }) =>
        confirmations.set(lifecycle.findBrought(toPlace(place), path, sha256, trusted), trusted),
      'hook:runs': ({ sessionId, limit }) => {
        // Called only for its check of the id, since the result is not used.
        sessions.store.requireRecord(sessionId)
        return lifecycle.listRuns(sessionId, limit)
      },
    }),
    // What lies there runs with the very next step of an agent.
    guards: (workspacePath: string) =>
      resolveHooksConfigSearchPaths({ homeDir: base.homeDir, workspacePath }).map(({ path }) => ({ path })),
  }
}

/** What lies on another machine cannot run here. */
function placeOf({ environmentId, projectPath, workspaceRoot }: SessionRecord): HookPlace | undefined {
  return environmentId === 'local' ? { projectPath, workspaceRoot } : undefined
}
