import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { needsForeignFilters, runGit } from '@loomdesk/engine-core/git'
import { formatError, isPathInside } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { GitCommit } from '@loomdesk/ipc/areas/git'
import type { CopyPreview, IntegrationResult, ReturningWork, UnmergedWork } from '@loomdesk/ipc/areas/worktree'
import { ARTIFACTS_DIRECTORY, PROJECTS_DIRECTORY, SESSIONS_DIRECTORY } from '../../shared/documents/innerLibraries.ts'
import { gitService } from '../git/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionRecord } from '../sessions/index.ts'
import { carryOver } from './carryOver.ts'
import { findPlace, requirePlace } from './findPlace.ts'
import { findIgnored, findWork, listChanges } from './findWork.ts'
import { refuseMadeRepositories } from './madeRepositories.ts'
import { placeSession } from './placeSession.ts'
import { isSameFolder } from './registrations.ts'
import type { UnfinishedCopies } from './unfinishedCopies.ts'
import type { WorktreeFolders } from './worktreeFolders.ts'
import type { CreateRequest, WorktreeManager } from './worktreeManager.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'config'> {
  sessions: SessionManager
  folders: WorktreeFolders
  /** Finds where the documents of a folder lie. */
  docsDirectory(folder: string): string
  manager: WorktreeManager
  unfinished: UnfinishedCopies
}

/** How many commits people see before they bring the work back. */
const MAX_COMMITS = 100

type SessionDraft = Parameters<SessionManager['creation']['draft']>[0]
type RecordFields = Partial<Pick<SessionRecord, 'metadata' | 'planId' | 'role'>>

/** Lets sessions work in copies of their projects, and brings back what they have done there. */
export class SessionCopies {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** What a copy of the folder would begin with. Nothing where there can be none. */
  async preview(projectPath: string): Promise<CopyPreview | null> {
    const place = await findPlace(projectPath)
    if (!place || (await needsForeignFilters(place.checkout))) return null
    // Agents reach these documents from every copy.
    const documents = this.#needs.docsDirectory(projectPath)
    const without = [SESSIONS_DIRECTORY, PROJECTS_DIRECTORY, ARTIFACTS_DIRECTORY].map((name) =>
      resolveRealPath(join(documents, name)),
    )
    return { branch: place.branch ?? '', changes: (await listChanges(place.checkout, { without })).length }
  }

  /** `fields` are what the record has beyond the usual ones. */
  createSession(input: SessionDraft, fields?: RecordFields): Promise<SessionSummary> {
    return this.#create(input, fields)
  }

  /**
   * The session goes on with what its branch holds, in the copy where that was done as long as there is one. `fetchRemote` is
   * where others have published their part of it.
   */
  createSessionOnBranch(input: SessionDraft, fields: RecordFields, fetchRemote?: string): Promise<SessionSummary> {
    return this.#create(input, fields, { reuseExisting: true, fetchRemote })
  }

