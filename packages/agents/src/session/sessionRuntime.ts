import {
  agentMessagesToMessagesWithMetadata,
  type AgentTool,
  buildInitialUserContent,
  formatDisplayUserInput,
  formatError,
  leveledLog,
  type MessageMetadata,
  messageToAgentMessages,
  type ProviderMessage,
  raceWithAbort,
  type RunFinishReason,
  type SessionStreamEvent,
  type ToolContextMetadata,
  type ToolDescription,
  type UsageReport,
} from '@loomdesk/engine-shared'
import type { SessionExtension } from '../extensions/types.ts'
import { describeTurnFailure, type ReliabilityExecutor } from '../model/index.ts'
import { AgentRuntime } from '../runtime/agentRuntime.ts'
import type { AgentRunResult, AgentRuntimeConfig, AgentRuntimeEvent } from '../runtime/types.ts'
import type { AgentConfig, ModelChange, SummaryPreparer } from './agentConfig.ts'
import { type AgentResult, deriveFinishReason, findMistakeStop, type ToolCallRecord } from './agentResult.ts'
import { ConversationStore } from './conversationStore.ts'
import { settleAll, throwFailures } from './failures.ts'
import { type MistakeLimitError, RunGuard } from './runGuard.ts'
import { createAgentRuntimeConfig } from './runtimeConfig.ts'
import { RuntimeEventAdapter, toRunUsage } from './runtimeEventAdapter.ts'
import { type DeferredExtensionTool, type MessageRequest, SessionExtensions } from './sessionExtensions.ts'
import { type CreateModelHandler, type RetryNotice, SessionModels } from './sessionModels.ts'
import { keepStoredForms, toAgentMessages, toStoredMessages } from './storedMessages.ts'

export interface SessionRuntimeOptions {
  createHandler: CreateModelHandler
  /** Sessions that share one also share what it knows of the providers' troubles. */
  executor?: ReliabilityExecutor
  /** False for an agent that shares the extensions of its parent, which disposes of them itself. */
  ownsExtensions?: boolean
}

/** One message of a person, with its images and files. */
export interface HumanTurn {
  userMessage: string
  /** The part of the message that the person typed, where the host has added something. */
  typedText?: string
  /** Data URLs or bare base64. */
  userImages?: readonly string[]
  /** Paths. */
  userFiles?: readonly string[]
  /** Of the stored message. */
  metadata?: MessageMetadata
  /** What tools read in this turn beside the facts of the session. */
  toolContextMetadata?: ToolContextMetadata | undefined
}

export type SessionStreamListener = (event: SessionStreamEvent) => void

/** The run in progress. */
interface ActiveRun {
  readonly startedAt: Date
  readonly toolCalls: ToolCallRecord[]
  /** Aborted with the run, also while there is no runtime yet. */
  readonly controller: AbortController
  /** False once the run has ended, or another conversation has taken the place of its own. */
  ownsConversation: boolean
  runtime?: AgentRuntime
  result?: Promise<AgentResult>
}

const CONTINUE_BROKEN_ANSWER =
  '[SYSTEM] The connection broke, and your answer ended in the middle. Go on where it ended, and repeat nothing.'

/** The fields of a connection that `updateConnection` changes one by one. */
const MERGED_FIELDS = [
  'providerId',
  'modelId',
  'apiKey',
  'apiKeyResolver',
  'baseUrl',
  'headers',
  'routingProviderId',
  'accountId',
  'providerConfig',
  'reasoningEffort',
  'thinking',
  'thinkingBudgetTokens',
] as const

/**
 * The agent of one session. It keeps the conversation, the tools, the extensions and the connection to the model, and
 * gives each run an agent runtime of its own.
 */
export class SessionRuntime {
  readonly #agentId = `agent_${crypto.randomUUID()}`
  readonly #conversation = new ConversationStore()
  readonly #adapter = new RuntimeEventAdapter()
  readonly #listeners = new Set<SessionStreamListener>()
  readonly #extensions: SessionExtensions
  readonly #models: SessionModels
  readonly #ownsExtensions: boolean
  readonly #closedExtensions = new Set<SessionExtension>()
  readonly #stopFollowingParent: () => void
  #config: AgentConfig
  #run: ActiveRun | undefined
  /** Of the last turn, with which a retry goes on. */
  #turnMetadata: ToolContextMetadata | undefined
  #shutdownCalled = false
  #closing: Promise<void> | undefined
  #isClosed = false

