import { formatError } from '@loomdesk/engine-shared'
import { localizedText } from '@loomdesk/ipc'
import type { RunStep, SessionAccess } from './access/sessionAccess.ts'
import { type CleanupClaim, endClaim, isAbandoned, takeClaim } from './cleanupClaim.ts'
import {
  type CommittedDeletion,
  type DeletionJournal,
  type DeletionTarget,
  listSessionDeletionJournals,
  readSessionDeletionJournal,
  removeSessionDeletionJournal,
  writeSessionDeletionJournal,
} from './deletionJournal.ts'
import { type CleanupResult, type DeletionFailure, SessionCleanup, type SessionCleanupNeeds } from './sessionCleanup.ts'
import type { SessionRecord } from './sessionRecord.ts'
import type { SessionStore } from './sessionStore.ts'

export interface SessionDeletionsNeeds extends SessionCleanupNeeds {
  store: SessionStore
  access: SessionAccess
  /** Whether this process's engine holds the session. */
  isEngineStarted(sessionId: string): boolean
}

export interface SessionDeletionReport extends CleanupResult {
  sessionId: string
}

/**
 * Deletes sessions with all that they have left anywhere. The journal of a deletion is written before anything changes
 * and removed when nothing is left; whatever interrupts it, the next attempt or the next start goes on from there.
 */
export class SessionDeletions {
  readonly #needs: SessionDeletionsNeeds
  readonly #cleanup: SessionCleanup

  constructor(needs: SessionDeletionsNeeds) {
    this.#needs = needs
    this.#cleanup = new SessionCleanup(needs)
  }

