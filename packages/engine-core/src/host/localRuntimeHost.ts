/*
 * Keeps a map of live sessions and sends each call to the session it is meant for, or to the
 * session service when a stored one will do. Opening a session reserves its id, prepares its
 * surroundings, reads what is stored, and then puts the session into the map. Sub-agents are
 * sessions in that same map, tied to their parent by its id, so aborting, stopping and adding up
 * usage walk along these ties. When a session is released, its children end first, then the
 * preparation is undone, and the id becomes free last.
 */
import { ReliabilityExecutor } from '@loomdesk/engine-agents'
import {
  type AgentTool,
  assertSafeSessionId,
  CORE_TELEMETRY_EVENTS,
  createSessionId,
  findRootSession,
  type ProviderMessage,
  type RunUsage,
  SessionNotFoundError,
  type ToolDescription,
} from '@loomdesk/engine-shared'
import {
  type CoreSessionEventListener,
  type EngineSessionRecord,
  listSessionHistory,
  type SessionHistoryOptions,
  type SessionHistoryRow,
  type SessionMetadata,
  type SessionService,
  type SubscribeOptions,
} from '../sessions/index.ts'
import type { CompactionSettings } from '../extensions/context/index.ts'
import type { DeferredTool } from '../tool-index/index.ts'
import { resumeConversation } from '../extensions/continuity/index.ts'
import { emitSessionStartedTelemetry } from '../telemetry/index.ts'
import { ActiveSession } from './activeSession.ts'
import { HostReports } from './hostReports.ts'
import { PendingPrompts } from './pendingPrompts.ts'
import { openContinuity } from './openContinuity.ts'
import { SessionUsage } from './sessionUsage.ts'
import { limitSideQuestion } from './sideQuestionLimits.ts'
import { inheritConfig } from './subAgent.ts'
import type {
  CompactionResult,
  ParentAgent,
  SendInput,
  SessionConfig,
  StartInput,
  StartResult,
  StopOptions,
  SubAgentInput,
  TarvoCoreOptions,
  TurnResult,
} from './types.ts'

/** Makes ready what a session needs beside its agent. An agent that another one has started shares that. */
interface SessionPreparation {
  /**
   * The input that comes back, and not the one passed in, is what the session is created with.
   */
  prepare(sessionId: string, input: StartInput): Promise<StartInput>
  /** Called once the session has ended, or could not start. It never fails. */
  release(sessionId: string): Promise<void>
}

type LocalRuntimeHostOptions = Pick<TarvoCoreOptions, 'clientName' | 'logger' | 'telemetry'> & {
  preparation: SessionPreparation
  sessionService: SessionService
  /** Beside the transcripts of that service. */
  stores?: CompactionSettings['stores']
}

/** Holds the sessions that are live in this process, and finds the others in the session service. */
export class LocalRuntimeHost {
  readonly pendingPrompts: PendingPrompts
  readonly #service: SessionService
  readonly #stores: CompactionSettings['stores']
  readonly #preparation: SessionPreparation
  readonly #reports: HostReports
  readonly #clientName: string | undefined
  /**
   * One for all sessions of this host.
   */
  readonly #executor = new ReliabilityExecutor()
  /** In the order in which they began. */
  readonly #sessions = new Map<string, ActiveSession>()
  /**
   * Holds an id from the moment its opening begins until it succeeds or fails. `stopSession` and
   * `dispose` wait on these promises, since such a session may not be in `#sessions` yet.
   */
  readonly #startingSessions = new Map<string, Promise<ActiveSession>>()
  #isDisposed = false

  constructor({ preparation, sessionService, stores, clientName, logger, telemetry }: LocalRuntimeHostOptions) {
    this.#preparation = preparation
    this.#service = sessionService
    this.#stores = stores
    this.#clientName = clientName
    this.#reports = new HostReports({ logger, telemetry })
    this.pendingPrompts = new PendingPrompts({
      onChange: (sessionId, prompts, delivered) => {
        // The key `delivered` is left out, rather than set to undefined, when nothing was
        // delivered.
        const payload = { sessionId, prompts, ...(delivered && { delivered }) }
        this.#reports.emit({ type: 'pending_prompts', payload })
      },
      // A session that is not live has no agent to steer, so nothing happens.
      onSteer: (sessionId) => this.#sessions.get(sessionId)?.drain(),
    })
  }

  subscribe(listener: CoreSessionEventListener, options?: SubscribeOptions): () => void {
    return this.#reports.subscribe(listener, options)
  }

