/*
 * Connects the checkpoint engine to the sessions of the application and serves the channels for
 * listing, restoring and rewinding. The engine reaches sessions through the callbacks given here,
 * and one of them refuses while files are in use. Work that puts files back runs through a wrapper
 * that translates its errors and then announces that the folder may have changed. The session
 * module ties the same instance to the extension of each session, to cut turns and to the removal
 * of a session.
 */
import { CheckpointError, Checkpoints, createCheckpointExtension } from '@loomdesk/engine-core/checkpoints'
import { localizedError } from '@loomdesk/ipc'
import { checkpointChannels, rewindChannels } from '@loomdesk/ipc/areas/checkpoint'
import { serve } from '../ipc/index.ts'
import { toEngineLogger } from '../platform/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'

interface Needs extends ServiceBase {
  sessions: SessionManager
}

/** Opens what lets people take back what an agent has done. */
export function openCheckpoints(needs: Needs) {
  const { dataDir, log, now, sessions } = needs
  const checkpoints = new Checkpoints({
    dataDir,
    logger: toEngineLogger(log),
    now,
    // The engine starts later.
    get engine() {
      // Read anew on each access. A plain property would keep whatever stood here while the object
      // was being built.
      return sessions.engine.engine
    },
    sessions: {
      isKnown: (sessionId) => sessions.store.get(sessionId) !== null,
      resolveFolder: (sessionId) => sessions.resolveFolder(sessionId),
      readMessages: (sessionId) => sessions.transcripts.readMessages(sessionId),
      cutConversation: (sessionId, messageId) => sessions.cutConversation(sessionId, messageId),
      change: (sessionId, work) => sessions.access.change(sessionId, work),
      requireRest: (sessionId) => requireRest(sessions, sessionId),
    },
  })
  const announceAfter = async <T>(sessionId: string, work: Promise<T>): Promise<T> => {
    try {
      // The await matters: without it, the finally block would announce the change while files are
      // still being put back.
      return await translateProblem(work)
    } finally {
      // A rewind that has failed may have restored files, too.
      needs.broadcast({ kind: 'git-changed', sessionId, payload: {} })
    }
  }
  const sessionModule: SessionModule = {
    extensions: (sessionId) => [createCheckpointExtension(checkpoints, sessionId)],
    onTurnCut: (sessionId) => checkpoints.noteTurnEnd(sessionId),
    removal: {
      name: 'checkpoints',
      // A copy may be gone, and what was kept for it lies in the project's repository.
      listTargets: ({ id, workspaceRoot, projectPath }) => [id, ...new Set([workspaceRoot, projectPath])],
      // Relies on the order of listTargets: the id first, then the folders. Where workspace and
      // project are the same folder, the set leaves one, so the targets are two and not three.
      remove: ([sessionId = '', ...folders]) => checkpoints.delete(sessionId, folders),
    },
  }
  return {
    sessionModule,
    channels: {
      ...serve(checkpointChannels, {
        'checkpoint:list': ({ sessionId }) => translateProblem(checkpoints.list(sessionId)),
        'checkpoint:restore': ({ sessionId, checkpointRunCount }) =>
          announceAfter(sessionId, checkpoints.restore(sessionId, checkpointRunCount)),
      }),
      ...serve(rewindChannels, {
        'rewind:preview': (input) =>
          translateProblem(checkpoints.previewRewind(input.sessionId, input.checkpointRunCount)),
        'rewind:apply': ({ sessionId, checkpointRunCount }) =>
          announceAfter(sessionId, checkpoints.rewind(sessionId, checkpointRunCount)),
        'rewind:pendingCheck': ({ sessionId }) => checkpoints.findPendingRewind(sessionId),
        'rewind:resolvePending': async ({ sessionId, action }) => {
          // Resuming writes files and is announced like a rewind. Discarding answers null and
          // announces nothing.
          if (action === 'resume') return announceAfter(sessionId, checkpoints.resumePendingRewind(sessionId))
          checkpoints.discardPendingRewind(sessionId)
          return null
        },
      }),
    },
    dispose: () => checkpoints.settle(),
  }
}

/**
 * Throws to refuse and returns nothing when files may be put back. The session's own state is
 * checked before that of others in its folder.
 */
function requireRest({ activity, resolveFolder, store }: SessionManager, sessionId: string): void {
  // An agent in the background would go on writing into the files that are put back.
  if (activity.isBusy(sessionId)) {
    throw localizedError('The agent is working. Its files can be put back after the turn.', 'checkpoints.working')
  }
  if (store.requireRecord(sessionId).archived) {
    throw localizedError('Restore this archived session first.', 'sessionRefusal.archived')
  }
  // Asks by folder and not by session, since another session may work in the same one. Without a
  // worker, the empty object leaves the title undefined.
  const { title } = activity.findWorker(resolveFolder(sessionId)) ?? {}
  if (title !== undefined) {
    throw localizedError(`The agent of "${title}" is working with these files.`, 'checkpoints.inUse', { title })
  }
}

/** Lets people read in their language why their files cannot be put back. */
async function translateProblem<T>(work: Promise<T>): Promise<T> {
  try {
    // Awaited here so that a rejection lands in the catch below. Returned bare, the promise would
    // carry its error past it.
    return await work
  } catch (error) {
    if (!(error instanceof CheckpointError)) throw error
    throw localizedError(error.message, `checkpoints.${error.code}`, undefined, error)
  }
}
