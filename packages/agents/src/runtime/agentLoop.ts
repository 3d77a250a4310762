import {
  addUsage,
  captureAgentUnexpectedReasoningTokens,
  cloneMessages,
  createMessageId,
  isContextOverflow,
  leveledLog,
  mergeModelOptions,
  textFromToolMessage,
  withoutImageData,
  type AgentMessage,
  type AgentModelEvent,
  type AgentModelRequest,
  type BegunToolCall,
  type FinishEvent,
  type FinishReason,
  type MessageMetadata,
  type UsageReport,
} from '@loomdesk/engine-shared'
import { summarizeModelRequest } from '../model/requestSummary.ts'
import { AgentRuntimeAbortError } from './abortError.ts'
import { Answer, type RequestedToolCall } from './answer.ts'
import type { RunScope } from './runScope.ts'
import { ToolExecution } from './toolExecution.ts'
import type { AgentRunEndStatus, AgentRunResult } from './types.ts'
import { createUserMessage } from './userMessage.ts'

interface RunEnd {
  status: AgentRunEndStatus
  /** The text of the last answer when absent. */
  outputText?: string
}

/** An agent that never calls the tool which ends its run would go on, and cost money, for ever. */
const MAX_REMINDERS_IN_A_ROW = 5

/** What is still cut off after so many times may well be a model that repeats itself. */
const MAX_CONTINUATIONS_IN_A_ROW = 3

/** A shorter thought is told as no time at all. */
const TELLING_THOUGHT_MS = 500

const CONTINUE_CUT_ANSWER =
  '[SYSTEM] Your answer reached its output limit and was cut off. Go on exactly where it ended, and repeat nothing. If it ended inside a code block, open that block again.'

/** What an answer says of its end when it is not whole. */
const MARKS: Partial<Record<FinishReason, MessageMetadata>> = {
  aborted: { interrupted: true },
  'max-tokens': { cutOff: true },
}

/** One run: asks the model, runs the tools that it calls, and goes on until the work is done, stopped or failed. */
export class AgentLoop {
  readonly #scope: RunScope
  readonly #tools: ToolExecution
  #lastAnswerText = ''
  #remindersInARow = 0
  /** Answers that reached their output limit. */
  #cutAnswersInARow = 0
  /** The text that the next answer goes on with. */
  #unfinishedText = ''

  constructor(scope: RunScope) {
    this.#scope = scope
    this.#tools = new ToolExecution(scope)
  }

  /** Never rejects. The run begins with what `initialize` has to do. */
  async run(initialize: () => Promise<void>): Promise<AgentRunResult> {
    const scope = this.#scope
    let end: RunEnd | undefined
    try {
      await scope.raceAbort(initialize())
      await scope.emit({ type: 'run-started' })
      await scope.runHooks((hooks) => hooks.beforeRun?.({ snapshot: scope.state.snapshot }))
      while (!end) end = this.#hasIterationsLeft() ? await this.#iterate() : { status: 'max_iterations' }
    } catch (error) {
      scope.stop(error)
    }
    return this.#finish(end)
  }

  /** One model request and the tool calls of its answer. Answers nothing when the run goes on. */
  async #iterate(): Promise<RunEnd | undefined> {
    const scope = this.#scope
    scope.signal.throwIfAborted()
    await scope.addQueuedMessages()
    const iteration = scope.state.snapshot.iteration + 1
    scope.state.update({ iteration })
    await scope.emit({ type: 'iteration-started', iteration })

    const requestedCalls = await this.#askModel()
    if (!requestedCalls) return { status: 'completed' }
    const toolCalls = requestedCalls.map((call) => call.toolCall)
    const toolMessages = await this.#tools.executeToolCalls(requestedCalls)
    if (toolCalls.length > 0) await this.#askForRemarks()
    await scope.addQueuedMessages()
    await scope.emit({ type: 'iteration-finished', iteration, toolCallCount: toolCalls.length })

    const completing = this.#tools.findCompletingToolMessage(toolCalls, toolMessages)
    if (completing) return { status: 'completed', outputText: textFromToolMessage(completing) }
    if (toolCalls.length > 0) {
      this.#remindersInARow = 0
      await this.consumePendingUserMessage()
      return undefined
    }
    const reminder = this.getCompletionToolReminderMessage()
    if (reminder) {
      if (this.#remindersInARow === MAX_REMINDERS_IN_A_ROW) {
        throw new Error('The agent stopped working again and again without calling the tool that completes its run.')
      }
      this.#remindersInARow += 1
      await this.addUserReminderMessage(reminder)
      return undefined
    }
    if (await this.consumePendingUserMessage()) return undefined
    if (await this.#continueCutAnswer()) return undefined
    return (await this.consumePendingUserMessage(true)) ? undefined : { status: 'completed' }
  }

