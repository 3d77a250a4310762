import { hookChannels } from '@loomdesk/ipc/areas/hook'
import type { ApprovalGate } from '../approvals/index.ts'
import type { Confirmations } from '../confirmations/index.ts'
import { resolveHooksConfigSearchPaths } from '../instructions/index.ts'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule, SessionRecord } from '../sessions/index.ts'
import { createHookConfigFileHooks, DeferredHookMessages } from './agentHooks.ts'
import { HookLifecycle, type HookPlace } from './hookLifecycle.ts'

interface Needs extends ServiceBase {
  confirmations: Confirmations
  sessions: Pick<SessionManager, 'store'>
  approvals: Pick<ApprovalGate, 'findCopy'>
}

/** Opens the programs that people and their projects have run at certain points of an agent's work. */
export function openHooks({ sessions, approvals, ...base }: Needs) {
  const lifecycle = new HookLifecycle(base)
  const messages = new DeferredHookMessages()

  const toPlace = ({ sessionId, folder }: { sessionId?: string | undefined; folder?: string | undefined }) => {
    if (sessionId !== undefined) return placeOf(sessions.store.requireRecord(sessionId))
    return folder === undefined ? undefined : { projectPath: folder, workspaceRoot: folder }
  }

  const sessionModule: SessionModule = {
    extensions: (sessionId) => [
      {
        name: 'tarvo-hooks',
        hooks: createHookConfigFileHooks({
          ...base,
          lifecycle,
          messages,
          sessionId,
          getPlace(agentSessionId = sessionId) {
            const session = sessions.store.rawRecord(sessionId)
            // Its agents end behind its deletion.
            if (!session) return undefined
            return placeOf({ ...session, workspaceRoot: approvals.findCopy(agentSessionId) ?? session.workspaceRoot })
          },
        }),
      },
    ],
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
      'hook:trust': ({ path, sha256, trusted, ...place }) => lifecycle.trust(toPlace(place), path, sha256, trusted),
      'hook:runs': ({ sessionId, limit }) => {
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