  /**
   * The session is gone when this resolves, also with failures: they say what is left to be removed, by a repeated call
   * or at the next start. An unknown session has been deleted already, unless the caller knows that something is left of it.
   */
  deleteSession(sessionId: string, removeWorktree = false, left?: DeletionTarget): Promise<SessionDeletionReport> {
    return this.#needs.access.remove(sessionId, async (runStep) => {
      const begun = await this.#readCommitted(sessionId, runStep)
      if (begun) return this.#finish(begun, runStep)
      const committed = await runStep(
        () => this.#commit(sessionId, removeWorktree) ?? (left && this.#markCommitted(left)),
      )
      if (!committed) return { sessionId, deleted: [], failures: [] }
      const report = await this.#finish(committed, runStep)
      return { ...report, deleted: ['session_record', ...report.deleted] }
    })
  }

  /** Removes the folder of a session that has neither a record nor a journal. */
  deleteOrphan(sessionId: string): Promise<CleanupResult> {
    return this.#needs.access.remove(sessionId, () => this.#cleanup.deleteOrphan(sessionId))
  }

  /** Call it once at start-up, before anybody can use a session. It never fails. */
  async recoverDeletionJournalsOnStartup(): Promise<void> {
    try {
      await this.recoverPendingSessionDeletions()
    } catch (error) {
      this.#needs.log.error({ err: error }, 'failed to recover pending session deletions')
    }
  }

  /** Finishes every deletion that was interrupted, and fails afterwards when some could not be finished. */
  async recoverPendingSessionDeletions(): Promise<void> {
    const unfinished: string[] = []
    for (const { target } of listSessionDeletionJournals(this.#needs.dataDir)) {
      const { sessionId } = target
      try {
        const { failures } = await this.#needs.access.remove(sessionId, async (runStep) => {
          const committed = await this.#readCommitted(sessionId, runStep)
          return committed ? this.#finish(committed, runStep) : { failures: [] }
        })
        if (failures.length > 0) unfinished.push(`${sessionId}: ${failures.map(({ resource }) => resource).join(',')}`)
      } catch (error) {
        unfinished.push(`${sessionId}: ${formatError(error)}`)
      }
    }
    if (unfinished.length > 0) throw new Error(`Pending session deletion recovery failed: ${unfinished.join('; ')}`)
  }

  /** Removes the record, after which the session is gone for every process. Answers nothing for an unknown session. */
  #commit(sessionId: string, removeWorktree: boolean): CommittedDeletion | undefined {
    const { store, dataDir } = this.#needs
    store.refreshSessionsFromDisk(true)
    const record = store.rawRecord(sessionId)
    if (!record) return undefined
    const target = this.#sessionDeletionTarget(record, removeWorktree)
    const intent: DeletionJournal = { version: 1, phase: 'intent', target }
    writeSessionDeletionJournal(dataDir, intent)
    try {
      store.remove(sessionId)
    } catch (error) {
      if (store.sessionExistsDurably(sessionId)) removeSessionDeletionJournal(dataDir, intent)
      throw error
    }
    return this.#markCommitted(target)
  }

  #sessionDeletionTarget(record: SessionRecord, removeWorktree: boolean): DeletionTarget {
    const { id, projectId, planId, projectPath, workspaceRoot, worktreePath } = record
    // Journals know no boards, which are among what the parts of the application have to remove.
    const role = record.role === 'flowboard' ? 'chat' : record.role
    const engineCleanupPending = this.#needs.isEngineStarted(id) || undefined
    return {
      sessionId: id,
      role,
      projectId,
      planId,
      projectPath,
      workspaceRoot,
      worktreePath,
      removeWorktree,
      engineCleanupPending,
      targets: this.#listTargets(record, removeWorktree),
    }
  }

  #listTargets(record: SessionRecord, removeWorktree: boolean): DeletionTarget['targets'] {
    const removals = this.#needs.modules.flatMap(({ removal }) => removal ?? [])
    const targets = removals.flatMap(({ name, listTargets }): [string, string[]][] =>
      listTargets ? [[name, [...listTargets(record, { removeWorktree })]]] : [],
    )
    return targets.length > 0 ? Object.fromEntries(targets) : undefined
  }

  #markCommitted(target: DeletionTarget): CommittedDeletion {
    const committed: CommittedDeletion = { version: 1, phase: 'committed', target }
    writeSessionDeletionJournal(this.#needs.dataDir, committed)
    return committed
  }

  /**
   * The journal of a deletion that has to be finished. One that was interrupted before the record was removed is
   * cancelled: the session keeps everything.
   */
  async #readCommitted(sessionId: string, runStep: RunStep): Promise<CommittedDeletion | undefined> {
    const { store, dataDir } = this.#needs
    const begun = readSessionDeletionJournal(dataDir, sessionId)
    if (begun?.phase !== 'intent') return begun
    return runStep(() => {
      const journal = readSessionDeletionJournal(dataDir, sessionId)
      if (journal?.phase !== 'intent') return journal
      if (!store.sessionExistsDurably(sessionId)) return this.#markCommitted(journal.target)
      removeSessionDeletionJournal(dataDir, journal)
      return undefined
    })
  }

  async #finish({ target }: CommittedDeletion, runStep: RunStep): Promise<SessionDeletionReport> {
    const { sessionId } = target
    const claim = await runStep(() => this.#claimSessionDeletion(sessionId))
    if (claim === 'finished') return { sessionId, deleted: [], failures: [] }
    if (claim === 'taken') {
      const message = `Another LoomDesk process is still cleaning up session ${sessionId}.`
      const error = localizedText(message, 'sessionRefusal.beingDeleted')
      return { sessionId, deleted: [], failures: [{ resource: 'session_files', error }] }
    }
    const result = await this.#cleanup.cleanupPendingSession(target)
    try {
      const finished = await runStep(() => this.#finishSessionDeletionClaim(sessionId, claim, result.failures))
      // The claim keeps others away. A process that is killed here leaves not even a lock of the session.
      if (finished) removeSessionDeletionJournal(this.#needs.dataDir, finished)
    } finally {
      endClaim(claim)
    }
    return { sessionId, ...result }
  }

  #claimSessionDeletion(sessionId: string): CleanupClaim | 'finished' | 'taken' {
    const { dataDir } = this.#needs
    const journal = readSessionDeletionJournal(dataDir, sessionId)
    if (journal?.phase !== 'committed') return 'finished'
    if (journal.cleanupClaim && !isAbandoned(journal.cleanupClaim)) return 'taken'
    const claim = takeClaim()
    try {
      writeSessionDeletionJournal(dataDir, { ...journal, cleanupClaim: claim })
    } catch (error) {
      endClaim(claim)
      throw error
    }
    return claim
  }

  /** Answers the journal that can go, when nothing is left to be removed. */
  #finishSessionDeletionClaim(
    sessionId: string,
    claim: CleanupClaim,
    failures: readonly DeletionFailure[],
  ): DeletionJournal | undefined {
    const { dataDir } = this.#needs
    const journal = readSessionDeletionJournal(dataDir, sessionId)
    if (journal && journal.cleanupClaim?.token !== claim.token) {
      throw new Error(`Session ${sessionId} deletion cleanup claim was lost.`)
    }
    if (failures.length === 0) return journal
    if (journal) writeSessionDeletionJournal(dataDir, { ...journal, cleanupClaim: undefined })
    return undefined
  }
}