  constructor(config: AgentConfig, { createHandler, executor, ownsExtensions = true }: SessionRuntimeOptions) {
    this.#config = config
    this.#ownsExtensions = ownsExtensions
    this.#models = new SessionModels({
      createHandler,
      executor,
      onRetry: (notice) => this.#announceRetry(notice),
    })
    this.#extensions = new SessionExtensions({
      getConfig: () => this.#config,
      conversation: this.#conversation,
      onError: (error) => this.#reportExtensionError(error),
    })
    const { abortSignal } = config
    const abortWithParent = () => this.abort(abortSignal?.reason)
    abortSignal?.addEventListener('abort', abortWithParent)
    this.#stopFollowingParent = () => abortSignal?.removeEventListener('abort', abortWithParent)
  }

  /** Gives the agent a new task. What earlier runs have left of a conversation is put away, so a chat uses `continue`. */
  run(task: string | HumanTurn): Promise<AgentResult> {
    if (!this.#refuseRun() && this.#conversation.isSessionStarted()) this.#conversation.clearHistory()
    return this.executeRun(task)
  }

  /** Sends the next message of a conversation, or the first. */
  continue(turn: string | HumanTurn): Promise<AgentResult> {
    return this.executeRun(turn)
  }

  /** Asks the model again with the conversation as a failed run has left it. */
  retry(): Promise<AgentResult> {
    return this.executeRun()
  }

  /**
   * Goes on with the conversation until there is an end. A run that fails or is stopped has a result as well: it
   * rejects only when the session itself could not do its part.
   */
  executeRun(input?: string | HumanTurn): Promise<AgentResult> {
    const refusal = this.#refuseRun()
    if (refusal) return Promise.reject(refusal)

    const run: ActiveRun = {
      startedAt: new Date(),
      toolCalls: [],
      controller: new AbortController(),
      ownsConversation: true,
    }
    this.#run = run
    run.result = this.#execute(run, typeof input === 'string' ? { userMessage: input } : input).finally(() => {
      run.ownsConversation = false
      this.#run = undefined
    })
    return run.result
  }

  canStartRun(): boolean {
    return !this.#run
  }

  /** Stops the run in progress, if there is one. The next run is not affected. */
  abort(reason?: unknown): void {
    if (!this.#run) return
    // Callers that await the run get its failure. Without any, it must not count as an unhandled rejection.
    this.#run.result?.catch(() => {})
    this.#stop(this.#run, reason === undefined || reason === null ? undefined : formatError(reason))
  }

  /** Closes the models and the extensions, once. What could not be closed is tried again by the next call. */
  async shutdown(): Promise<void> {
    if (this.#isClosed) return
    if (!this.#closing) {
      if (this.#run && !this.#run.controller.signal.aborted) {
        throw new Error(`SessionRuntime.shutdown called while a run is in progress (agentId=${this.#agentId})`)
      }
      this.#shutdownCalled = true
      this.#stopFollowingParent()
      this.#closing = this.#closeSession(this.#run?.result).finally(() => {
        this.#closing = undefined
      })
    }
    await this.#closing
  }

  /** Answers how to stop listening. */
  subscribeEvents(listener: SessionStreamListener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  getAgentId(): string {
    return this.#agentId
  }

  getConversationId(): string {
    return this.#conversation.getConversationId()
  }

  /** The conversation as it is stored: without what the loop has written for the model only. */
  getMessages(): ProviderMessage[] {
    return this.#conversation.getMessages()
  }

  /** Replaces the conversation. A run in progress is stopped and adds nothing to the new one. */
  restore(messages: readonly ProviderMessage[]): void {
    if (this.#run) this.#run.ownsConversation = false
    this.abort('Agent state restored')
    this.#conversation.restore(messages)
  }

  /**
   * Has the conversation prepared as if it had become too long, between two runs. Answers whether it is another one now.
   */
  async compact(signal: AbortSignal, countUsage: (report: UsageReport) => void): Promise<boolean> {
    await this.#extensions.ensureExtensionsInitialized()
    const config = this.#config
    const model = this.#models.open(config)
    const prepareTurn = this.#extensions.createRuntimePrepareTurn(() => model.readInfo())
    const stored = this.getMessages()
    const messages = toAgentMessages(stored)
    keepStoredForms(stored, messages)
    const prepared = await prepareTurn?.({
      agentId: this.#agentId,
      conversationId: this.getConversationId(),
      parentAgentId: config.parentAgentId ?? null,
      iteration: 0,
      messages,
      systemPrompt: await this.#extensions.buildSystemPrompt(),
      tools: this.listTools(),
      signal,
      forceCompaction: 'asked',
      countUsage,
      emitStatusNotice: (message, metadata) => this.#emit({ type: 'notice', noticeType: 'status', message, metadata }),
    })
    signal.throwIfAborted()
    if (!prepared?.messages) return false
    this.#conversation.replaceMessages(toStoredMessages(prepared.messages))
    return true
  }

  listTools(): ToolDescription[] {
    const { tools = [] } = this.#config
    return tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema }))
  }

  /** Offers more tools, at once and in later runs. A name that is taken keeps its tool. */
  addTools(tools: readonly AgentTool[]): void {
    if (tools.length === 0) return
    const byName = new Map((this.#config.tools ?? []).map((tool) => [tool.name, tool]))
    for (const tool of tools) if (!byName.has(tool.name)) byName.set(tool.name, tool)
    this.#config = { ...this.#config, tools: [...byName.values()] }
    this.#run?.runtime?.addTools(tools)
  }

  /** Answers the names that were there to remove. */
  removeTools(names: readonly string[]): string[] {
    const { tools = [] } = this.#config
    const removed = tools.filter(({ name }) => names.includes(name))
    this.#config = { ...this.#config, tools: tools.filter((tool) => !removed.includes(tool)) }
    this.#run?.runtime?.removeTools(names)
    return removed.map(({ name }) => name)
  }

  /**
   * Changes the connection of later runs. With `replace`, every given field counts, also one that is given as absent;
   * without it, only the fields that have a value.
   */
  updateConnection(overrides: Partial<ModelChange>, replace = false): void {
    if (replace) {
      this.#models.invalidateModel()
      this.#config = { ...this.#config, ...overrides }
      return
    }
    const fields = Object.keys(overrides) as (keyof ModelChange)[]
    if (fields.some((field) => overrides[field] !== undefined && overrides[field] !== this.#config[field])) {
      this.#models.invalidateModel()
    }
    const changes = MERGED_FIELDS.filter((field) => overrides[field] !== undefined)
    this.#config = { ...this.#config, ...Object.fromEntries(changes.map((field) => [field, overrides[field]])) }
  }

  /** Runs a tool for whoever calls tools beside the model, under the same approval and with the same events. */
  async executeExternalTool(toolName: string, input: unknown, tool?: AgentTool): Promise<unknown> {
    if (this.#shutdownCalled) throw this.#closedError()
    let runtime = this.#run?.runtime
    if (!runtime) {
      await this.#extensions.ensureExtensionsInitialized()
      runtime = this.#createRuntime()
      runtime.subscribe((event) => this.#adapter.translate(event).forEach((translated) => this.#emit(translated)))
    }
    return runtime.executeExternalTool(toolName, input, tool)
  }

  listDeferredExtensionTools(): Promise<DeferredExtensionTool[]> {
    return this.#extensions.listDeferredExtensionTools()
  }

  /** Lets the agent have a tool of its extensions from now on. */
  async loadDeferredExtensionTool(name: string): Promise<AgentTool[]> {
    const tool = await this.#extensions.findExtensionTool(name)
    this.addTools([tool])
    return [tool]
  }

  prepareProviderMessagesForApi(
    messages: readonly ProviderMessage[],
    request: MessageRequest,
  ): Promise<ProviderMessage[]> {
    return this.#extensions.prepareProviderMessagesForApi(messages, request)
  }

  getVisionSummaryPreparer(): SummaryPreparer | undefined {
    return this.#extensions.getVisionSummaryPreparer()
  }

  async #execute(run: ActiveRun, turn: HumanTurn | undefined): Promise<AgentResult> {
    const { signal } = run.controller
    const { abortSignal } = this.#config
    this.#conversation.markSessionStarted()
    this.#adapter.reset()
    if (abortSignal?.aborted) this.abort(abortSignal.reason)
    try {
      if (!turn) {
        await this.#continueBrokenAnswer(run)
        return await this.#askAgent(run)
      }
      this.#turnMetadata = turn.toolContextMetadata
      // A stop or a failure ends the waiting, but what the person wrote is kept.
      const typedText = (turn.typedText ?? formatDisplayUserInput(turn.userMessage)).trim()
      const answered = await raceWithAbort(this.#extensions.runCommand(typedText, signal), signal).catch(
        async (error: unknown) => {
          if (signal.aborted) return undefined
          await this.#keepPersonsTurn(run, turn)
          throw error
        },
      )
      if (answered && 'reply' in answered) return await this.#buildCommandReplyResult(run, turn, answered.reply)
      await this.#keepPersonsTurn(run, answered ? replaceTypedText(turn, typedText, answered.submitPrompt) : turn)
      return await this.#askAgent(run)
    } catch (error) {
      // A runtime reports its own stop. This one came before there was any.
      if (!signal.aborted || run.runtime) throw error
      return this.#finishWithoutModel(run, 'aborted', '')
    }
  }

  async #keepPersonsTurn(run: ActiveRun, turn: HumanTurn): Promise<void> {
    const { userMessage, userImages, userFiles, metadata } = turn
    const { userFileContentLoader: load } = this.#config
    // A stop ends the wait for the files. All else that the person sent is kept.
    const loadUntilStopped = load && ((path: string) => raceWithAbort(load(path), run.controller.signal))
    const content = await buildInitialUserContent(userMessage, userImages, userFiles, loadUntilStopped)
    await this.#addMessage(run, { role: 'user', content, metadata })
  }

  /** Providers want the last word to be the person's. */
  async #continueBrokenAnswer(run: ActiveRun): Promise<void> {
    if (this.getMessages().at(-1)?.role !== 'assistant') return
    await this.#addMessage(run, { role: 'user', content: CONTINUE_BROKEN_ANSWER, metadata: { internal: true } })
  }

  async #addMessage(run: ActiveRun, message: ProviderMessage): Promise<void> {
    this.#append(run, message)
    const { onMessagesChanged } = this.#config
    if (onMessagesChanged) await raceWithAbort(onMessagesChanged(this.getMessages()), run.controller.signal)
  }

  #append(run: ActiveRun, message: ProviderMessage): void {
    if (!run.ownsConversation) return
    this.#conversation.appendMessages(agentMessagesToMessagesWithMetadata(messageToAgentMessages(message)))
  }

  async #askAgent(run: ActiveRun): Promise<AgentResult> {
    const { signal } = run.controller
    await raceWithAbort(this.#extensions.ensureExtensionsInitialized(), signal)
    const systemPrompt = await raceWithAbort(this.#extensions.buildSystemPrompt(), signal)
    signal.throwIfAborted()

    const config = this.#config
    const model = this.#models.open(config)
    const guard = new RunGuard(config, signal, (reason) => this.#stopForMistakes(run, reason))
    const runtime = this.#createRuntime({
      systemPrompt,
      prepareTurn: this.#extensions.createRuntimePrepareTurn(() => model.readInfo()),
      hooks: guard.hooks,
      toolContextMetadata: this.#turnMetadata,
    })
    runtime.subscribe((event) => this.#observe(run, guard, event))
    run.runtime = runtime
    const result = await runtime.run()
    return this.#buildLegacyResult(run, result, describeModel(config, model.getInfo()))
  }

  /** `hooks` take part before all others. */
  #createRuntime(
    options: Pick<AgentRuntimeConfig, 'hooks' | 'prepareTurn' | 'systemPrompt' | 'toolContextMetadata'> = {},
  ): AgentRuntime {
    const config = this.#config
    const messages = this.getMessages()
    const runtime = new AgentRuntime(
      createAgentRuntimeConfig({
        ...options,
        agentConfig: config,
        agentId: this.#agentId,
        conversationId: this.#conversation.getConversationId(),
        model: this.#models.open(config),
        initialMessages: toAgentMessages(messages),
      }),
    )
    keepStoredForms(messages, runtime.snapshot().messages)
    for (const hooks of this.#extensions.createRuntimeHooks()) runtime.registerHooks(hooks)
    return runtime
  }

  #observe(run: ActiveRun, guard: RunGuard, event: AgentRuntimeEvent): void {
    // Listeners come before hooks, and the host's hook stores what `getMessages` answers. A tool that outlives its run
    // still has events, but their conversation is of the past.
    if (run.ownsConversation) this.#conversation.syncConversationFromRuntimeMessage(event.snapshot.messages)
    for (const translated of this.#adapter.translate(event)) {
      if (event.type === 'tool-finished' && translated.type === 'content_end' && translated.contentType === 'tool') {
        const { toolName: name, output, error, durationMs } = translated
        run.toolCalls.push({ name, input: event.toolCall.input, output, error, durationMs })
        if (!event.refusedByPerson) guard.noteToolResult(event.snapshot.iteration, error)
      }
      this.#emit(translated)
    }
  }

  #buildLegacyResult(run: ActiveRun, result: AgentRunResult, model: AgentResult['model']): AgentResult {
    const mistakeStop = findMistakeStop(result)
    // Marked as a notice, so that checkpoints do not count it as the start of a run.
    const metadata = { kind: 'recovery_notice' }
    if (mistakeStop) this.#append(run, { role: 'user', content: mistakeStop.stopMessage, metadata })

    const error = result.status === 'failed' ? result.error : undefined
    return this.#createResult(run, {
      text: error?.message || result.outputText,
      ...(error && { error: describeTurnFailure(error, Date.now()) }),
      usage: toRunUsage(result.usage),
      iterations: result.iterations,
      finishReason: deriveFinishReason(result),
      model,
    })
  }

  async #buildCommandReplyResult(run: ActiveRun, turn: HumanTurn, reply: string): Promise<AgentResult> {
    await this.#keepPersonsTurn(run, turn)
    await this.#addMessage(run, { role: 'assistant', content: reply })
    return this.#finishWithoutModel(run, 'completed', reply)
  }

  #finishWithoutModel(run: ActiveRun, finishReason: RunFinishReason, text: string): AgentResult {
    const usage = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0, totalCost: 0 }
    this.#emit({ type: 'done', reason: finishReason, text, iterations: 0, usage })
    return this.#createResult(run, { text, usage, iterations: 0, finishReason, model: describeModel(this.#config) })
  }

  #createResult(
    { startedAt, toolCalls }: ActiveRun,
    end: Pick<AgentResult, 'error' | 'text' | 'usage' | 'iterations' | 'finishReason' | 'model'>,
  ): AgentResult {
    const endedAt = new Date()
    const durationMs = endedAt.getTime() - startedAt.getTime()
    return { ...end, messages: this.getMessages(), toolCalls, startedAt, endedAt, durationMs }
  }

  #stop(run: ActiveRun, reason: unknown): void {
    run.controller.abort(reason)
    run.runtime?.abort(reason)
  }

  #stopForMistakes(run: ActiveRun, error: MistakeLimitError): void {
    const { stopMessage: message } = error
    this.#emit({ type: 'notice', noticeType: 'status', message, reason: 'tool_execution_failed' })
    this.#stop(run, error)
  }

  async #closeSession(turn: Promise<AgentResult> | undefined): Promise<void> {
    const failures = await settleAll(turn ? [turn] : [])
    this.#listeners.clear()
    this.#models.invalidateModel()
    const extensions = this.#ownsExtensions ? new Set(this.#config.extensions) : []
    const closings = [...extensions]
      .filter((extension) => !this.#closedExtensions.has(extension))
      .map(async (extension) => {
        await extension.dispose?.()
        this.#closedExtensions.add(extension)
      })
    const closingFailures = await settleAll([this.#models.closeModels(), ...closings])
    this.#isClosed = closingFailures.length === 0
    throwFailures([...failures, ...closingFailures], 'Session shutdown encountered multiple failures.')
  }

  /** Why no run can start now. */
  #refuseRun(): Error | undefined {
    if (this.#shutdownCalled) return this.#closedError()
    return this.canStartRun() ? undefined : this.#busyError()
  }

  #closedError(): Error {
    return new Error(`SessionRuntime.run called after shutdown (agentId=${this.#agentId})`)
  }

  #busyError(): Error {
    return new Error(`SessionRuntime state is "running"; call canStartRun() first (agentId=${this.#agentId})`)
  }

  #announceRetry({ providerId, attempt, maxAttempts, delayMs, error }: RetryNotice): void {
    this.#emit({
      type: 'notice',
      noticeType: 'status',
      displayRole: 'status',
      message: 'provider-retrying',
      metadata: { kind: 'provider_retry', attempt, maxAttempts, delayMs, providerId, error: error.message },
    })
  }

  #reportExtensionError(error: unknown): void {
    const { name, message } = error instanceof Error ? error : new Error(formatError(error))
    leveledLog(this.#config.logger, 'error', 'An extension of the session failed', { error: message })
    this.#emit({ type: 'error', error: { name, message }, recoverable: true, iteration: 0 })
  }

  /** A listener that fails harms neither the run nor the other listeners. */
  #emit(event: SessionStreamEvent): void {
    for (const listener of this.#listeners) {
      try {
        listener(event)
      } catch (error) {
        leveledLog(this.#config.logger, 'error', 'A listener of the session failed', { error: formatError(error) })
      }
    }
  }
}

/** What the host has added to the message stays around the new text. */
function replaceTypedText(turn: HumanTurn, typedText: string, submitPrompt: string): HumanTurn {
  const { userMessage, metadata } = turn
  return {
    ...turn,
    userMessage: userMessage.includes(typedText) ? userMessage.replace(typedText, () => submitPrompt) : submitPrompt,
    metadata: { ...metadata, typedText },
  }
}

function describeModel({ modelId, providerId, knownModels }: AgentConfig, info = knownModels?.[modelId]) {
  return { id: modelId, provider: providerId, info }
}