  async #create(
    input: SessionDraft,
    fields?: RecordFields,
    source: Pick<CreateRequest, 'fetchRemote' | 'reuseExisting'> = {},
  ): Promise<SessionSummary> {
    const { worktreeBranch: newBranch, projectPath } = input
    if (newBranch === undefined) throw new Error('Cannot create a worktree: a branch name is required.')
    const { manager, sessions, unfinished } = this.#needs
    const { creation, store } = sessions
    // What else is missing or wrong is found before anything is made.
    const draft = { ...creation.draft(input), ...fields }
    const place = await requirePlace(projectPath)
    // A worktree that a crash has left half-made must not be reused.
    if (source.reuseExisting) await this.clearUnfinished(newBranch)
    const isThere = source.reuseExisting && (await manager.findWorktreeOf(newBranch, projectPath)) !== undefined
    const create = async () => {
      const { baseBranch = place.branch } = input
      const { path, branch } = await manager.createWorktree({ projectPath, newBranch, baseBranch, ...source })
      const folder = join(path, place.prefix)
      try {
        await carryOver(projectPath, folder)
        const copy = { worktreePath: path, branch, baseBranch }
        return creation.add({ ...draft, ...placeSession(draft.id, folder, copy) })
      } catch (error) {
        // A disk that fails may have the record all the same.
        store.refreshSessionsFromDisk(true)
        if (!isThere && !store.rawRecord(draft.id)) await this.#discardAfter(error, { projectPath, branch })
        throw error
      }
    }
    return isThere ? create() : unfinished.whileMaking({ projectPath, branch: newBranch }, create)
  }

  /** What the session's copy holds that is not merged. Nothing for a session without one. */
  async findWork(sessionId: string): Promise<UnmergedWork | null> {
    const { worktreePath, branch } = this.#needs.sessions.store.requireRecord(sessionId)
    if (worktreePath === undefined || !existsSync(worktreePath)) return null
    const [work, ignored] = await Promise.all([findWork(worktreePath, branch), findIgnored(worktreePath)])
    return { ...work, ignored }
  }

  /** What would be lost with sessions that are deleted together. Some may share a copy. */
  async findWorkOfDeleted(sessionIds: readonly string[]): Promise<UnmergedWork & { copies: number }> {
    const records = sessionIds.flatMap((id) => this.#needs.sessions.store.rawRecord(id) ?? [])
    const total = { copies: 0, changes: 0, commits: 0, ignored: [] as string[] }
    for (const [path, id] of new Map(records.map((record) => [record.worktreePath, record.id]))) {
      // A worktree that other sessions use stays.
      if (path === undefined || this.#isUsed(path, sessionIds)) continue
      const { changes = 0, commits = 0, ignored = [] } = (await this.findWork(id)) ?? {}
      if (changes + commits + ignored.length > 0) total.copies++
      total.changes += changes
      total.commits += commits
      total.ignored.push(...ignored)
    }
    return total
  }

  /** The newest first. */
  async listCommits(sessionId: string): Promise<GitCommit[]> {
    const { worktreePath, baseBranch } = this.#needs.sessions.store.requireRecord(sessionId)
    if (worktreePath === undefined || baseBranch === undefined || !existsSync(worktreePath)) return []
    if (!(await gitService.listBranches(worktreePath)).includes(baseBranch)) return []
    return gitService.log(worktreePath, MAX_COMMITS, `refs/heads/${baseBranch}`)
  }

  async previewBringBack(sessionId: string): Promise<ReturningWork> {
    const { worktreePath, baseBranch, projectPath } = this.#requireReturn(sessionId)
    if (!(await gitService.listBranches(worktreePath)).includes(baseBranch)) {
      throw localizedError(`There is no branch "${baseBranch}".`, 'worktree.unknownBranch', { branch: baseBranch })
    }
    await refuseMadeRepositories(worktreePath, baseBranch)
    const start = await runGit(worktreePath, ['merge-base', `refs/heads/${baseBranch}`, 'HEAD'])
    const [files, commits, changes] = await Promise.all([
      gitService.listChanges(worktreePath, start.stdout.trim()),
      this.listCommits(sessionId),
      listChanges(worktreePath, { ignoreSubmodules: true }),
    ])
    const isUncommitted = changes.length > 0
    const hooks = await Promise.all([
      isUncommitted ? gitService.listHooks(worktreePath, gitService.COMMIT_HOOKS) : [],
      // The merge may bring hooks along, and runs them at once.
      ...[worktreePath, projectPath].map((folder) => gitService.listHooks(folder, gitService.MERGE_HOOKS)),
    ])
    return { files, commits, isUncommitted, hooks: [...new Set(hooks.flat())] }
  }

  /** Commits what the session has done in its copy, and merges it where the copy began. */
  async bringBack(sessionId: string, message?: string): Promise<IntegrationResult> {
    const { access, activity } = this.#needs.sessions
    return access.change(sessionId, async () => {
      if (activity.isCopyBusy(sessionId)) {
        throw localizedError('The agent is working. Bring its work back after the turn.', 'worktree.working')
      }
      const { worktreePath, baseBranch, title } = this.#requireReturn(sessionId)
      await refuseMadeRepositories(worktreePath, baseBranch)
      // What is changed within a submodule has to be committed there first.
      const changes = await listChanges(worktreePath, { ignoreSubmodules: true })
      try {
        if (changes.length > 0) await gitService.commit(worktreePath, { message: message ?? title }, this.#needs.config)
        return await this.#needs.manager.integrate({ worktreePath, baseBranch })
      } finally {
        this.#needs.broadcast({ kind: 'git-changed', sessionId, payload: {} })
      }
    })
  }

  /**
   * Removes the copy of a deleted session, unless others use it. One with work stays, unless the person gives that up.
   */
  async remove({ worktreePath, branch, projectPath, isForced }: RemovedCopy): Promise<void> {
    if (this.#isUsed(worktreePath)) return
    const { folders, manager } = this.#needs
    // On a drive that is missing, nobody can look for work.
    if (!isForced && !existsSync(worktreePath) && !folders.isStorageThere(worktreePath)) return
    if (!isForced && existsSync(worktreePath)) {
      // Nobody can tell what a copy holds whose project was moved or deleted.
      if (!(await findPlace(worktreePath))) return
      const { changes, commits } = await findWork(worktreePath, branch)
      if (changes + commits > 0 || (await findIgnored(worktreePath)).length > 0) return
    }
    await manager.removeWorktree(worktreePath, { force: true, projectPath })
    if (existsSync(projectPath)) await manager.deleteOwnBranch(projectPath, branch, { force: isForced })
  }

  /** Clears away the copies that were being made when their process died, or only those on `onlyBranch`. */
  async clearUnfinished(onlyBranch?: string): Promise<void> {
    await this.#needs.unfinished.clear(async ({ projectPath, branch }) => {
      const isTaken = this.#records().some((record) => record.branch === branch && record.projectPath === projectPath)
      if (!isTaken) await this.#needs.manager.discard(projectPath, branch)
    }, onlyBranch)
  }

  #requireReturn(sessionId: string) {
    const { worktreePath, baseBranch, ...record } = this.#needs.sessions.store.requireRecord(sessionId)
    if (worktreePath !== undefined && baseBranch !== undefined) return { ...record, worktreePath, baseBranch }
    throw localizedError('This session has no branch to which its work could go back.', 'worktree.noBase')
  }

  #records(): SessionRecord[] {
    const { store } = this.#needs.sessions
    store.refreshSessionsFromDisk()
    return store.records()
  }

  #isUsed(worktreePath: string, except: readonly string[] = []): boolean {
    return this.#records().some(
      (record) =>
        !except.includes(record.id) &&
        (isPathInside(worktreePath, record.workspaceRoot) ||
          (record.worktreePath !== undefined && isSameFolder(record.worktreePath, worktreePath))),
    )
  }

  async #discardAfter(
    failure: unknown,
    { projectPath, branch }: { projectPath: string; branch: string },
  ): Promise<void> {
    let reason: string
    try {
      await this.#needs.manager.discard(projectPath, branch)
      return
    } catch (error) {
      reason = formatError(error)
    }
    const message = `Session creation failed and its new worktree could not be removed: ${reason}`
    throw new Error(message, { cause: failure })
  }
}

interface RemovedCopy {
  worktreePath: string
  branch: string
  projectPath: string
  isForced: boolean
}
