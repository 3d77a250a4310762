import { existsSync, statSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { localizedError } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { gitService } from '../git/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { isActive, type SessionManager, type SessionNote, type SessionRecord } from '../sessions/index.ts'
import { placeSession } from './placeSession.ts'
import type { WorktreeFolders } from './worktreeFolders.ts'

interface Needs extends Pick<ServiceBase, 'log'> {
  sessions: SessionManager
  folders: WorktreeFolders
}

/** Where the agent worked before, as long as it has not been told. */
const PREVIOUS_FOLDER = 'previousFolder'

/** Where an agent wanted to go on and could not, as long as it has not been told. */
const REFUSED_FOLDER = 'refusedFolder'

/** The session's copy was missing together with all others, so a drive is away and nobody has deleted it. */
const MISSING_COPY = 'missingCopy'

/** Moves sessions to other folders. Their projects stay the same. */
export class FolderChanges {
  readonly #needs: Needs
  /** Folders that agents have asked for, until their turns are over. */
  readonly #requested = new Map<string, string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Moves a session as a person wants it. Fails while its agent works. */
  async changeWorkspaceRoot(sessionId: string, folder: string): Promise<SessionSummary | null> {
    const { access, activity, store } = this.#needs.sessions
    await access.change(sessionId, async () => {
      const path = await this.#validate(sessionId, folder)
      if (activity.isBusy(sessionId)) {
        throw localizedError('Stop the running turn before changing the session folder.', 'folderChange.working')
      }
      this.#move(store.requireRecord(sessionId), path)
    })
    return store.get(sessionId)
  }

  /** Moves a session as its own agent wants it. During a turn, the folder changes when the turn is over. */
  async requestWorkspaceRootChange(sessionId: string, folder: string): Promise<{ applied: boolean; path: string }> {
    const path = await this.#validate(sessionId, folder)
    const { store, engines } = this.#needs.sessions
    const record = store.requireRecord(sessionId)
    const applied = !isActive(record.state)
    if (applied) {
      this.#move(record, path)
    } else {
      this.#requested.set(sessionId, path)
      // Otherwise the engine would go on with a waiting message before the folder has changed.
      engines.renew(sessionId)
    }
    return { applied, path }
  }

  /** Does what the agent has asked for once its turn is over. */
  applyRequest(sessionId: string): void {
    const path = this.#requested.get(sessionId)
    const record = this.#needs.sessions.store.requireRecord(sessionId)
    if (path === undefined || isActive(record.state)) return
    this.#requested.delete(sessionId)
    // The agent may have started others since.
    if (record.agentsAtWork) this.#setMetadata(sessionId, REFUSED_FOLDER, path)
    else this.#move(record, path)
  }

  /**
   * Lets a session whose copy was deleted go on in its project. It is refused while a drive with copies may only be missing,
   * because the agent would change the person's own files.
   */
  async returnFromLostCopy(sessionId: string): Promise<boolean> {
    const { sessions, folders, log } = this.#needs
    const record = sessions.store.rawRecord(sessionId)
    const { worktreePath, projectPath, environmentId, metadata } = record ?? {}
    if (!record || !worktreePath || !projectPath || environmentId !== 'local') return false
    if (existsSync(worktreePath)) {
      if (metadata?.[MISSING_COPY] !== undefined) this.#setMetadata(sessionId, MISSING_COPY, undefined)
      return false
    }
    if (isActive(record.state)) return false
    if (metadata?.[MISSING_COPY] !== undefined || !folders.isStorageThere(worktreePath)) {
      const message = `The folder with the copy of this session is not there: ${worktreePath}`
      throw localizedError(message, 'folderChange.storageMissing', { path: worktreePath })
    }
    if (!existsSync(projectPath)) {
      const message = `The session worktree was removed and the project checkout does not exist: ${projectPath}`
      throw localizedError(message, 'folderChange.projectMissing', { path: projectPath })
    }
    this.#move(record, resolveRealPath(projectPath))
    log.info({ sessionId, worktreePath, projectPath }, 'copia de la sesión borrada: vuelve al checkout principal')
    return true
  }

  /** Remembers whose copies are missing with their storage, also when that is made anew for others. */
  noteMissingCopies(): void {
    const { store } = this.#needs.sessions
    store.refreshSessionsFromDisk()
    for (const { id, worktreePath, environmentId, metadata } of store.records()) {
      if (worktreePath === undefined || environmentId !== 'local' || metadata?.[MISSING_COPY] !== undefined) continue
      if (!existsSync(worktreePath) && !this.#needs.folders.isStorageThere(worktreePath)) {
        this.#setMetadata(id, MISSING_COPY, true)
      }
    }
  }

  /**
   * Lets all sessions whose copies were deleted go on in their projects. Archived ones follow with their next message.
   */
  async reconcileRemovedWorktrees(): Promise<void> {
    for (const { id: sessionId, archived } of this.#needs.sessions.store.records()) {
      if (archived) continue
      await this.returnFromLostCopy(sessionId).catch((error: unknown) =>
        this.#needs.log.warn({ err: error, sessionId }, 'no se pudo devolver la sesión al checkout principal'),
      )
    }
  }

  /** Tells the agent that its folder has changed, since what it knows of its files may no longer hold. */
  readNote(sessionId: string): SessionNote | undefined {
    const { store } = this.#needs.sessions
    const { metadata, workspaceRoot } = store.requireRecord(sessionId)
    const refused = metadata?.[REFUSED_FOLDER]
    if (typeof refused === 'string') {
      return {
        text: `You still work in ${workspaceRoot}, and not in ${refused}: agents that you have started work in the background. Ask for the other folder again when they have finished.`,
        confirm: () => store.setSessionMetadata(sessionId, { [REFUSED_FOLDER]: undefined }),
      }
    }
    const previous = metadata?.[PREVIOUS_FOLDER]
    if (typeof previous !== 'string') return undefined
    return {
      text: `Your folder has changed. Until now you worked in ${previous}, from now on you work in ${workspaceRoot}. Files may be missing there, or differ from those that you know.`,
      confirm: () => store.setSessionMetadata(sessionId, { [PREVIOUS_FOLDER]: undefined }),
    }
  }

  async #validate(sessionId: string, folder: string): Promise<string> {
    const { archived, worktreePath, workspaceRoot, agentsAtWork } = this.#needs.sessions.store.requireRecord(sessionId)
    if (archived) {
      throw localizedError('Unarchive the session before changing its folder.', 'sessionRefusal.archived')
    }
    if (worktreePath !== undefined && existsSync(worktreePath)) {
      throw localizedError('A session with its own worktree cannot change folder.', 'folderChange.hasCopy')
    }
    if (agentsAtWork) {
      const message = 'Agents of this session work in the background. Change its folder when they have finished.'
      throw localizedError(message, 'folderChange.agentsAtWork')
    }
    if (!isAbsolute(folder)) {
      throw localizedError(`The folder must be an absolute path: ${folder}`, 'folderChange.relative', { path: folder })
    }
    if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
      throw localizedError(`The folder does not exist: ${folder}`, 'folderChange.missing', { path: folder })
    }
    // A folder that had no repository has none either where it was moved to.
    if (existsSync(workspaceRoot) && !(await gitService.readHead(folder))) {
      const message = `The folder is not a git repository with commits: ${folder}`
      throw localizedError(message, 'folderChange.noRepository', { path: folder })
    }
    return resolveRealPath(folder)
  }

  #setMetadata(sessionId: string, name: string, value: unknown): void {
    const { store } = this.#needs.sessions
    store.update(sessionId, ({ metadata }) => ({ metadata: { ...metadata, [name]: value } }))
  }

  /** The next turn starts a new engine there, with the conversation as it is. */
  #move({ id, workspaceRoot, metadata, updatedAt }: SessionRecord, folder: string): void {
    const { changes, engines } = this.#needs.sessions
    if (folder === workspaceRoot) return
    const known = metadata?.[PREVIOUS_FOLDER] ?? workspaceRoot
    const previous = known === folder ? undefined : known
    // The session keeps its place in the list.
    const fields = { [PREVIOUS_FOLDER]: previous, [REFUSED_FOLDER]: undefined, [MISSING_COPY]: undefined }
    changes.set(id, { ...placeSession(id, folder), metadata: { ...metadata, ...fields }, updatedAt })
    engines.renew(id)
    this.#needs.log.info({ sessionId: id, previous: workspaceRoot, folder }, 'carpeta de la sesión cambiada')
  }
}
