import type { SessionExtension } from '@loomdesk/engine-core'
import { checkpointChannels, rewindChannels } from '@loomdesk/ipc/areas/checkpoint'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { Checkpoints } from './checkpoints.ts'

interface Needs extends ServiceBase {
  sessions: SessionManager
}

/** Opens what lets people take back what an agent has done. */
export function openCheckpoints(needs: Needs) {
  const checkpoints = new Checkpoints(needs)
  const announceAfter = async <T>(sessionId: string, work: Promise<T>): Promise<T> => {
    try {
      return await work
    } finally {
      // Also one that has failed may have put files back.
      needs.broadcast({ kind: 'git-changed', sessionId, payload: {} })
    }
  }
  const sessionModule: SessionModule = {
    extensions: (sessionId) => [followRuns(checkpoints, sessionId)],
    onTurnCut: (sessionId) => checkpoints.noteTurnEnd(sessionId),
    removal: {
      name: 'checkpoints',
      // A copy may be gone, and what was kept for it lies in the project's repository.
      listTargets: ({ id, workspaceRoot, projectPath }) => [id, ...new Set([workspaceRoot, projectPath])],
      remove: ([sessionId = '', ...folders]) => checkpoints.delete(sessionId, folders),
    },
  }
  return {
    sessionModule,
    channels: {
      ...serve(checkpointChannels, {
        'checkpoint:list': ({ sessionId }) => checkpoints.list(sessionId),
        'checkpoint:restore': ({ sessionId, checkpointRunCount }) =>
          announceAfter(sessionId, checkpoints.restore(sessionId, checkpointRunCount)),
      }),
      ...serve(rewindChannels, {
        'rewind:preview': (input) => checkpoints.previewRewind(input.sessionId, input.checkpointRunCount),
        'rewind:apply': ({ sessionId, checkpointRunCount }) =>
          announceAfter(sessionId, checkpoints.rewind(sessionId, checkpointRunCount)),
        'rewind:pendingCheck': ({ sessionId }) => checkpoints.findPendingRewind(sessionId),
        'rewind:resolvePending': async ({ sessionId, action }) => {
          if (action === 'resume') return announceAfter(sessionId, checkpoints.resumePendingRewind(sessionId))
          checkpoints.discardPendingRewind(sessionId)
          return null
        },
      }),
    },
    dispose: () => checkpoints.settle(),
  }
}

/** The agent need not wait for a checkpoint until it changes something. */
function followRuns(checkpoints: Checkpoints, sessionId: string): SessionExtension {
  let taken = Promise.resolve()
  let mayHaveChangedFiles = false
  return {
    name: 'checkpoints',
    hooks: {
      async beforeRun({ snapshot }) {
        if (snapshot.parentAgentId) return
        mayHaveChangedFiles = false
        taken = checkpoints.take(sessionId)
      },
      async beforeTool({ input, isReadOnly, toolCall }) {
        if (isReadOnly) return
        mayHaveChangedFiles = true
        await taken
        await checkpoints.keepIgnored(sessionId, toolCall.toolName, input)
      },
      async afterRun({ snapshot }) {
        // A person may change a file as soon as the turn has ended.
        if (mayHaveChangedFiles && !snapshot.parentAgentId) await checkpoints.noteTurnEnd(sessionId)
      },
    },
  }
}
