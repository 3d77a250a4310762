import { formatError } from '@loomdesk/engine-shared'
import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import type { ServiceBase } from '../../service/index.ts'
import {
  type CleanupClaim,
  endClaim,
  isAbandoned,
  isAtWork,
  type SessionManager,
  takeClaim,
} from '../../sessions/index.ts'
import type { ProjectRemoval } from '../../world/index.ts'
import type { CleanupTarget, ProjectDeletionJournal, ProjectDeletionJournals } from './projectDeletionJournal.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log' | 'now'> {
  journals: ProjectDeletionJournals
  sessions: {
    endings: Pick<SessionManager['endings'], 'deleteSession'>
    store: Pick<SessionManager['store'], 'records' | 'refreshSessionsFromDisk'>
  }
  /** The account that is signed in. */
  resolveAccountId(): string | undefined
  /** Notes what the removals have to know of the project, and answers what only the account service can tell. */
  prepare(projectId: string): Promise<{ ok: true; projectPath?: string | undefined } | RemoteFailure>
  /** Deletes the project on the account service. */
  deleteRemote(projectId: string): Promise<RemoteAnswer>
  /** Lists what is removed, in this order, when the project's sessions are gone. */
  listRemovals(): readonly ProjectRemoval[]
  /** Moves the artifacts in a folder that belong to the project to the trash, and answers how many there were. */
  trashArtifacts(projectId: string, projectPath: string): Promise<number>
}

type RemoteFailure = { ok: false; error: ProjectFailure }
type RemoteAnswer = { ok: true } | RemoteFailure

type DeletionResult =
  | { ok: true; deletedSessionIds: string[]; trashedArtifacts?: number; artifactsTrashError?: string }
  /** A deletion that is pending goes on with the next attempt, or the next start. The project may be gone already. */
  | { ok: false; error: ProjectFailure; deletionPending?: boolean }

/** After these nobody knows whether the project was deleted. */
const UNCERTAIN: readonly ProjectFailure[] = ['offline', 'server_error']

/**
 * Deletes projects with all that they have left on this computer. The journal of a deletion is written before the account
 * service is asked and removed when nothing is left; whatever interrupts it, the next attempt or the next start goes on from
 * there. Nothing new begins in the project meanwhile.
 */
export class ProjectDeletions {
  readonly #needs: Needs
  readonly #running = new Map<string, Promise<DeletionResult>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers the sessions that are gone with it. After a refusal of the account service everything is as before. */
  deleteProjectWithSessions(projectId: string, removeWorktreesOf: readonly string[] = []): Promise<DeletionResult> {
    return this.#runOnce(projectId, removeWorktreesOf)
  }

  /** Finishes every deletion that was interrupted, and fails afterwards when some could not be finished. */
  async recoverPendingProjectDeletions(): Promise<void> {
    const unfinished: string[] = []
    for (const projectId of this.#needs.journals.listProjectDeletions()) {
      try {
        const result = await this.#runOnce(projectId)
        if (!result.ok && result.deletionPending) unfinished.push(`${projectId}: ${result.error}`)
      } catch (error) {
        unfinished.push(`${projectId}: ${formatError(error)}`)
      }
    }
    if (unfinished.length > 0) throw new Error(`Pending project deletion recovery failed: ${unfinished.join('; ')}`)
  }