  async startSession(input: StartInput): Promise<StartResult> {
    // A session that starts now would never be stored.
    if (this.#isDisposed) throw new Error('The agent engine has ended.')
    // An id that is absent or blank is replaced by a new one; "  s1 " becomes "s1".
    const sessionId = assertSafeSessionId(input.config.sessionId?.trim() || createSessionId())
    const session = await this.#openSession(sessionId, input)
    emitSessionStartedTelemetry(input.config.telemetry, session.toRecord(), this.#clientName)

    const { prompt, userImages, userFiles, sessionMetadata } = input
    // Without a prompt the session is just opened and waits for `send`. Nothing has run, so there
    // is no result to return.
    if (!prompt) return { sessionId, ...(await this.#service.findSessionArtifacts(sessionId)) }
    const clientMessageId = sessionMetadata?.clientMessageId
    // Metadata can hold values of other types, so the id is passed on only if it is a string.
    const turn = { prompt, userImages, userFiles, ...(typeof clientMessageId === 'string' && { clientMessageId }) }
    const result = await session.executeTurn(turn)
    return { sessionId, ...session.artifacts, result }
  }

  async startSubAgent(input: SubAgentInput): Promise<void> {
    const { parent } = input
    const { heritage } = this.#getSessionOrThrow(parent.sessionId)
    // A parent without a heritage has nothing to hand on and counts as not found, even though it
    // is still in the map.
    if (!heritage) throw new SessionNotFoundError(parent.sessionId)
    const config = inheritConfig(heritage.config, input)
    await this.#openSession(assertSafeSessionId(input.sessionId), { ...heritage, config, interactive: true }, parent)
  }

  async send({ sessionId, delivery, ...turn }: SendInput): Promise<TurnResult | undefined> {
    const session = this.#getSessionOrThrow(sessionId)
    // Without a delivery the turn runs here and its result is returned. With one, the session
    // decides when the prompt is used, and the caller gets undefined.
    if (!delivery) return session.executeTurn(turn)
    await session.deliver(turn, delivery)
    return undefined
  }

  async takeNextPrompt(sessionId: string): Promise<void> {
    await this.#getSessionOrThrow(sessionId).takeNext()
  }

  /** The session whose agent works in a folder at this moment. */
  findWorker(folder: string): string | undefined {
    return [...this.#sessions].find(([, session]) => session.hasTurn && session.folder === folder)?.[0]
  }

  /** Does something while no turn of the session begins. Refused while one runs. */
  whileAtRest<Result>(sessionId: string, work: () => Promise<Result>): Promise<Result> {
    // A session that is not live has no turn to hold back, so the work starts right away.
    return this.#sessions.get(sessionId)?.whileAtRest(work) ?? work()
  }

  hasTurn(sessionId: string): boolean {
    return this.#sessions.get(sessionId)?.hasTurn ?? false
  }

  async abort(sessionId: string, reason?: unknown): Promise<void> {
    const session = this.#sessions.get(sessionId)
    if (session) this.#reports.capture(CORE_TELEMETRY_EVENTS.SESSION.ABORTED, sessionId)
    session?.abort(reason)
    // Each child aborts its own children in turn, so the whole tree below the session is reached.
    // An id that is not live has no effect of its own.
    await Promise.all(this.#listChildren(sessionId).map((childId) => this.abort(childId, reason)))
  }

  /** Also ends a session that is only being started. */
  async stopSession(sessionId: string, { willRestart = false }: StopOptions = {}): Promise<void> {
    // A failed start is ignored here, because whoever started the session gets that error.
    await this.#startingSessions.get(sessionId)?.catch(() => {})
    const session = this.#sessions.get(sessionId)
    if (session) this.#reports.capture(CORE_TELEMETRY_EVENTS.SESSION.STOPPED, sessionId)
    await Promise.all([this.#stopChildren(sessionId), session?.close('stopped')])
    // A restart under the same id keeps these prompts for the session that follows.
    if (!willRestart) this.pendingPrompts.clearOfApplication(sessionId)
  }

  async deleteSession(sessionId: string): Promise<boolean> {
    // The session must have ended before its data goes, or it could still write to what is being
    // deleted.
    await this.stopSession(sessionId)
    this.pendingPrompts.clear({ sessionId })
    const { deleted } = await this.#service.deleteSession(sessionId)
    return deleted
  }

  async getSession(sessionId: string): Promise<EngineSessionRecord | undefined> {
    const live = this.#sessions.get(sessionId)
    if (live) return live.toRecord()
    // A blank id is answered with undefined without asking the service.
    return sessionId.trim() === '' ? undefined : this.#service.getSession(sessionId.trim())
  }

  async updateSessionMetadata(
    sessionId: string,
    change: (metadata: SessionMetadata) => SessionMetadata,
  ): Promise<void> {
    const live = this.#sessions.get(sessionId)
    // A live session applies the change itself. Otherwise the stored metadata is read, changed and
    // written back, with an empty object where there was none; an unknown id is passed over
    // silently.
    if (live) {
      await live.updateMetadata(change)
      return
    }
    const stored = await this.#service.getSession(sessionId)
    if (stored) await this.#service.updateSession({ sessionId, metadata: change(stored.metadata ?? {}) })
  }

  /** Newest first. */
  async listSessions(limit = 200): Promise<EngineSessionRecord[]> {
    const stored = await this.#service.listSessions(limit)
    const known = new Set(stored.map(({ sessionId }) => sessionId))
    const unstored = [...this.#sessions].filter(([sessionId]) => !known.has(sessionId))
    // The map runs from oldest to newest, so it is reversed. With a limit of 2, stored A and B,
    // and live C then D not yet stored, the result is D, C.
    return [...unstored.map(([, session]) => session.toRecord()).toReversed(), ...stored].slice(0, limit)
  }

  listSessionHistory(options?: SessionHistoryOptions): Promise<SessionHistoryRow[]> {
    const host = {
      // Uses this class's own list, so that live sessions not yet stored appear in the history
      // too.
      listSessions: (limit: number) => this.listSessions(limit),
      listSessionManifests: () => this.#service.listSessionManifests(),
      peekSessionMessages: async (sessionId: string) => {
        const live = this.#sessions.get(sessionId)
        // A session that continues an older conversation is stored with its first turn.
        return live && !live.artifacts ? live.readMessages() : this.#service.peekSessionMessages(sessionId)
      },
    }
    return listSessionHistory(host, options)
  }

  reconcileDeadSessions(): Promise<void> {
    return this.#service.reconcileDeadSessions()
  }

  async readSessionMessages(sessionId: string): Promise<ProviderMessage[]> {
    const id = sessionId.trim()
    if (id === '') return []
    return this.#sessions.get(id)?.readMessages() ?? this.#service.readSessionMessages(id)
  }

  /** Refused while a turn runs. */
  replaceMessages(sessionId: string, messages: readonly ProviderMessage[]): Promise<void> {
    return this.whileAtRest(sessionId, () => this.#replaceMessages(sessionId, messages))
  }

  /**
   * Removes the last messages from a conversation, and what its continuity record says of them. Call it inside of
   * `whileAtRest`.
   */
  async cutMessages(sessionId: string, remaining: readonly ProviderMessage[]): Promise<void> {
    // Calls the private method because the caller already holds `whileAtRest`, which the public
    // one would enter again.
    await this.#replaceMessages(sessionId, remaining)
    try {
      // The messages are already replaced at this point. A failure is therefore logged and not
      // thrown, since the cut itself has succeeded.
      this.#stores?.continuity?.cut(sessionId, remaining)
    } catch (error) {
      const message = 'The account of a session may tell of messages that are gone'
      this.#reports.warn('session.cut_continuity', message, error, { sessionId })
    }
  }

  async compactSession(sessionId: string, signal?: AbortSignal): Promise<CompactionResult> {
    // The method is async, so an id that is not live gives a rejected promise and not a direct
    // throw. The same goes for the methods below that forward to a session.
    return this.#getSessionOrThrow(sessionId.trim()).compact(signal)
  }

  async updateSessionModel(sessionId: string, modelId: string, config?: SessionConfig): Promise<void> {
    this.#getSessionOrThrow(sessionId).updateModel(modelId, config)
  }

  async listTools(sessionId: string): Promise<ToolDescription[]> {
    return this.#getSessionOrThrow(sessionId).listTools()
  }

  async loadDeferredTool(sessionId: string, name: string): Promise<string[]> {
    return this.#getSessionOrThrow(sessionId).loadTool(name)
  }

  async listDeferredTools(sessionId: string): Promise<DeferredTool[]> {
    return this.#getSessionOrThrow(sessionId).listDeferredTools()
  }

  async addTools(sessionId: string, tools: readonly AgentTool[]): Promise<string[]> {
    return this.#getSessionOrThrow(sessionId).addTools(tools)
  }

  async removeTools(sessionId: string, names: readonly string[]): Promise<string[]> {
    return this.#getSessionOrThrow(sessionId).removeTools(names)
  }

  async executeExternalTool(sessionId: string, name: string, input: unknown): Promise<unknown> {
    return this.#getSessionOrThrow(sessionId).executeExternalTool(name, input)
  }

  async dispose(): Promise<void> {
    // Set before the first wait, so that `startSession` refuses new sessions while the others
    // close.
    this.#isDisposed = true
    // Sessions still being opened enter the map first and are then closed with the rest. One that
    // fails to open does not hold this up.
    await Promise.allSettled(this.#startingSessions.values())
    const close = async ([sessionId, session]: [string, ActiveSession]) => {
      await session.close('disposed')
      this.pendingPrompts.clearOfApplication(sessionId)
    }
    await Promise.all([...this.#sessions].map(close))
  }

  async #replaceMessages(sessionId: string, messages: readonly ProviderMessage[]): Promise<void> {
    const live = this.#sessions.get(sessionId)
    // A live session has its own conversation in memory, so the change has to go through it and
    // not past it to the service.
    await (live ? live.replaceMessages(messages) : this.#service.replaceSessionMessages(sessionId, messages))
  }

  /** A session is live once: of two with the same id, only one could be stopped. */
  async #openSession(sessionId: string, input: StartInput, parent?: ParentAgent): Promise<ActiveSession> {
    // No await lies between this check and the entry in `#startingSessions`, so two calls with the
    // same id cannot both get through.
    if (this.#sessions.has(sessionId) || this.#startingSessions.has(sessionId)) {
      throw new Error(`Session already active: ${sessionId}`)
    }
    const opening = parent ? this.#createSession(sessionId, input, parent) : this.#prepareSession(sessionId, input)
    this.#startingSessions.set(sessionId, opening)
    // Also frees the id after a failure, so that the start can be tried again.
    return opening.finally(() => this.#startingSessions.delete(sessionId))
  }

  async #prepareSession(sessionId: string, input: StartInput): Promise<ActiveSession> {
    try {
      return await this.#createSession(sessionId, await this.#preparation.prepare(sessionId, input))
    } catch (error) {
      // Covers a failure of `prepare` itself as well as one while the session is created. Once a
      // session exists, its `onReleased` does this instead.
      await this.#preparation.release(sessionId)
      throw error
    }
  }

  async #createSession(sessionId: string, input: StartInput, parent?: ParentAgent): Promise<ActiveSession> {
    // Fails early for a parent that is not live, before anything is read. The parent is looked at
    // again below, because it can end during the reads.
    const parentSession = parent && this.#getSessionOrThrow(parent.sessionId)
    const storedMessages = await this.#service.readSessionMessages(sessionId)
    // A sub-agent keeps the config it has inherited; continuity is opened for sessions without a
    // parent.
    const config = parent ? input.config : openContinuity(input.config, sessionId, this.#stores?.continuity)
    // An agent that began anew would write over what is stored.
    const initialMessages = input.initialMessages?.length
      ? input.initialMessages
      : await resumeConversation(storedMessages, config.compaction?.continuity)
    const stored = await this.#service.getSession(sessionId)
    const usage = await SessionUsage.restore(this.#service, stored, storedMessages)
    // An id that is already stored passes, so an agent's stored session can be opened again on its
    // own. Just a new one is refused.
    if (!parent && !stored && findRootSession(sessionId) !== sessionId) {
      // The session's files would be deleted together with that other session.
      throw new Error(`The session id "${sessionId}" is that of an agent of another session.`)
    }
    // A sub-agent must not outlive a parent that was stopped meanwhile.
    if (parentSession && !parentSession.heritage) throw new SessionNotFoundError(parent.sessionId)
    const session = new ActiveSession({
      sessionId,
      input: { ...input, config: limitSideQuestion(config, stored), initialMessages },
      parent,
      stored,
      storedMessages,
      service: this.#service,
      compactionStore: this.#stores?.boundary,
      pendingPrompts: this.pendingPrompts,
      reports: this.#reports,
      executor: this.#executor,
      usage,
      onUsage: (used) => this.#addUsageOfHelper(parent, used),
      // The order matters. Children share what was prepared, so they end before it is released.
      // The id leaves the map last, so no session with the same id can start while the old one is
      // still being cleared away.
      onReleased: async () => {
        await this.#stopChildren(sessionId)
        if (!parent) await this.#preparation.release(sessionId)
        this.#sessions.delete(sessionId)
      },
    })
    // Entered before `#openSession` drops the id from `#startingSessions`, so the id is taken
    // without a gap.
    this.#sessions.set(sessionId, session)
    return session
  }

  #addUsageOfHelper(parent: ParentAgent | undefined, used: RunUsage): void {
    const session = parent && this.#sessions.get(parent.sessionId)
    if (!session) return
    session.usage.addOfHelper(used)
    // Climbs to the top: if A started B and B started C, what C uses is added to B and then to A.
    // It ends at a session without a parent, or at a parent that is no longer live.
    this.#addUsageOfHelper(session.parent, used)
  }

  async #stopChildren(sessionId: string): Promise<void> {
    await Promise.all(this.#listChildren(sessionId).map((childId) => this.stopSession(childId)))
  }

  #listChildren(sessionId: string): string[] {
    // Finds direct children alone; callers reach deeper levels by calling themselves for each
    // child.
    return [...this.#sessions].flatMap(([id, { parent }]) => (parent?.sessionId === sessionId ? [id] : []))
  }

  #getSessionOrThrow(sessionId: string): ActiveSession {
    const session = this.#sessions.get(sessionId)
    if (!session) throw new SessionNotFoundError(sessionId)
    return session
  }
}
