import {
  type AgentRuntimeEvent,
  type HumanTurn,
  type ModelChange,
  type ReliabilityExecutor,
  SessionRuntime,
} from '@loomdesk/engine-agents'
import { createHandlerAsync } from '@loomdesk/engine-llms'
import {
  addUsage,
  type AgentTool,
  createMessageId,
  formatDisplayUserInput,
  formatError,
  type PromptDelivery,
  type ProviderMessage,
  type RunFinishReason,
  type RunUsage,
  type SessionStatus,
  type SessionStreamEvent,
  type ToolDescription,
} from '@loomdesk/engine-shared'
import { createCoreSessionSnapshot } from '../checkpoints/index.ts'
import { type CompactionStore, createContextCompactionPrepareTurn } from '../extensions/context/index.ts'
import { resumeConversation } from '../extensions/continuity/index.ts'
import {
  isCompactionSummary,
  mergeTranscriptMessages,
  type SessionArtifacts,
  type EngineSessionRecord,
  type SessionMetadata,
  type SessionService,
} from '../sessions/index.ts'
import {
  buildTelemetryAgentIdentity,
  captureTaskCompleted,
  emitSessionCreationTelemetry,
  reportWorkspace,
} from '../telemetry/index.ts'
import type { DeferredTool } from '../tool-index/index.ts'
import { openContextFiles } from './contextFiles.ts'
import type { HostReports } from './hostReports.ts'
import type { PendingPrompts } from './pendingPrompts.ts'
import { normalizeRuntimeCapabilities, SessionTools } from './sessionTools.ts'
import { ActiveSessionState } from './activeSessionState.ts'
import type { SessionUsage } from './sessionUsage.ts'
import { createHistorySearch } from './historySearch.ts'
import { TranscriptWriter, UNFINISHED_ANSWER_MS } from './transcriptWriter.ts'
import {
  buildSteeringMessage,
  loadUserFileContent,
  prepareTurnInput,
  requirePrompt,
  resolveWorkspacePath,
} from './turnInput.ts'
import type {
  CompactionResult,
  ParentAgent,
  SessionConfig,
  StartInput,
  TurnEnd,
  TurnInput,
  TurnNotes,
  TurnResult,
} from './types.ts'

interface ActiveSessionOptions {
  sessionId: string
  input: StartInput
  /** Set for a sub-agent. */
  parent?: ParentAgent
  /** What an earlier process has left of the session. */
  stored?: EngineSessionRecord
  storedMessages: readonly ProviderMessage[]
  service: SessionService
  compactionStore?: CompactionStore
  pendingPrompts: PendingPrompts
  reports: HostReports
  /** Shared, since it knows which providers have trouble. */
  executor: ReliabilityExecutor
  usage: SessionUsage
  /** Told the usage of each run, which also counts for the agents above this one. */
  onUsage: (usage: RunUsage) => void
  /** Called once the session is over. Whoever waits for its end waits for this as well. */
  onReleased: () => Promise<void>
}

/** What a change of model takes over from the new configuration. A field that it lacks is cleared. */
const MODEL_FIELDS = [
  'providerId',
  'apiKey',
  'apiKeyResolver',
  'baseUrl',
  'headers',
  'routingProviderId',
  'accountId',
  'providerConfig',
  'thinking',
  'reasoningEffort',
  'fastMode',
  'knownModels',
  'temperature',
  'systemPrompt',
  'toolContextMetadata',
] as const

/**
 * The model decides which of them an agent has. They are removed together, or the next model would bring the other one back.
 */
const EDITING_TOOLS = ['editor', 'apply_patch']

/** One live session: its agent, its turns and its transcript. */
export class ActiveSession {
  readonly #options: ActiveSessionOptions
  readonly #state: ActiveSessionState
  readonly #tools: SessionTools
  readonly #agent: SessionRuntime
  readonly #transcript: TranscriptWriter
  /** What the agent has said of an answer so far. It is stored as well, for the case that this process dies. */
  #unfinishedAnswer: ProviderMessage | undefined
  /** Some of the transcript was not in the agent's context to begin with. */
  #hasEarlierMessages: boolean
  #config: SessionConfig
  #modelChange: ModelChange | undefined
  /** The turn in progress, or whatever else keeps the next one waiting. */
  #work: { stop: AbortController; done: Promise<unknown>; isTurn: boolean } | undefined
  #onMessageStored: (() => void) | undefined
  /** Notes that the agent was given with a message that is not stored yet. */
  readonly #notes: TurnNotes[] = []
  /** Ends the wait after the agent's last word. */
  #endWait: (() => void) | undefined
  #lastInteractiveTurnFinishReason: RunFinishReason | undefined
  readonly #workspaceReport: Promise<void>
  #hasReportedCompletion = false
  #compaction: Promise<CompactionResult> | undefined
  #closing: Promise<void> | undefined

