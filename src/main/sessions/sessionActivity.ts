import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionEngines } from './sessionEngines.ts'
import { isAtWork, type SessionRecord } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

interface Needs extends Pick<SessionServices, 'engine' | 'modules'> {
  store: SessionStore
  turns: RunningTurns
  engines: SessionEngines
}

/** Knows whether the engine of a session is at work. */
export class SessionActivity {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Whether a turn runs, or is being prepared: it has got its message by then. */
  hasTurn(sessionId: string): boolean {
    const { engine, engines, turns } = this.#needs
    return turns.get(sessionId) !== undefined || (engines.isStarted(sessionId) && engine.engine.hasTurn(sessionId))
  }

  /** Whether the end of its engine would harm the session. Ask before you let it go, change its folder or quit. */
  isBusy(sessionId: string): boolean {
    const { store, modules } = this.#needs
    if (this.hasTurn(sessionId) || store.rawRecord(sessionId)?.pendingApproval) return true
    return modules.some((module) => module.isBusy?.(sessionId))
  }

  /**
   * Whether the session is busy, or another one that shares its copy of a project: their agents work on the same files.
   */
  isCopyBusy(sessionId: string): boolean {
    const { worktreePath } = this.#needs.store.requireRecord(sessionId)
    return this.isBusy(sessionId) || (worktreePath !== undefined && this.findWorker(worktreePath) !== undefined)
  }

  /**
   * The session whose agent may be writing in a folder: it works there, in a folder around it or in one inside of it. It may
   * belong to another process.
   */
  findWorker(folder: string): SessionRecord | undefined {
    const path = resolveRealPath(folder)
    return this.#needs.store.records().find((record) => {
      const root = resolveRealPath(record.workspaceRoot)
      return (isPathInside(path, root) || isPathInside(root, path)) && this.isWorking(record)
    })
  }

  /** Whether its agents may be writing, in this process or another one. */
  isWorking(record: SessionRecord): boolean {
    // A process that was killed leaves its sessions marked as at work.
    return this.isBusy(record.id) || (isAtWork(record) && this.#needs.engines.isElsewhere(record.id))
  }

  /** How many sessions would be harmed by the end of this process. */
  countBusy(): number {
    const { store, engines } = this.#needs
    return store.records().filter(({ id }) => engines.isStarted(id) && this.isBusy(id)).length
  }

  /** Whether the engine has to start the session anew before its next turn. */
  needsNewEngine(sessionId: string): boolean {
    return this.#needs.engines.isOutdated(sessionId) && !this.isBusy(sessionId)
  }
}
