import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, type PendingPrompt } from '@loomdesk/engine-shared'
import { readJsonFile, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'
import type { Transcripts } from './transcripts.ts'

interface Needs extends Pick<SessionServices, 'dataDir' | 'engine' | 'log'> {
  engines: SessionEngines
  transcripts: Transcripts
}

/**
 * Keeps what people have sent on the disk until the stored conversation holds it, in a file beside the conversation. While
 * the engine of this process holds a session, its queue counts and the file follows it; else the file counts.
 */
export class WaitingMessages {
  readonly #needs: Needs
  /** Sessions whose queue there was no room for on the disk. */
  readonly #unwritten = new Set<string>()
  /** Sessions whose file still has what the agent has got since. */
  readonly #withDelivered = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Call it whenever the engine has changed the queue, before anybody hears of it. */
  follow(sessionId: string): void {
    if (this.#needs.engines.isStarted(sessionId)) this.store(sessionId)
  }

  /** Stores the queue without the messages that the agent has got, which the conversation holds by now. */
  followTurnEnd(sessionId: string): void {
    if (this.#withDelivered.has(sessionId)) this.follow(sessionId)
  }

  /** Call it before you look at the queue of a session that may be at rest. Another process may have changed it. */
  async restore(sessionId: string): Promise<void> {
    const { engine, transcripts } = this.#needs
    if (this.#isAhead(sessionId)) return
    const ids = new Set<string | undefined>()
    if (this.#read(sessionId).length > 0) {
      await transcripts.expand(sessionId)
      for (const { metadata } of await engine.engine.readMessages(sessionId)) ids.add(metadata?.clientMessageId)
    }
    // The engine may have taken the session up meanwhile.
    if (this.#isAhead(sessionId)) return
    const waiting = this.#read(sessionId).filter(({ id, clientMessageId = id }) => !ids.has(clientMessageId))
    engine.engine.pendingPrompts.restore({ sessionId, prompts: waiting })
  }

  /**
   * Call it before you take messages out of the conversation of a session at rest. What its process had just handed over when
   * it died would wait again.
   */
  async forgetDelivered(sessionId: string): Promise<void> {
    await this.restore(sessionId)
    this.store(sessionId)
  }

  /** Writes the queue to its file. Call it after a change of the queue of a session at rest. */
  store(sessionId: string): void {
    const { engine, log } = this.#needs
    const { pendingPrompts } = engine.engine
    const path = this.#pathOf(sessionId)
    const prompts = pendingPrompts.listUnstored({ sessionId })
    if (prompts.length > pendingPrompts.list({ sessionId }).length) this.#withDelivered.add(sessionId)
    else this.#withDelivered.delete(sessionId)
    try {
      if (prompts.length > 0) writeJsonAtomic(path, { prompts })
      else rmSync(path, { force: true })
      this.#unwritten.delete(sessionId)
    } catch (error) {
      // The messages are still in the engine's queue, so the agent gets them.
      this.#unwritten.add(sessionId)
      log.error({ err: error, sessionId }, 'The messages that wait could not be stored')
    }
  }

  #isAhead(sessionId: string): boolean {
    return this.#unwritten.has(sessionId) || this.#needs.engines.isStarted(sessionId)
  }

  #read(sessionId: string): PendingPrompt[] {
    return readJsonFile(this.#pathOf(sessionId), { fallback: { prompts: [] }, validate: isQueue }).prompts
  }

  #pathOf(sessionId: string): string {
    return join(this.#needs.dataDir, 'sessions', sessionId, `${sessionId}.queue.json`)
  }
}

function isQueue(value: unknown): value is { prompts: PendingPrompt[] } {
  return isRecord(value) && Array.isArray(value.prompts)
}
