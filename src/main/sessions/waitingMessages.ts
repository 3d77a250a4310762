import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { type CoreSessionEventPayloads, isRecord, type PendingPrompt } from '@loomdesk/engine-shared'
import { readJsonFile, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'

interface Needs extends Pick<SessionServices, 'dataDir' | 'engine' | 'log'> {
  engines: SessionEngines
  quitting: AbortSignal
}

/**
 * Keeps what waits behind the turns on the disk, in a file beside the conversation. While the engine of this process runs a
 * session, its queue counts and the file follows it; else the file counts.
 */
export class WaitingMessages {
  readonly #needs: Needs
  /** How many keep each session's file as it is, whatever becomes of the engine's queue. */
  readonly #keepers = new Map<string, number>()
  /** What the agent has got in the running turn. A crash could still lose it, so the file has it until the turn's end. */
  readonly #delivered = new Map<string, readonly PendingPrompt[]>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** For each report of the engine. */
  follow(
    sessionId: string,
    { prompts, delivered }: Omit<CoreSessionEventPayloads['pending_prompts'], 'sessionId'>,
  ): void {
    // Only by its id can it be found in the conversation later.
    if (delivered?.clientMessageId !== undefined) {
      this.#delivered.set(sessionId, [...(this.#delivered.get(sessionId) ?? []), delivered])
    }
    if (!this.#needs.quitting.aborted && !this.#keepers.has(sessionId)) this.#write(sessionId, prompts)
  }

  /** The conversation has all that the agent has got. */
  followTurnEnd(sessionId: string): void {
    if (this.#delivered.delete(sessionId)) this.follow(sessionId, { prompts: this.#listPrompts(sessionId) })
  }

  /** Call it before you look at the queue of a session that may be at rest. Another process may have changed it. */
  async restore(sessionId: string): Promise<void> {
    const { engine } = this.#needs
    if (this.#isWithEngine(sessionId)) return
    const stored = this.#read(sessionId)
    const messages = stored.length > 0 ? await engine.engine.readMessages(sessionId) : []
    // The engine may have taken the session up meanwhile.
    if (this.#isWithEngine(sessionId)) return
    const known = new Set(messages.map(({ metadata }) => metadata?.clientMessageId))
    const waiting = stored.filter(({ clientMessageId: id }) => id === undefined || !known.has(id))
    this.#delivered.delete(sessionId)
    const leave = this.#enter(sessionId)
    engine.engine.pendingPrompts.restore({ sessionId, prompts: waiting })
    leave()
  }

  /**
   * Whatever waits still waits after this work, although the engine lets go of the session in it. A session may be put away
   * while it is being started, so two such works can overlap.
   */
  async keep<T>(sessionId: string, work: () => Promise<T>): Promise<T> {
    const { engines } = this.#needs
    const leave = this.#enter(sessionId)
    const result = await work().finally(leave)
    if (!engines.isUsable(sessionId)) await this.restore(sessionId)
    else if (!engines.isStopping(sessionId)) this.#write(sessionId, this.#listPrompts(sessionId))
    return result
  }

  #enter(sessionId: string): () => void {
    const count = (change: number) => (this.#keepers.get(sessionId) ?? 0) + change
    this.#keepers.set(sessionId, count(1))
    return () => {
      if (count(-1) > 0) this.#keepers.set(sessionId, count(-1))
      else this.#keepers.delete(sessionId)
    }
  }

  #isWithEngine(sessionId: string): boolean {
    return this.#keepers.has(sessionId) || this.#needs.engines.isUsable(sessionId)
  }

  #listPrompts(sessionId: string): PendingPrompt[] {
    return this.#needs.engine.engine.pendingPrompts.list({ sessionId })
  }

  #read(sessionId: string): PendingPrompt[] {
    return readJsonFile(this.#pathOf(sessionId), { fallback: { prompts: [] }, validate: isQueue }).prompts
  }

  /** The messages are still with the engine when this fails, so the agent goes on. */
  #write(sessionId: string, waiting: readonly PendingPrompt[]): void {
    const path = this.#pathOf(sessionId)
    const prompts = [...(this.#delivered.get(sessionId) ?? []), ...waiting]
    try {
      if (prompts.length > 0) writeJsonAtomic(path, { prompts })
      else rmSync(path, { force: true })
    } catch (error) {
      this.#needs.log.error({ err: error, sessionId }, 'The messages that wait could not be stored')
    }
  }

  #pathOf(sessionId: string): string {
    return join(this.#needs.dataDir, 'sessions', sessionId, `${sessionId}.queue.json`)
  }
}

function isQueue(value: unknown): value is { prompts: PendingPrompt[] } {
  return isRecord(value) && Array.isArray(value.prompts)
}
