import { join } from 'node:path'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { RunningTurns } from './runningTurns.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionDeletionReport, SessionDeletions } from './sessionDeletions.ts'
import type { SessionEngines } from './sessionEngines.ts'
import { compressTranscript, decompressTranscript } from './sessionFolders.ts'
import { isActive } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { SubjectTools } from './subjectTools.ts'
import type { TurnRest } from './turnRest.ts'

interface Needs extends Pick<SessionServices, 'approvals' | 'dataDir' | 'engine' | 'log' | 'modules'> {
  store: SessionStore
  changes: SessionChanges
  access: SessionAccess
  engines: SessionEngines
  turns: RunningTurns
  subjectTools: SubjectTools
  deletions: SessionDeletions
  turnRest: TurnRest
}

/** Stops sessions, puts them away and deletes them. */
export class SessionEndings {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Ends the turn with all that it has started, also one that is only about to begin, and drops what waits behind it. The next
   * message starts afresh.
   */
  stop(sessionId: string): Promise<void> {
    const { access, engine, engines } = this.#needs
    return access.interrupt(sessionId, async () => {
      if (engines.isStarted(sessionId)) engine.engine.pendingPrompts.clear({ sessionId })
      await this.#stopNow(sessionId)
    })
  }

  /**
   * Ends the turn for a person at another process. Queued messages stay, since that person could not take them back.
   */
  release(sessionId: string): Promise<void> {
    return this.#needs.access.interrupt(sessionId, () => this.#stopNow(sessionId))
  }

  /** An archived session keeps its conversation in less space. Messages wait, for the engine would write into it. */
  async setArchived(sessionId: string, archived: boolean): Promise<void> {
    const { store, access, engines } = this.#needs
    if (store.requireRecord(sessionId).role === 'flowboard') {
      throw new Error('A Flowboard session cannot be archived separately from its canonical Flowboard.')
    }
    if (archived) {
      await access.interrupt(sessionId, async () => {
        await this.#stopNow(sessionId)
        // The engine of another process may rest, and would write its next message beside what is put away.
        await engines.whileClaimed(sessionId, () => this.#changeArchived(sessionId, true), 'stop')
      })
    } else {
      await this.#changeArchived(sessionId, false)
    }
  }

  /** The session is gone when this resolves. The report says what is left to be removed. */
  async deleteSession(
    ...[sessionId, ...details]: Parameters<SessionDeletions['deleteSession']>
  ): Promise<SessionDeletionReport> {
    const { deletions, engine, engines, turns, subjectTools, turnRest } = this.#needs
    const report = await deletions.deleteSession(sessionId, ...details).catch(async (error: unknown) => {
      // Nobody has followed the engine meanwhile: the session would seem to work for ever, at no cost.
      if (!engine.engine.hasTurn(sessionId) && turns.end(sessionId)) await turnRest.recordCut(sessionId)
      throw error
    })
    for (const part of [engines, turns, subjectTools]) part.forget(sessionId)
    return report
  }

  async #changeArchived(sessionId: string, archived: boolean): Promise<void> {
    const { store, changes, access, dataDir, log } = this.#needs
    await access.write(sessionId, async () => {
      if (store.requireRecord(sessionId).archived === archived) return
      changes.set(sessionId, { archived })
      try {
        await (archived ? compressTranscript : decompressTranscript)(join(dataDir, 'sessions'), sessionId)
      } catch (error) {
        // The next reading of the conversation tries again and reports the error.
        log.warn({ err: error, sessionId }, 'The transcript of a session could not be expanded')
      }
    })
  }

  async #stopNow(sessionId: string): Promise<void> {
    const { changes, engines, approvals, modules, log } = this.#needs
    for (const module of modules) {
      try {
        module.beforeStop?.(sessionId)
      } catch (error) {
        // A full disk is no reason to go on: the agent may be what fills it.
        log.error({ err: error, sessionId }, 'A session module failed before a stop')
      }
    }
    // A tool that waits for the person would hold the engine.
    approvals.invalidatePendingApprovals([sessionId])
    await engines.stop(sessionId, 'stopping the session')
    approvals.invalidatePendingApprovals([sessionId])
    changes.update(sessionId, ({ state }) => ({
      state: isActive(state) ? 'interrupted' : state,
      pendingApproval: false,
    }))
  }
}