  /** Lets the hooks say something about what the calls have done. */
  async #askForRemarks(): Promise<void> {
    const scope = this.#scope
    await scope.runHooks(async ({ afterTools }) => {
      const remark = await afterTools?.({ snapshot: scope.state.snapshot })
      // Without it, the next turn would have another beginning, and cost the provider's cache of all behind it.
      if (remark) scope.queueMessage(createUserMessage(remark, { internal: true, lasting: true }))
    })
  }

  /** Lets the model finish what its output limit has cut off. Answers whether there is something to finish. */
  async #continueCutAnswer(): Promise<boolean> {
    const isCut = this.#cutAnswersInARow > 0 && this.#lastAnswerText.trim() !== ''
    if (!isCut || this.#cutAnswersInARow > MAX_CONTINUATIONS_IN_A_ROW) return false
    this.#unfinishedText = this.#lastAnswerText
    await this.addUserReminderMessage(CONTINUE_CUT_ANSWER)
    return true
  }

  /** Answers the tool calls of the model's answer, or nothing when a hook ended the run instead. */
  async #askModel(): Promise<RequestedToolCall[] | undefined> {
    for (let isRefused = false; ; isRefused = true) {
      const request = await this.#createRequest(isRefused)
      if (!request) return undefined
      const answer = new Answer()
      const finish = await this.#readAnswer(request, answer)
      const { logger, prepareTurn } = this.#scope.agent.config
      // How large it was explains many a failure. Measuring takes time, so nobody measures the others.
      if (logger && finish.reason === 'error') {
        leveledLog(logger, 'warn', 'Agent model request failed', { ...summarizeModelRequest(request) })
      }
      const isTooLong = answer.isEmpty && finish.reason === 'error' && isContextOverflow(finish.error ?? '')
      if (isTooLong && !isRefused && prepareTurn) continue
      return this.#takeAnswer(answer, finish, request)
    }
  }

  async #createRequest(isRefused: boolean): Promise<AgentModelRequest | undefined> {
    const { agent, state, signal } = this.#scope
    const { systemPrompt, modelOptions } = agent.config
    let request = await this.prepareTurnForModelRequest(
      {
        systemPrompt,
        messages: state.snapshot.messages,
        tools: this.#tools
          .getAvailableTools()
          .map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
        // Sessions and the gateway name the limit of an answer differently.
        options: modelOptions && { maxTokens: modelOptions.maxTokensPerTurn, ...modelOptions },
        signal,
      },
      isRefused,
    )
    for (const hooks of agent.hooks) {
      const answer = hooks.beforeModel?.({ snapshot: state.snapshot, request })
      const control = answer && (await this.#scope.raceAbort(answer))
      if (control?.stop) return undefined
      if (control) {
        const { messages = request.messages, context } = control
        const added = context ? [createUserMessage(context, { internal: true })] : []
        for (const message of added) await this.#scope.addMessage(message)
        const options = mergeModelOptions(request.options, control.options)
        request = { ...request, messages: [...messages, ...added], options }
      }
    }
    return request
  }

  /** Lets the host prepare the conversation, for example by compacting it. */
  async prepareTurnForModelRequest(request: AgentModelRequest, isRefused: boolean): Promise<AgentModelRequest> {
    const scope = this.#scope
    const { prepareTurn, messageModelInfo } = scope.agent.config
    if (!prepareTurn) return request
    const { agentId, conversationId, parentAgentId = null, iteration } = scope.state.snapshot
    const prepared = await scope.raceAbort(
      prepareTurn({
        agentId,
        conversationId,
        parentAgentId,
        iteration,
        messages: request.messages,
        systemPrompt: request.systemPrompt,
        tools: request.tools,
        model: messageModelInfo && { id: messageModelInfo.id, provider: messageModelInfo.provider },
        signal: request.signal,
        ...(isRefused && { forceCompaction: 'refused' }),
        countUsage: (report) => this.#tell(this.#countAside(report)),
        emitStatusNotice: (message, metadata) => this.#tell({ type: 'status-notice', message, metadata }),
      }),
    )
    if (!prepared) return request
    const { systemPrompt = request.systemPrompt } = prepared
    if (prepared.messages) await this.#replaceMessages(prepared.messages)
    return { ...request, systemPrompt, messages: scope.state.snapshot.messages }
  }

  /** Takes another conversation over, and announces what is new in it. */
  async #replaceMessages(messages: readonly AgentMessage[]): Promise<void> {
    const { state } = this.#scope
    const known = new Set(state.snapshot.messages.map(({ id }) => id))
    state.update({ messages: cloneMessages(messages) })
    for (const message of messages) {
      if (!known.has(message.id)) await this.#scope.emit({ type: 'message-added', message })
    }
  }

  /** Fills the answer piece by piece. What goes wrong ends the run, but what has arrived is not lost. */
  async #readAnswer(request: AgentModelRequest, answer: Answer): Promise<FinishEvent> {
    const scope = this.#scope
    const onToolCallBegun = (call: BegunToolCall) => this.#tell({ type: 'tool-call-begun', ...call })
    let stopped: UsageReport | undefined
    const onStopped = (report: UsageReport) => {
      stopped = report
    }
    const answering = scope.agent.config.model.stream({ ...request, onToolCallBegun, onStopped })
    const events = answering[Symbol.asyncIterator]()
    try {
      for (;;) {
        const next = await scope.raceAbort(events.next())
        if (next.done) return { type: 'finish', reason: answer.hasToolCalls ? 'tool-calls' : 'stop' }
        if (next.value.type === 'finish') return next.value
        await this.#takePiece(next.value, request, answer)
      }
    } catch (error) {
      scope.stop(error)
      if (stopped && !answer.usage) await scope.emit(this.#countAside(stopped))
      return { type: 'finish', reason: scope.isAborted ? 'aborted' : 'error' }
    } finally {
      // Whatever closing the stream says comes after the answer, and changes nothing.
      await scope.raceAbort(Promise.resolve(events.return?.())).catch(() => {})
    }
  }

  /** Counts usage that is no measure of the conversation's length, see `isAside`. Answers its event. */
  #countAside(report: UsageReport) {
    const { state } = this.#scope
    const { iteration, usage: usageSoFar } = state.snapshot
    const usage = addUsage(usageSoFar, report)
    state.update({ usage })
    return { type: 'usage-updated', iteration, usage, report, isAside: true } as const
  }

  /** Emits an event of work that may outlive the run. Once the run has ended, the event is dropped. */
  #tell(event: Parameters<RunScope['emit']>[0]): void {
    const scope = this.#scope
    if (scope.isRunning) scope.emit(event).catch((error) => scope.logFailure(error))
  }

  async #takePiece(
    piece: Exclude<AgentModelEvent, FinishEvent>,
    request: AgentModelRequest,
    answer: Answer,
  ): Promise<void> {
    const scope = this.#scope
    const { iteration, usage: usageSoFar } = scope.state.snapshot
    switch (piece.type) {
      case 'text-delta': {
        const { text } = piece
        answer.addText(text)
        await scope.emit({ type: 'assistant-text-delta', iteration, text, accumulatedText: answer.text })
        break
      }
      case 'reasoning-delta': {
        const { text, metadata } = piece
        answer.addReasoning(piece)
        const accumulatedText = answer.reasoning
        await scope.emit({ type: 'assistant-reasoning-delta', iteration, text, accumulatedText, metadata })
        break
      }
      case 'tool-call-delta':
        answer.addToolCallPiece(piece)
        break
      case 'usage': {
        const { usage: report } = piece
        answer.addUsage(report)
        const usage = addUsage(usageSoFar, report)
        scope.state.update({ usage })
        this.captureUnexpectedReasoningTokens(request, report)
        await scope.emit({ type: 'usage-updated', iteration, usage, report })
        break
      }
      case 'provider-tool':
        await scope.emit({ ...piece, iteration })
        break
    }
  }

  /**
   * Records an answer, whole or not, and answers its tool calls. They need their results from then on, so whatever goes
   * wrong here only marks the run as ended.
   */
  async #takeAnswer(
    answer: Answer,
    finish: FinishEvent,
    { messages }: AgentModelRequest,
  ): Promise<RequestedToolCall[]> {
    const scope = this.#scope
    const { content, toolCalls } = answer.finish(finish.reason, scope.state.snapshot.messages, (toolCall) =>
      this.#tools.withholdSecrets(toolCall),
    )
    this.#lastAnswerText = this.#unfinishedText + answer.text
    this.#unfinishedText = ''
    this.#cutAnswersInARow = finish.reason === 'max-tokens' ? this.#cutAnswersInARow + 1 : 0
    try {
      if (content.length > 0) {
        scope.state.update({ pendingToolCalls: toolCalls.map((call) => call.toolCall) })
        const { messageModelInfo: modelInfo } = scope.agent.config
        const { thoughtMs = 0 } = answer
        const message: AgentMessage = {
          id: createMessageId(),
          role: 'assistant',
          content,
          createdAt: Date.now(),
          modelInfo,
          metrics: answer.usage,
          ...(thoughtMs >= TELLING_THOUGHT_MS && { metadata: { thoughtMs } }),
        }
        await this.keepAnswer(message, finish.reason)
      }
      scope.signal.throwIfAborted()
      await scope.runHooks((hooks) => hooks.afterModel?.({ snapshot: scope.state.snapshot }))
      if (finish.reason === 'aborted') throw new AgentRuntimeAbortError(finish.error)
      if (finish.reason === 'error') {
        const cause = { ...finish, hadImages: holdsImages(messages) }
        throw new Error(finish.error || 'The model failed without giving a reason.', { cause })
      }
    } catch (error) {
      scope.stop(error)
    }
    return toolCalls
  }

  async keepAnswer(message: AgentMessage, finishReason: FinishReason): Promise<void> {
    const scope = this.#scope
    const mark = MARKS[finishReason]
    const answer = mark ? { ...message, metadata: { ...message.metadata, ...mark } } : message
    await scope.addMessage(answer)
    const { iteration } = scope.state.snapshot
    await scope.emit({ type: 'assistant-message', iteration, message: answer, finishReason })
  }

  captureUnexpectedReasoningTokens({ options }: AgentModelRequest, { reasoningTokenCount = 0 }: UsageReport): void {
    const isReasoningOff = options?.thinking === false || options?.reasoning?.enabled === false
    if (!isReasoningOff || reasoningTokenCount <= 0) return
    const { agent, state } = this.#scope
    const { sessionId, telemetry, messageModelInfo } = agent.config
    const { agentId, runId, iteration } = state.snapshot
    captureAgentUnexpectedReasoningTokens(telemetry, {
      sessionId,
      agentId,
      runId,
      iteration,
      providerId: messageModelInfo?.provider,
      modelId: messageModelInfo?.id,
      requestedThinking: false,
      reasoningTokenCount,
    })
  }

  /** Takes what the user typed in the meantime. Answers whether there was something. */
  async consumePendingUserMessage(isLastWord = false): Promise<boolean> {
    const scope = this.#scope
    const { consumePendingUserMessage } = scope.agent.config
    // Without a request to carry it, the message is better left to the next turn.
    if (!consumePendingUserMessage || !this.#hasIterationsLeft()) return false
    const message = toMessage(await scope.letFinish(consumePendingUserMessage(isLastWord)))
    if (!message) return false
    if (message.role !== 'user') throw new Error('Pending input must be a user message')
    await scope.addMessage(message)
    return true
  }

  async addUserReminderMessage(text: string): Promise<void> {
    await this.#scope.addMessage(createUserMessage(text, { internal: true }))
  }

  /** What to tell an agent that stopped without calling the tool which has to end its run. */
  getCompletionToolReminderMessage(): string | undefined {
    const names = this.getRequiredCompletionToolNames().join(', ')
    if (names === '') return undefined
    return `[SYSTEM] This run is not complete until you call one of these terminal completion tools: ${names}. Continue working if requirements are not met. If the task is complete, call the appropriate terminal completion tool now.`
  }

  getRequiredCompletionToolNames(): string[] {
    if (!this.#scope.agent.config.completionPolicy?.requireCompletionTool) return []
    const completionTools = this.#tools.getAvailableTools().filter((tool) => tool.lifecycle?.completesRun)
    return completionTools.map((tool) => tool.name)
  }

  #hasIterationsLeft(): boolean {
    const { agent, state } = this.#scope
    return state.snapshot.iteration < (agent.config.maxIterations ?? Infinity)
  }

  async #finish(end: RunEnd | undefined): Promise<AgentRunResult> {
    const scope = this.#scope
    const error = scope.signal.aborted ? (scope.signal.reason as Error) : undefined
    const status = scope.isAborted ? 'aborted' : error ? 'failed' : (end?.status ?? 'failed')
    const result = this.finishRun(status, end?.outputText, error)
    if (status === 'failed' && error) {
      scope.state.update({ lastError: error })
      await scope.emit({ type: 'run-failed', error })
    }
    await scope.runHooks((hooks) => hooks.afterRun?.({ snapshot: scope.state.snapshot, result }))
    await scope.emit({ type: 'run-finished', result })
    return result
  }

  finishRun(status: AgentRunEndStatus, outputText = this.#lastAnswerText, error?: Error): AgentRunResult {
    const { state } = this.#scope
    state.update({ status })
    const { agentId, agentRole, runId = `run_${crypto.randomUUID()}`, iteration, messages, usage } = state.snapshot
    return {
      agentId,
      agentRole,
      runId,
      status,
      iterations: iteration,
      outputText,
      messages: cloneMessages(messages),
      usage: { ...usage },
      error,
    }
  }
}

function toMessage(pending: string | AgentMessage | undefined): AgentMessage | undefined {
  if (typeof pending !== 'string') return pending && cloneMessages([pending])[0]
  const text = pending.trim()
  return text === '' ? undefined : createUserMessage(text)
}

function holdsImages(messages: readonly AgentMessage[]): boolean {
  let count = 0
  withoutImageData(messages, () => (count += 1))
  return count > 0
}