  constructor(options: ActiveSessionOptions) {
    const { sessionId, input, parent, stored, storedMessages, service, pendingPrompts, reports, usage } = options
    const { config, interactive = false, source = 'core', sessionMetadata: metadata } = input
    this.#options = options
    this.#config = config
    this.#state = new ActiveSessionState({
      sessionId,
      interactive,
      source,
      metadata,
      parent,
      stored,
      service,
      reports,
      usage,
      identifyAgent: () => this.#identity,
    })
    const searchHistory = createHistorySearch((id) =>
      id === sessionId ? this.readMessages() : service.readSessionMessages(id),
    )
    this.#tools = new SessionTools({
      config,
      capabilities: normalizeRuntimeCapabilities({ toolExecutors: { searchHistory } }, input.capabilities),
      addTools: (tools) => this.#agent.addTools(tools),
      showOutput: (toolCallId, chunk) =>
        reports.emit({ type: 'chunk', payload: { sessionId, stream: 'stdout', toolCallId, chunk, ts: Date.now() } }),
    })
    this.#agent = new SessionRuntime(this.#createAgentConfig(), {
      createHandler: createHandlerAsync,
      executor: options.executor,
      ownsExtensions: !parent,
    })
    const initialMessages = withIds(input.initialMessages ?? [])
    this.#agent.restore(initialMessages)
    this.#hasEarlierMessages = mergeTranscriptMessages(storedMessages, initialMessages).length > initialMessages.length
    this.#agent.subscribeEvents((event) => this.#dispatchAgentEvent(event))
    this.#transcript = new TranscriptWriter({
      read: () => [...this.#agent.getMessages(), ...(this.#unfinishedAnswer ? [this.#unfinishedAnswer] : [])],
      store: async (messages) => {
        await service.persistSessionMessages(sessionId, messages, this.#config.systemPrompt)
        pendingPrompts.settle(sessionId, messages)
      },
      onDeferredFailure: (error) => this.#reportUnsaved(error),
    })
    this.#reportCreation(stored !== undefined)
    this.#workspaceReport = reportWorkspace(config.telemetry, resolveWorkspacePath(config)).catch((error: unknown) => {
      reports.warn('session.workspace', 'The workspace of a session could not be reported', error, { sessionId })
    })
  }

  get parent(): ParentAgent | undefined {
    return this.#options.parent
  }

  get usage(): SessionUsage {
    return this.#options.usage
  }

  /** What it hands on to the agents that it starts. Nothing once it ends: they would outlive it. */
  get heritage(): StartInput | undefined {
    const { capabilities, source } = this.#options.input
    return this.#closing ? undefined : { config: this.#config, capabilities, source }
  }

  /** The folder in which its agent works. */
  get folder(): string {
    return resolveWorkspacePath(this.#config)
  }

  /** Whether a turn runs or is being prepared. */
  get hasTurn(): boolean {
    return this.#work?.isTurn ?? false
  }

  get artifacts(): SessionArtifacts | undefined {
    return this.#state.artifacts
  }

  toRecord(): EngineSessionRecord {
    return this.#state.toRecord(this.#config)
  }

  updateMetadata(change: (metadata: SessionMetadata) => SessionMetadata): Promise<void> {
    return this.#state.updateMetadata(change)
  }

  listTools(): ToolDescription[] {
    return this.#agent.listTools()
  }

  loadTool(name: string): Promise<string[]> {
    return this.#tools.load(name)
  }

  listDeferredTools(): Promise<DeferredTool[]> {
    return this.#tools.listDeferred()
  }

  /** Answers the names of those that the agent has got. */
  addTools(tools: readonly AgentTool[]): string[] {
    return this.#tools.add(tools)
  }

  /** Answers the names that were there to remove. */
  removeTools(names: readonly string[]): string[] {
    const removed = EDITING_TOOLS.some((name) => names.includes(name)) ? [...names, ...EDITING_TOOLS] : names
    const removedTools = [...(this.#config.removedTools ?? []), ...removed]
    this.#config = { ...this.#config, removedTools }
    this.#tools.remove(removed, this.#config)
    return this.#agent.removeTools(removed)
  }

  executeExternalTool(name: string, input: unknown): Promise<unknown> {
    return this.#agent.executeExternalTool(name, input, this.#tools.find(name))
  }

  /**
   * Runs a turn now and answers how it went; nothing when there was nothing to say. `onStored` is called once no crash can
   * lose its message any more, or once it could not be stored, which is reported.
   */
  async executeTurn(input: TurnInput, onStored?: () => void): Promise<TurnResult | undefined> {
    const turn = this.#occupy((signal) => this.#runTurn(input, signal, onStored), true)
    const result = await reportEnd(turn, input)
    // What waits behind a failed turn would most likely fail as well. It stays in sight until the person goes on.
    if (result?.finishReason !== 'error') this.drain()
    return result
  }

  /** Settles when the prompt waits for its turn, or when that turn runs and the prompt is stored. */
  async deliver(input: TurnInput, delivery: PromptDelivery): Promise<void> {
    const { sessionId, pendingPrompts } = this.#options
    const isFromPerson = input.label === undefined
    if (isFromPerson && !input.isRetry) requirePrompt(input.prompt)
    if (input.isRetry || (this.#isIdle && pendingPrompts.isEmpty({ sessionId }))) {
      await this.#begin(input)
      return
    }
    // Where not even what waits can have its turn, whoever sends hears of it.
    if (isFromPerson && this.#takesNext) await this.takeNext()
    if (this.#closing) throw this.#stoppedError()
    pendingPrompts.add(sessionId, { ...input, delivery })
    // After a failed turn, the queue only goes on when a person sends something.
    if (isFromPerson) this.drain()
  }

  /**
   * Gives the next waiting prompt its turn, if there is one and nothing else goes on. Settles as `deliver` does. When it
   * fails, the prompt still waits.
   */
  async takeNext(): Promise<void> {
    const { sessionId, pendingPrompts } = this.#options
    const next = this.#isIdle ? pendingPrompts.takeNext(sessionId) : undefined
    if (next) await this.#begin(next)
  }

  /** Begins `takeNext` without waiting for it, and reports a failure. */
  drain(): void {
    const { sessionId, reports } = this.#options
    this.#endWait?.()
    if (!this.#takesNext) return
    this.takeNext().catch((error: unknown) => {
      reports.warn('session.queued_turn', 'A queued prompt could not run', error, { sessionId })
    })
  }

  /** Stops the turn in progress, and with it what waits behind it. The session stays live. */
  abort(reason?: unknown): void {
    const { sessionId, pendingPrompts } = this.#options
    pendingPrompts.clear({ sessionId })
    this.#stopTurn(reason)
  }

  /** Stops whatever goes on and lets the session go. Nothing that its agent has started runs afterwards. */
  close(endReason: 'stopped' | 'disposed'): Promise<void> {
    return (this.#closing ??= this.#close(endReason))
  }

  /** With a configuration, the change counts from the next turn; without one, at once. */
  updateModel(modelId: string, config?: SessionConfig): void {
    if (config) {
      const fields = MODEL_FIELDS.map((field) => [field, config[field]])
      this.#modelChange = { ...(Object.fromEntries(fields) as ModelChange), modelId }
      return
    }
    this.#changeConnection({ modelId })
    if (this.#modelChange) this.#modelChange = { ...this.#modelChange, modelId }
  }

  /** The whole conversation, with what has left the agent's context. */
  async readMessages(): Promise<ProviderMessage[]> {
    const { sessionId, service } = this.#options
    const live = this.#agent.getMessages()
    if (!live.some(isCompactionSummary) && !this.#hasEarlierMessages) return live
    await this.#transcript.flush().catch((error: unknown) => this.#reportUnsaved(error))
    return mergeTranscriptMessages(await service.readSessionMessages(sessionId), live)
  }

  /** Makes these the conversation, for the agent as well. Call it inside of `whileAtRest`. */
  async replaceMessages(newMessages: readonly ProviderMessage[]): Promise<void> {
    const messages = withIds(newMessages)
    await this.#options.service.replaceSessionMessages(this.#options.sessionId, messages)
    const live = await resumeConversation(messages, this.#config.compaction?.continuity)
    this.#agent.restore(live)
    this.#hasEarlierMessages = live.length < messages.length
  }

  /** Does something while no turn begins. Refused while one runs. */
  async whileAtRest<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await this.#occupy(work)
    } finally {
      this.#goOnAfterTurn()
    }
  }

  /** Sums up the older part of the conversation, whatever its size. Refused while a turn runs. */
  compact(signal?: AbortSignal): Promise<CompactionResult> {
    return (this.#compaction ??= this.#compact(signal).finally(() => {
      this.#compaction = undefined
    }))
  }

  async #compact(signal?: AbortSignal): Promise<CompactionResult> {
    const agent = this.#agent
    let usage: CompactionResult['usage'] = { inputTokens: 0, outputTokens: 0 }
    try {
      return await this.#occupy(async (stopped) => {
        this.#applyModelChange()
        const messagesBefore = agent.getMessages().length
        const compacted = await agent.compact(signal ? AbortSignal.any([signal, stopped]) : stopped, (report) => {
          usage = addUsage(usage, report)
        })
        this.#addUsage(usage)
        // No turn follows that would store it.
        if (compacted) await this.#trySave()
        return { compacted, messagesBefore, messagesAfter: agent.getMessages().length, usage }
      })
    } finally {
      this.#goOnAfterTurn()
    }
  }

  /**
   * Gives the next prompt its turn after work that was no turn. After a failed turn, and before the first one, it waits for
   * a person.
   */
  #goOnAfterTurn(): void {
    const lastEnd = this.#lastInteractiveTurnFinishReason
    if (lastEnd !== undefined && lastEnd !== 'error') this.drain()
  }

  #stopTurn(reason?: unknown): void {
    this.#work?.stop.abort(reason)
    this.#agent.abort(reason)
  }

  get #isIdle(): boolean {
    return !this.#work && !this.#closing
  }

  get #takesNext(): boolean {
    return this.#isIdle && this.#config.takesNextPrompt?.() !== false
  }

  /** Runs a turn or other work that excludes turns. Rejects while some other is under way. */
  #occupy<Result>(work: (signal: AbortSignal) => Promise<Result>, isTurn = false): Promise<Result> {
    if (this.#closing) return Promise.reject(this.#stoppedError())
    if (this.#work) return Promise.reject(new Error(`Session ${this.#options.sessionId} is running a turn.`))
    const stop = new AbortController()
    const done = work(stop.signal).finally(() => {
      if (this.#work?.done === done) this.#work = undefined
    })
    this.#work = { stop, done, isTurn }
    return done
  }

  #stoppedError(): Error {
    return new Error(`Session ${this.#options.sessionId} was stopped.`)
  }

  /** Settles once the turn runs and its message is stored. What goes wrong later is told by events. */
  #begin(input: TurnInput): Promise<void> {
    return new Promise((resolve, reject) => {
      this.executeTurn(input, resolve).then(() => resolve(), reject)
    })
  }

  async #runTurn(input: TurnInput, signal: AbortSignal, onStored?: () => void): Promise<TurnResult | undefined> {
    this.#applyModelChange()
    try {
      if (input.isRetry) {
        await this.#state.ensureSessionPersisted(this.#config, '')
        await this.#state.updateStatus('running')
        onStored?.()
        return await this.#askAgent(undefined, signal, input.signal)
      }
      const turn = await this.#prepareTurn(input, signal)
      if (!turn) return undefined
      this.#onMessageStored = onStored
      return await this.#askAgent(turn, signal, input.signal)
    } finally {
      for (const left of this.#notes.splice(0)) left.giveBack()
    }
  }

  /** Answers nothing when there is nothing to say. */
  async #prepareTurn(input: TurnInput, signal: AbortSignal): Promise<HumanTurn | undefined> {
    try {
      const notes = await this.#readNotes(input)
      // An earlier turn has brought the notes for which the application wanted this one.
      if (!notes && input.label !== undefined && input.prompt === '') return undefined
      const turn = await prepareTurnInput(this.#config, input, signal, notes)
      await this.#state.ensureSessionPersisted(this.#config, formatDisplayUserInput(input.prompt))
      await this.#state.updateStatus('running')
      return turn
    } catch (error) {
      this.#takeBackUnheard()
      throw error
    }
  }

  /** Messages that were taken for the agent and did not reach its conversation wait again. */
  #takeBackUnheard(): void {
    const { sessionId, pendingPrompts } = this.#options
    pendingPrompts.takeBack(sessionId, this.#agent.getMessages())
  }

  /** What the agent is told beside a message. It counts as told once the conversation with it is stored. */
  async #readNotes({ label }: TurnInput): Promise<string | undefined> {
    const notes = await this.#config.readNotes?.(label === undefined)
    if (notes) this.#notes.push(notes)
    return notes?.text
  }

  #confirmNotes(): void {
    for (const told of this.#notes.splice(0)) told.confirm()
  }

  /** Without a turn, the agent answers what it has been asked already. */
  async #askAgent(turn: HumanTurn | undefined, signal: AbortSignal, ownSignal?: AbortSignal): Promise<TurnResult> {
    const stopThis = () => this.#stopTurn(ownSignal?.reason)
    ownSignal?.addEventListener('abort', stopThis)
    if (ownSignal?.aborted) stopThis()
    let finishReason: RunFinishReason = 'error'
    try {
      const result = await this.#executeAgentTurn(turn, signal)
      finishReason = result.finishReason
      return result
    } catch (error) {
      this.#announceError(error, false)
      throw error
    } finally {
      ownSignal?.removeEventListener('abort', stopThis)
      await this.#completeTurn(finishReason)
    }
  }

  async #executeAgentTurn(turn: HumanTurn | undefined, signal: AbortSignal): Promise<TurnResult> {
    const run = turn ? this.#agent.continue(turn) : this.#agent.retry()
    // A stop that came during the preparation found no run. What the person wrote is kept this way.
    if (signal.aborted) this.#agent.abort(signal.reason)
    try {
      const result = await run
      const hasSubmitted = result.toolCalls.some(({ name, error }) => name === 'submit_and_exit' && !error)
      if (hasSubmitted) this.#reportCompletion('submit_and_exit')
      this.#addUsage(result.usage)
      return result
    } finally {
      this.#unfinishedAnswer = undefined
      await this.#transcript.save().catch((error: unknown) => {
        this.#reportUnsaved(error)
        this.#announceError(error, true)
      })
      this.#takeBackUnheard()
    }
  }

  #applyModelChange(): void {
    const change = this.#modelChange
    if (!change) return
    this.#modelChange = undefined
    this.#changeConnection(change)
  }

  #changeConnection(change: Partial<ModelChange>): void {
    this.#config = { ...this.#config, ...change }
    this.#tools.configure(this.#config)
    const tools = this.#tools.list()
    this.#agent.updateConnection({ ...change, toolContextMetadata: this.#toolContextMetadata, tools }, true)
  }

  async #completeTurn(finishReason: RunFinishReason): Promise<void> {
    // `close` reports how the session has ended.
    if (this.#closing) return
    if (!this.#options.input.interactive) {
      this.#closing = this.#finalizeSingleRun(finishReason)
      await this.#closing
      return
    }
    this.#lastInteractiveTurnFinishReason = finishReason
    const hasFailed = finishReason === 'error'
    await this.#state.storeStatus(hasFailed ? 'failed' : 'idle', hasFailed ? 1 : null)
    // Listeners may send the next message at once, so the turn has to be over for the session first.
    this.#work = undefined
    this.#state.reportStatus()
    await this.#announceSnapshot()
  }

  async #announceSnapshot(): Promise<void> {
    const { sessionId, usage, reports } = this.#options
    if (!this.#state.artifacts || !reports.wantsSnapshots(sessionId)) return
    try {
      const snapshot = createCoreSessionSnapshot({
        session: this.toRecord(),
        messages: await this.readMessages(),
        usage: usage.own,
        aggregateUsage: usage.aggregate,
      })
      reports.emit({ type: 'session_snapshot', payload: { sessionId, snapshot } })
    } catch (error) {
      reports.warn('session.snapshot', 'A session could not be read for its snapshot', error, { sessionId })
    }
  }

  #finalizeSingleRun(finishReason: RunFinishReason): Promise<void> {
    const { sessionId, pendingPrompts } = this.#options
    // A session that is not interactive takes no further prompts.
    pendingPrompts.clear({ sessionId })
    if (finishReason === 'aborted' || this.#work?.stop.signal.aborted) return this.#release(finishReason, 'cancelled')
    return this.#release(finishReason, finishReason === 'error' ? 'failed' : 'completed')
  }

  async #close(endReason: string): Promise<void> {
    const status = this.#work ? 'cancelled' : this.#resolveInteractiveStopStatus()
    this.#stopTurn('session_stop')
    await this.#work?.done.catch(() => {})
    await this.#release(endReason, status)
  }

  #resolveInteractiveStopStatus(): SessionStatus {
    const reason = this.#lastInteractiveTurnFinishReason
    if (reason === 'error') return 'failed'
    return reason === 'completed' ? 'completed' : 'cancelled'
  }

  async #release(reason: string, status: SessionStatus): Promise<void> {
    const { sessionId, pendingPrompts, reports, onReleased } = this.#options
    if (this.#state.artifacts) await this.#trySave()
    this.#transcript.close()
    pendingPrompts.takeBack(sessionId, [])
    if (!this.#state.hasEnded) await this.#state.updateStatus(status, status === 'failed' ? 1 : 0)
    if (status === 'completed') this.#reportCompletion('session_end')
    const reportFailure = (error: unknown) => {
      reports.warn('session.release', 'A session did not end cleanly', error, { sessionId })
    }
    const endings = [this.#agent.shutdown(), this.#tools.settle(), this.#workspaceReport]
    await Promise.all(endings.map((ending) => ending.catch(reportFailure)))
    await onReleased()
    if (!this.#options.input.interactive) await this.#announceSnapshot()
    reports.emit({ type: 'ended', payload: { sessionId, reason, ts: Date.now() } })
  }

  get #toolContextMetadata() {
    const { toolContextMetadata, telemetry } = this.#config
    return { ...toolContextMetadata, ...(telemetry && { telemetry }) }
  }

  #createAgentConfig() {
    const { config, capabilities } = this.#options.input
    const { sessionId, parent, pendingPrompts, compactionStore } = this.#options
    const { hooks } = config
    return {
      ...config,
      sessionId,
      parentAgentId: parent?.agentId,
      tools: this.#tools.list(),
      findWaitingTool: (name: string) => this.#tools.findWaiting(name),
      requestToolApproval: capabilities?.requestToolApproval,
      toolContextMetadata: this.#toolContextMetadata,
      userFileContentLoader: loadUserFileContent,
      onMessagesChanged: async () => {
        await this.#trySave()
        this.#confirmNotes()
        this.#onMessageStored?.()
      },
      prepareTurn: createContextCompactionPrepareTurn({
        sessionId,
        cwd: config.cwd,
        compaction: config.compaction,
        compactionStore,
        saveTranscript: () => this.#transcript.save(),
        ...openContextFiles(sessionId, config, capabilities),
        logger: config.logger,
      }),
      consumePendingUserMessage: async (isLastWord: boolean) => {
        const prompt = isLastWord ? await this.#waitForMore() : pendingPrompts.consumeSteer(sessionId)
        if (!prompt) return undefined
        const notes = prompt.label === undefined ? await this.#readNotes(prompt) : undefined
        return buildSteeringMessage(this.#config, prompt, notes)
      },
      hooks: {
        ...hooks,
        onEvent: async (event: AgentRuntimeEvent) => {
          await hooks?.onEvent?.(event)
          if (event.type === 'assistant-text-delta') this.#keepUnfinishedAnswer(event.accumulatedText)
          if (event.type === 'message-added') this.#unfinishedAnswer = undefined
          const isFromPerson = event.type === 'message-added' && event.message.role === 'user'
          if (event.type === 'assistant-message' || isFromPerson) await this.#trySave()
          else if (event.type === 'message-added') this.#transcript.deferSaving()
          if (isFromPerson) this.#confirmNotes()
        },
      },
    }
  }

  #keepUnfinishedAnswer(text: string): void {
    if (text.trim() === '') return
    const { id = createMessageId(), ts = Date.now() } = this.#unfinishedAnswer ?? {}
    const metadata = { interrupted: true }
    this.#unfinishedAnswer = { id, role: 'assistant', content: [{ type: 'text', text }], ts, metadata }
    this.#transcript.deferSaving(UNFINISHED_ANSWER_MS)
  }

  /** Lets the application keep the turn open. What a person writes meanwhile reaches the agent at once. */
  async #waitForMore(): Promise<TurnInput | undefined> {
    const { sessionId, pendingPrompts } = this.#options
    const interruption = new AbortController()
    const stopped = this.#work?.stop.signal ?? interruption.signal
    const more = this.#config.keepTurnOpen?.(AbortSignal.any([interruption.signal, stopped]))
    if (!more) return undefined
    this.#endWait = () => interruption.abort()
    if (pendingPrompts.list({ sessionId }).length > 0) this.#endWait()
    try {
      return (await more) ?? pendingPrompts.consumeNext(sessionId)
    } finally {
      this.#endWait = undefined
    }
  }

  /** The agent goes on when this fails: the next write carries everything again. */
  #trySave(): Promise<void> {
    return this.#transcript.save().catch((error: unknown) => this.#reportUnsaved(error))
  }

  #reportUnsaved(error: unknown): void {
    const { sessionId, reports } = this.#options
    const { providerId, modelId } = this.#config
    const operation = 'session.persist_messages_after_assistant_response'
    const message = 'Failed to persist session messages after assistant response'
    reports.warn(operation, message, error, { sessionId, providerId, modelId })
  }

  #reportCreation(isRestart: boolean): void {
    const { telemetry, providerId } = this.#config
    const { sessionId } = this.#options
    emitSessionCreationTelemetry(telemetry, { sessionId, providerId, isRestart, agent: this.#telemetryIdentity })
  }

  /** An agent that has handed in its work is done. What a person asks for afterwards is no second task. */
  #reportCompletion(source: 'submit_and_exit' | 'session_end'): void {
    if (this.#hasReportedCompletion) return
    this.#hasReportedCompletion = true
    const { telemetry, mode } = this.#config
    const { sessionId, provider, model: modelId, startedAt } = this.toRecord()
    const durationMs = Date.now() - Date.parse(startedAt)
    const agent = this.#telemetryIdentity
    captureTaskCompleted(telemetry, { sessionId, provider, modelId, mode, durationMs, source, agent })
  }

  get #telemetryIdentity() {
    return buildTelemetryAgentIdentity({ ...this.#identity, parentAgentId: this.parent?.agentId })
  }

  get #identity() {
    return { agentId: this.#agent.getAgentId(), conversationId: this.#agent.getConversationId() }
  }

  #addUsage(usage: RunUsage): void {
    this.#options.usage.add(usage)
    this.#options.onUsage(usage)
  }

  /** Reports an error for which the agent itself has no event. */
  #announceError(error: unknown, recoverable: boolean): void {
    const { name, message } = error instanceof Error ? error : new Error(formatError(error))
    this.#dispatchAgentEvent({ type: 'error', error: { name, message }, recoverable, iteration: 0 })
  }

  #dispatchAgentEvent(event: SessionStreamEvent): void {
    const { sessionId, parent, reports } = this.#options
    const origin = parent && { ...this.#identity, parentAgentId: parent.agentId }
    reports.emit({ type: 'agent_event', payload: { sessionId, event: { ...event, ...origin } } })
  }
}

/** Tells whoever has started a turn how it went, also when it failed before it began. */
async function reportEnd<Result extends TurnEnd | undefined>(
  turn: Promise<Result>,
  { onEnd }: TurnInput,
): Promise<Result> {
  const usage = { inputTokens: 0, outputTokens: 0 }
  try {
    const result = await turn
    onEnd?.(result ?? { finishReason: 'completed', text: '', usage })
    return result
  } catch (error) {
    onEnd?.({ finishReason: 'error', text: formatError(error), usage })
    throw error
  }
}

/** A message without an id would get another one at each write, and later stand in the transcript twice. */
function withIds(messages: readonly ProviderMessage[]): ProviderMessage[] {
  return messages.map((message) => (message.id?.trim() ? message : { ...message, id: createMessageId() }))
}
