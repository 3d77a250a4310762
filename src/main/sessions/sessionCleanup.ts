import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import type { ApprovalGate } from '../approvals/index.ts'
import type { Logger } from '../platform/index.ts'
import type { DeletionTarget } from './deletionJournal.ts'
import { deleteSessionsFromDisk } from './sessionFolders.ts'
import type { SessionModule, SessionRemoval } from './sessionModule.ts'
import type { SessionRecord } from './sessionRecord.ts'
import { closeForAll } from './turnParticipants.ts'
import type { SessionSurfaceRegistry } from './surfaces/sessionSurfaceRegistry.ts'

export interface SessionCleanupNeeds {
  dataDir: string
  surfaces: SessionSurfaceRegistry
  /** The engine. Both succeed for a session that it does not know. */
  engine: {
    /** Resolves once the engine no longer holds the session. */
    stop(sessionId: string): Promise<unknown>
    delete(sessionId: string): Promise<unknown>
  }
  approvals: Pick<ApprovalGate, 'invalidatePendingApprovals'>
  /** The modules that end what runs for a session. After its folder is gone, each removes what it keeps. */
  modules: readonly SessionModule[]
  log: Logger
}

export interface DeletionFailure {
  resource: string
  error: string
}

export interface CleanupResult {
  /** The names of what was removed, in this order. */
  deleted: string[]
  failures: DeletionFailure[]
}

/** Removes what a session has left once its record is gone. Everything here can be repeated. */
export class SessionCleanup {
  readonly #needs: SessionCleanupNeeds
  readonly #sessionsDir: string

  constructor(needs: SessionCleanupNeeds) {
    this.#needs = needs
    this.#sessionsDir = join(needs.dataDir, 'sessions')
  }

  async cleanupPendingSession(target: DeletionTarget): Promise<CleanupResult> {
    const { deleted, failures } = await this.#cleanupSessionProducers(target.sessionId)
    // A process that could not be stopped might write the deleted files again.
    if (failures.length > 0) return { deleted, failures }
    for (const removal of this.#removalsOf(target)) {
      const targets = listTargets(removal, target)
      if (targets.length === 0) continue
      try {
        await removal.remove(targets)
        deleted.push(removal.name)
      } catch (error) {
        this.#needs.log.warn(
          { err: error, sessionId: target.sessionId, resource: removal.name },
          'A session has left something',
        )
        failures.push({ resource: removal.name, error: formatError(error) })
      }
    }
    return { deleted, failures }
  }

  /** Removes a folder to which no session belongs. */
  async deleteOrphan(sessionId: string): Promise<CleanupResult> {
    const { deleted, failures } = await this.#cleanupSessionProducers(sessionId)
    if (failures.length > 0) return { deleted, failures }
    await this.#deleteSessionFilesOrThrow(sessionId)
    return { deleted: [...deleted, 'session_files'], failures }
  }

  /** Ends everything that may write for the session, and sees to it that nothing can begin to again. */
  async #cleanupSessionProducers(sessionId: string): Promise<CleanupResult> {
    const { surfaces, engine, log } = this.#needs
    let resource = 'engine'
    const removeProducers = async (confirmStopped: () => void) => {
      // A tool that waits for the person would hold the engine.
      this.#needs.approvals.invalidatePendingApprovals([sessionId])
      await engine.stop(sessionId)
      confirmStopped()
      resource = 'surfaces'
      await this.#cleanupSurfaces(sessionId)
      resource = 'engine'
      await engine.delete(sessionId)
      resource = 'surface_tombstone'
    }
    try {
      await surfaces.engines.cleanupEngine(sessionId, removeProducers, { finalizeDeletion: true })
      return { deleted: ['surfaces', 'engine', 'surface_tombstone'], failures: [] }
    } catch (error) {
      log.warn({ err: error, sessionId, resource }, 'fallo al retirar productores de sesión')
      return { deleted: [], failures: [{ resource, error: formatError(error) }] }
    }
  }

  async #cleanupSurfaces(sessionId: string): Promise<void> {
    const { surfaces, modules } = this.#needs
    await closeForAll(modules, sessionId, 'deleted')
    // Leftovers of terminals whose processes have ended.
    await surfaces.ptys.cleanupPtys(sessionId)
    // The browser has cleared what pages have stored, where there is one. Otherwise this fails.
    await surfaces.browsers.cleanupBrowsers(sessionId)
  }

  #removalsOf({ sessionId, removeWorktree, worktreePath }: DeletionTarget): SessionRemoval[] {
    const files: SessionRemoval = {
      name: 'session_files',
      remove: () => this.#deleteSessionFilesOrThrow(sessionId),
    }
    const all = [files, ...this.#needs.modules.flatMap(({ removal }) => removal ?? [])]
    if (!removeWorktree || worktreePath === undefined || all.some(({ name }) => name === 'worktree')) return all
    return [...all, { name: 'worktree', remove: refuseWorktree }]
  }

  async #deleteSessionFilesOrThrow(sessionId: string): Promise<void> {
    await deleteSessionsFromDisk(this.#sessionsDir, [sessionId])
    const folder = join(this.#sessionsDir, sessionId)
    if (existsSync(folder)) throw new Error(`Session files still exist after cleanup: ${folder}`)
  }
}

function listTargets({ name, listTargets }: SessionRemoval, target: DeletionTarget): readonly string[] {
  const { sessionId: id, targets, removeWorktree, worktreePath, ...record } = target
  if (!listTargets) return [id]
  if (targets) return targets[name] ?? []
  // An older version has begun the deletion. It has noted most of the record instead, and which copy is to stay.
  const left = { ...record, id, worktreePath: removeWorktree ? worktreePath : undefined }
  return listTargets(left as unknown as SessionRecord, { removeWorktree })
}

/** The journal stays, for a version that can remove it. */
function refuseWorktree(): never {
  throw new Error('No worktree manager is available for pending cleanup.')
}
