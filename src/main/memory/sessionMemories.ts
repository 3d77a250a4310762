import type { MessageBuilderContribution } from '@loomdesk/engine-agents'
import { formatError } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { memoryRuntime, type MemoryRuntimeStatus } from '@loomdesk/ipc/areas/memory'
import type { ServiceBase } from '../service/index.ts'
import type { MemoryFolders } from './memoryFolders.ts'
import { createProjectMemoryMessageBuilder, type MessageMemories, type RecalledMemory } from './messageMemory.ts'
import type { AskForSession } from './memoryModel.ts'
import type { ProjectNotes, RememberingSession } from './projectNotes.ts'
import { recallMemories, type RecallQuestion } from './recallMemories.ts'
import { SessionMemoryCache } from './sessionMemoryCache.ts'
import { findClash } from './teamMemoryStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'config' | 'log' | 'now'> {
  folders: MemoryFolders
  notes: ProjectNotes
  getSession: (sessionId: string) => RememberingSession
  ask: AskForSession
}

interface SessionMemory {
  cache?: SessionMemoryCache | undefined
  /** What went with its messages. */
  readonly messages: MessageMemories
  /** The person knows that something is wrong. */
  hasComplained: boolean
}

/** What the live sessions have of the memories of their projects. */
export class SessionMemories {
  readonly #needs: Needs
  readonly #sessions = new Map<string, SessionMemory>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Gives the session's messages what is known of the project. */
  createMessageBuilder(sessionId: string): MessageBuilderContribution {
    const { notes, getSession, log } = this.#needs
    return createProjectMemoryMessageBuilder({
      memories: this.#require(sessionId).messages,
      getEntries: () =>
        notes.readEntries(getSession(sessionId)).catch((error: unknown) => {
          log.error({ err: error, sessionId }, 'The notes of a project could not be read')
          return ''
        }),
      recall: (message, known, signal) => this.#recall(sessionId, message, known, signal),
    })
  }

  /** Says what a session has of the memory. With `load`, the memories are loaded first where the settings want that. */
  async readStatus(sessionId: string, load: boolean): Promise<MemoryRuntimeStatus> {
    const cache = this.#resolveCache(sessionId)
    if (!cache) return { loaded: false, files: 0, bytes: 0, lastRecallMs: null, injected: 0 }
    if (!this.#needs.config.get(memoryRuntime).preloadRam) cache.clear()
    else if (load) await cache.load()
    return cache.status
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId)
  }

  async #recall(
    sessionId: string,
    message: string,
    known: ReadonlySet<string>,
    signal: AbortSignal | undefined,
  ): Promise<readonly RecalledMemory[]> {
    const teamDir = this.#needs.folders.resolveTeamDir(this.#needs.getSession(sessionId).projectPath)
    const clash = teamDir && (await findClash(teamDir, message).catch(() => undefined))
    const recalled = await this.#recallMemories(sessionId, message, known, signal)
    return clash && !known.has(clash.fileName) ? [clash, ...recalled] : recalled
  }

  /** Recalls memories for a message. When that fails, it goes without them. */
  async #recallMemories(
    sessionId: string,
    message: string,
    known: ReadonlySet<string>,
    signal: AbortSignal | undefined,
  ): Promise<readonly RecalledMemory[]> {
    const { config, log, now, broadcast, ask } = this.#needs
    const { automaticRecall, preloadRam, model, ...limits } = config.get(memoryRuntime)
    const cache = automaticRecall ? this.#resolveCache(sessionId) : undefined
    if (!cache) return []
    const session = this.#require(sessionId)
    try {
      if (preloadRam && !cache.status.loaded) await cache.load()
      const pick = (question: RecallQuestion) => ask(sessionId, question, model)
      const recalled = await recallMemories({ ...limits, cache, message, known, now, signal, ask: pick })
      session.hasComplained = false
      return recalled
    } catch (error) {
      if (signal?.aborted) return []
      log.warn({ sessionId, reason: formatError(error) }, 'memory unavailable')
      const reason = hasErrorCode(error, 'timeout') ? 'too-slow' : 'failed'
      if (!session.hasComplained) broadcast({ kind: 'memory-not-recalled', sessionId, payload: { reason } })
      session.hasComplained = true
      return []
    }
  }

  /** Finds the cache of a session. Nothing for one that remembers nothing. */
  #resolveCache(sessionId: string): SessionMemoryCache | undefined {
    const { folders, getSession } = this.#needs
    const { projectPath, archived } = getSession(sessionId)
    const directory = archived ? undefined : folders.resolveSessionMemoryDir(projectPath)
    const session = this.#require(sessionId)
    if (session.cache?.directory !== directory)
      session.cache = directory ? new SessionMemoryCache(directory) : undefined
    return session.cache
  }

  #require(sessionId: string): SessionMemory {
    const session = this.#sessions.get(sessionId) ?? { messages: new Map(), hasComplained: false }
    this.#sessions.set(sessionId, session)
    return session
  }
}
