import { join } from 'node:path'
import { assertSafeSessionId } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { cleanupClaimSchema } from './cleanupClaim.ts'
import { listFolder, readDurableRecord, removeDurableRecord, writeDurableRecord } from './durableRecord.ts'

const targetSchema = z.looseObject({
  sessionId: z.string(),
  role: z.string().refine((role) => role !== 'flowboard'),
  projectId: z.string().optional(),
  planId: z.string().optional(),
  projectPath: z.string(),
  workspaceRoot: z.string(),
  worktreePath: z.string().optional(),
  removeWorktree: z.boolean(),
  engineCleanupPending: z.literal(true).optional(),
  /** What each part of the application has to remove, by its name. */
  targets: z.record(z.string(), z.array(z.string())).optional(),
})

/** All that is needed to remove what a session has left, when its record is gone. */
export type DeletionTarget = z.infer<typeof targetSchema>

const journalFields = { version: z.literal(1), target: targetSchema }
const journalSchema = z.discriminatedUnion('phase', [
  /** The deletion was decided, but `sessions.json` may still hold the session. */
  z.looseObject({ ...journalFields, phase: z.literal('intent'), cleanupClaim: z.undefined().optional() }),
  /** The session is gone for everybody. What it has left is to be removed, again and again until all is. */
  z.looseObject({ ...journalFields, phase: z.literal('committed'), cleanupClaim: cleanupClaimSchema.optional() }),
])

/** One deletion that has begun and not ended. */
export type DeletionJournal = z.infer<typeof journalSchema>
export type CommittedDeletion = Extract<DeletionJournal, { phase: 'committed' }>

const NAME = 'Session deletion journal'

export function readSessionDeletionJournal(dataDir: string, sessionId: string): DeletionJournal | undefined {
  const schema = journalSchema.refine(({ target }) => target.sessionId === sessionId)
  return readDurableRecord(journalPath(dataDir, sessionId), NAME, schema)
}

export function writeSessionDeletionJournal(dataDir: string, journal: DeletionJournal): void {
  writeDurableRecord(journalPath(dataDir, journal.target.sessionId), journal)
}

export function removeSessionDeletionJournal(dataDir: string, journal: DeletionJournal): void {
  removeDurableRecord(journalPath(dataDir, journal.target.sessionId), journal)
}

/** One damaged journal fails the call. */
export function listSessionDeletionJournals(dataDir: string): DeletionJournal[] {
  return listFolder(join(dataDir, FOLDER))
    .filter((name) => name.endsWith('.json'))
    .toSorted()
    .map((name) => {
      const journal = readSessionDeletionJournal(dataDir, name.slice(0, -'.json'.length))
      if (!journal) throw new Error(`${NAME} disappeared: ${name}`)
      return journal
    })
}

const FOLDER = 'session-deletions'

function journalPath(dataDir: string, sessionId: string): string {
  return join(dataDir, FOLDER, `${assertSafeSessionId(sessionId)}.json`)
}
