import { join } from 'node:path'
import { assertSafePathSegment } from '@loomdesk/engine-shared'
import { withFileLockSync } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import { z } from 'zod'
import {
  cleanupClaimSchema,
  listFolder,
  readDurableRecord,
  removeDurableRecord,
  writeDurableRecord,
} from '../../sessions/index.ts'

const id = z.string().min(1)

const targetSchema = z.looseObject({
  sessionId: id,
  role: z.string(),
  projectId: id,
  projectPath: z.string(),
  workspaceRoot: z.string(),
  worktreePath: z.string().optional(),
  removeWorktree: z.boolean().optional(),
  cleanupCompleted: z.boolean().optional(),
})

const journalFields = {
  version: z.literal(1),
  projectId: id,
  startedAt: z.number(),
  /** The account that deletes the project. To others, the service answers as if there were none. */
  accountId: id.optional(),
  /** The sessions whose copies go with all their work: the person has chosen so. */
  removeWorktreesOf: z.array(id).optional(),
  /** The project's folder on this computer, whose artifacts go. Nobody else knows it once the project is gone. */
  artifactsFolder: id.optional(),
}
const journalSchema = z.discriminatedUnion('phase', [
  /** The account service may still have the project. */
  z.looseObject({ ...journalFields, phase: z.literal('intent'), remoteClaim: cleanupClaimSchema.optional() }),
  /** The project is gone for everybody. What it has left here is to be removed, again and again until all is. */
  z.looseObject({
    ...journalFields,
    phase: z.literal('remote_deleted'),
    remoteClaim: z.undefined().optional(),
    pendingSessions: z.array(targetSchema).optional(),
  }),
])

const tombstoneSchema = z.looseObject({
  version: z.literal(1),
  projectId: id,
  deletedAt: z.number(),
  sessionIds: z.array(id).optional(),
})

/** One deletion that has begun and not ended. */
export type ProjectDeletionJournal = z.infer<typeof journalSchema>
/** A session that goes with its project. */
export type CleanupTarget = z.infer<typeof targetSchema>
/** What stays of a deleted project, so that nothing can bring it back. */
type ProjectTombstone = z.infer<typeof tombstoneSchema>

const JOURNAL = 'Flowboard project deletion journal'
const JOURNAL_SUFFIX = '.deletion.json'

/**
 * Says for all processes which projects are being deleted, and lets nothing new begin in them. A record that cannot be read
 * closes its project.
 */
export class ProjectDeletionJournals {
  readonly #folder: string

  constructor(dataDir: string) {
    this.#folder = join(dataDir, 'flowboard-project-locks')
  }

  /**
   * Runs what gives the project something new, such as a session. The project's deletion cannot begin meanwhile. Take
   * the locks of sessions first.
   */
  withProjectTransaction<T>(projectId: string, operation: () => T, { allowProjectDeletion = false } = {}): T {
    return withFileLockSync(this.#pathOf(projectId, '.canonical-pair-transaction'), () => {
      if (!allowProjectDeletion) this.assertProjectNotDeleting(projectId)
      return operation()
    })
  }

  /**
   * Call it before you change what the project has already. A deletion that begins meanwhile still finds the change.
   */
  assertProjectNotDeleting(projectId: string): void {
    if (this.readTombstone(projectId)) {
      const message = `Project ${projectId} was deleted and cannot receive new local sessions or Flowboards.`
      throw refusal(message, 'projectDeleted')
    }
    const journal = this.read(projectId)
    if (!journal) return
    const message = `Project ${projectId} deletion is pending (${journal.phase}). Retry the project deletion before changing its Flowboards.`
    throw refusal(message, 'projectBeingDeleted')
  }

  /** Call it before an agent of the project begins to work. */
  assertSessionProjectIsOperable(projectId: string, sessionId: string): void {
    if (this.readTombstone(projectId)) {
      throw refusal(`Project ${projectId} was deleted; session ${sessionId} cannot run.`, 'projectDeleted')
    }
    const journal = this.read(projectId)
    if (!journal) return
    throw refusal(
      `Project ${projectId} deletion is pending (${journal.phase}); session ${sessionId} cannot run until cleanup finishes.`,
      'projectBeingDeleted',
    )
  }

  /** Whether the session goes with its project, and nothing can keep it any more. */
  isGoing(projectId: string, sessionId: string): boolean {
    const journal = this.read(projectId)
    if (journal?.phase !== 'remote_deleted') return false
    return journal.pendingSessions?.some((target) => target.sessionId === sessionId) === true
  }

  read(projectId: string): ProjectDeletionJournal | undefined {
    const schema = journalSchema.refine((journal) => journal.projectId === projectId)
    return readDurableRecord(this.#pathOf(projectId, JOURNAL_SUFFIX), JOURNAL, schema)
  }

  /** Call this and what follows inside a transaction that allows the deletion. */
  write<Journal extends ProjectDeletionJournal>(journal: Journal): Journal {
    writeDurableRecord(this.#pathOf(journal.projectId, JOURNAL_SUFFIX), journal)
    return journal
  }

  remove(journal: ProjectDeletionJournal): void {
    removeDurableRecord(this.#pathOf(journal.projectId, JOURNAL_SUFFIX), journal)
  }

  readTombstone(projectId: string): ProjectTombstone | undefined {
    const schema = tombstoneSchema.refine((tombstone) => tombstone.projectId === projectId)
    return readDurableRecord(this.#pathOf(projectId, '.deleted.json'), 'Deleted project tombstone', schema)
  }

  writeTombstone(tombstone: ProjectTombstone): void {
    writeDurableRecord(this.#pathOf(tombstone.projectId, '.deleted.json'), tombstone)
  }

  /** The projects whose deletion has begun and not ended. */
  listProjectDeletions(): string[] {
    return listFolder(this.#folder)
      .filter((name) => name.endsWith(JOURNAL_SUFFIX))
      .toSorted()
      .map((name) => name.slice(0, -JOURNAL_SUFFIX.length))
  }

  #pathOf(projectId: string, suffix: string): string {
    return join(this.#folder, `${assertSafePathSegment(projectId, 'projectId')}${suffix}`)
  }
}

function refusal(message: string, reason: 'projectBeingDeleted' | 'projectDeleted'): Error {
  return localizedError(message, `sessionRefusal.${reason}`)
}