  /**
   * Joins a deletion that is running. Without `removeWorktreesOf`, the choice of a person, it only finishes an earlier
   * one.
   */
  #runOnce(projectId: string, removeWorktreesOf?: readonly string[]): Promise<DeletionResult> {
    const running = this.#running.get(projectId)
    if (running) return running
    const deletion = this.#delete(projectId, removeWorktreesOf).finally(() => this.#running.delete(projectId))
    this.#running.set(projectId, deletion)
    return deletion
  }

  async #delete(projectId: string, removeWorktreesOf?: readonly string[]): Promise<DeletionResult> {
    const { journals, prepare } = this.#needs
    let artifactsFolder: string | undefined
    if (removeWorktreesOf && !journals.read(projectId) && !journals.readTombstone(projectId)) {
      const prepared = await prepare(projectId)
      if (!prepared.ok) return prepared
      artifactsFolder = prepared.projectPath
    }
    const choice = removeWorktreesOf && { removeWorktreesOf: [...removeWorktreesOf] }
    const attempt = this.#step(projectId, () => this.#claimRemoteDeletion(projectId, choice, artifactsFolder))
    const error = typeof attempt === 'object' ? await this.#deleteRemotely(projectId, attempt) : attempt
    if (!error) return this.#cleanUp(projectId)
    return { ok: false, error, deletionPending: journals.read(projectId) !== undefined }
  }

  /** Runs a short step that no other process may see half done. */
  #step<T>(projectId: string, step: () => T): T {
    return this.#needs.journals.withProjectTransaction(projectId, step, { allowProjectDeletion: true })
  }

  /** Answers why the account service may not be asked now, and nothing when it need not be any more. */
  #claimRemoteDeletion(
    projectId: string,
    choice: Pick<ProjectDeletionJournal, 'removeWorktreesOf'> | undefined,
    artifactsFolder: string | undefined,
  ): RemoteAttempt | ProjectFailure | undefined {
    const { journals, resolveAccountId, now } = this.#needs
    const accountId = resolveAccountId()
    const begun = journals.read(projectId)
    const isDone = begun ? begun.phase === 'remote_deleted' : !choice
    if (isDone || journals.readTombstone(projectId)) return undefined
    if (begun?.accountId !== undefined && begun.accountId !== accountId) return 'not_allowed'
    // Another process is deleting the project on the service.
    if (begun?.remoteClaim && !isAbandoned(begun.remoteClaim)) return 'server_error'
    const claim = takeClaim()
    const intent = begun ?? { version: 1, phase: 'intent', projectId, startedAt: now(), accountId, artifactsFolder }
    try {
      journals.write({ ...intent, ...choice, phase: 'intent', remoteClaim: claim })
    } catch (error) {
      endClaim(claim)
      throw error
    }
    return { claim, isFirst: !begun }
  }

  /** Answers why the project cannot be cleaned up here. */
  async #deleteRemotely(projectId: string, { claim, isFirst }: RemoteAttempt): Promise<ProjectFailure | undefined> {
    const { journals, deleteRemote, prepare } = this.#needs
    try {
      const answer = await deleteRemote(projectId)
      const error = answer.ok || answer.error === 'not_found' ? undefined : answer.error
      const isRefused = error !== undefined && !UNCERTAIN.includes(error)
      // An earlier attempt may have reached the service.
      const isThere = isRefused && (isFirst || (await prepare(projectId)).ok)
      this.#step(projectId, () => {
        const journal = journals.read(projectId)
        if (journal?.remoteClaim?.token !== claim.token) {
          throw new Error(`Remote deletion claim does not own project ${projectId}.`)
        }
        if (!error) journals.write({ ...journal, phase: 'remote_deleted', remoteClaim: undefined })
        else if (isThere) journals.remove(journal)
        else journals.write({ ...journal, remoteClaim: undefined })
      })
      return error
    } finally {
      endClaim(claim)
    }
  }

  async #cleanUp(projectId: string): Promise<DeletionResult> {
    const { journals, sessions, listRemovals, broadcast } = this.#needs
    const registered = this.#step(projectId, () => this.#registerSessions(projectId))
    if (!registered) {
      // Another process has deleted it, which the interfaces of this one have not heard of.
      broadcast({ kind: 'project-updated', payload: { projectId } })
      return { ok: true, deletedSessionIds: journals.readTombstone(projectId)?.sessionIds ?? [] }
    }
    let isClean = true
    const attempt = async (resource: string, work: () => void | Promise<void>) => {
      try {
        await work()
      } catch (error) {
        isClean = false
        this.#needs.log.error({ err: error, projectId, resource }, 'A deleted project could not be cleaned up')
      }
    }
    for (const { cleanupCompleted, removeWorktree = false, ...target } of registered) {
      if (cleanupCompleted) continue
      const { sessionId, role } = target
      // The record of a session may be gone, but not its files. The journals of sessions know no boards.
      const left = { ...target, role: role === 'flowboard' ? 'chat' : role, removeWorktree }
      await attempt(sessionId, async () => {
        const { failures } = await sessions.endings.deleteSession(sessionId, removeWorktree, left)
        if (failures.length > 0)
          throw new AggregateError(
            failures.map(({ error }) => error),
            'Something is left',
          )
        this.#step(projectId, () => this.#completeSession(projectId, sessionId))
      })
    }
    // An agent that still works would only bring the files back.
    if (isClean) for (const { name, remove } of listRemovals()) await attempt(name, () => remove(projectId))
    const trashed = isClean ? await this.#trashArtifacts(projectId) : undefined
    if (isClean) this.#step(projectId, () => this.#complete(projectId))
    broadcast({ kind: 'project-updated', payload: { projectId } })
    if (!isClean) return { ok: false, error: 'server_error', deletionPending: true }
    return { ok: true, deletedSessionIds: registered.map(({ sessionId }) => sessionId), ...trashed }
  }

  /**
   * Moves the project's artifacts to the trash. A failure does not hold up the deletion: what stays can be deleted by
   * hand.
   */
  async #trashArtifacts(projectId: string) {
    const { journals, log, trashArtifacts } = this.#needs
    const projectPath = journals.read(projectId)?.artifactsFolder
    if (projectPath === undefined) return undefined
    try {
      return { trashedArtifacts: await trashArtifacts(projectId, projectPath) }
    } catch (error) {
      log.warn({ err: error, projectId }, 'no se pudieron mandar a la papelera los artefactos del proyecto')
      return { artifactsTrashError: formatError(error) }
    }
  }

  /** No session can join the project any more, so whatever a crash interrupts from now on, the journal names them all. */
  #registerSessions(projectId: string): CleanupTarget[] | undefined {
    const { journals, sessions } = this.#needs
    const journal = journals.read(projectId)
    if (journals.readTombstone(projectId)) {
      if (journal) journals.remove(journal)
      return undefined
    }
    if (journal?.phase !== 'remote_deleted') return undefined
    if (journal.pendingSessions) return journal.pendingSessions
    sessions.store.refreshSessionsFromDisk(true)
    const pendingSessions = sessions.store
      .records()
      .filter((session) => session.projectId === projectId)
      // Agents cost money as long as they work.
      .toSorted((a, b) => Number(isAtWork(b)) - Number(isAtWork(a)))
      .map(({ id, role, projectPath, workspaceRoot, worktreePath }) => ({
        sessionId: id,
        role,
        projectId,
        projectPath,
        workspaceRoot,
        worktreePath,
        removeWorktree: journal.removeWorktreesOf?.includes(id),
      }))
    journals.write({ ...journal, pendingSessions })
    return pendingSessions
  }

  #completeSession(projectId: string, sessionId: string): void {
    const { journals } = this.#needs
    const journal = journals.read(projectId)
    // Another process may have finished the deletion.
    if (journal?.phase !== 'remote_deleted') return
    const pendingSessions = journal.pendingSessions?.map((target) =>
      target.sessionId === sessionId ? { ...target, cleanupCompleted: true } : target,
    )
    journals.write({ ...journal, pendingSessions })
  }

  #complete(projectId: string): void {
    const { journals, now } = this.#needs
    const journal = journals.read(projectId)
    if (journal?.phase !== 'remote_deleted') return
    const sessionIds = journal.pendingSessions?.map(({ sessionId }) => sessionId)
    journals.writeTombstone({ version: 1, projectId, deletedAt: now(), sessionIds })
    journals.remove(journal)
  }
}

interface RemoteAttempt {
  claim: CleanupClaim
  /** Whether the deletion begins with it, so that nothing can have happened before. */
  isFirst: boolean
}
