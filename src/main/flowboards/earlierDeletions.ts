/*
 * Walks the journals that lie in one folder per project and settles each in turn: conversation
 * first, then board, then the journal itself. Because the journal goes last, a step that throws
 * leaves it in place for another run.
 */
import { join } from 'node:path'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import {
  cleanupClaimSchema,
  isAbandoned,
  listFolder,
  readDurableRecord,
  removeDurableRecord,
  type SessionManager,
} from '../sessions/index.ts'

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log'> {
  sessions: Pick<SessionManager, 'endings' | 'store'>
  deleteBoard(projectId: string, flowboardId: string): Promise<void>
}

const JournalSchema = z.looseObject({
  version: z.literal(1),
  projectId: z.string(),
  flowboardId: z.string(),
  phase: z.enum(['intent', 'committed']),
  target: z.looseObject({
    projectPath: z.string(),
    workspaceRoot: z.string(),
    worktreePath: z.string().optional(),
  }),
  cleanupClaim: cleanupClaimSchema.optional(),
})

const NAME = 'Flowboard session deletion journal'

/**
 * Finishes the deletions that other versions have begun, which kept a journal of their own for each board. One that had not
 * removed the conversation yet is cancelled.
 */
export async function finishEarlierDeletions({ dataDir, log, sessions, deleteBoard }: Needs): Promise<void> {
  const folder = join(dataDir, 'flowboard-project-locks', 'flowboard-session-deletions')
  const paths = listFolder(folder).flatMap((projectId) =>
    listFolder(join(folder, projectId)).flatMap((name) =>
      name.endsWith('.json') ? join(folder, projectId, name) : [],
    ),
  )
  for (const path of paths.toSorted()) {
    try {
      const journal = readDurableRecord(path, NAME, JournalSchema)
      // A claim that is not abandoned still belongs to its holder, so that journal stays
      // untouched.
      if (!journal || (journal.cleanupClaim && !isAbandoned(journal.cleanupClaim))) continue
      const { projectId, flowboardId: sessionId, phase, target } = journal
      // An 'intent' whose conversation still exists skips this block and loses only its journal,
      // which cancels it. If the conversation is gone, the board must follow even at 'intent'.
      if (phase === 'committed' || !sessions.store.get(sessionId)) {
        const left = { ...target, sessionId, role: 'chat', removeWorktree: false }
        const { failures } = await sessions.endings.deleteSession(sessionId, false, left)
        // Failures come back as a value, so they are thrown here to keep the board and the
        // journal.
        if (failures.length > 0) throw new Error(failures.map(({ resource }) => resource).join(','))
        await deleteBoard(projectId, sessionId)
      }
      removeDurableRecord(path, journal)
    } catch (error) {
      // Caught per journal, so that one failure does not hold up the rest.
      log.error({ err: error, path }, 'failed to recover pending Flowboard session deletions')
    }
  }
}
