import {
  believe,
  checkInput,
  describeToolCall,
  formatError,
  isReadOnlyTool,
  isRecord,
  normalizeJsonLikeStringsForSchema,
  replaceFields,
  safeJsonStringify,
  TimeoutError,
  withoutNulls,
  withTimeout,
  type AgentMessage,
  type AgentTool,
  type AgentToolContext,
  type ToolApprovalDecision,
  type ToolApprovalRequest,
  type ToolCallPart,
  type ToolPolicy,
  type ToolResultPart,
} from '@loomdesk/engine-shared'
import type { RequestedToolCall } from './answer.ts'
import type { RunScope } from './runScope.ts'
import { SecretInputs } from './secretInputs.ts'
import { createToolMessage, describeUnrunCall, ToolResults } from './toolResults.ts'
import type { BeforeToolControl } from './types.ts'
import { createUserMessage } from './userMessage.ts'

type ApprovalGranted = AgentToolContext['approvalGranted']

/** A call that may be run, or the reason why not. */
type PreparedToolCall =
  | { toolCall: ToolCallPart; tool: AgentTool; approvalGranted: ApprovalGranted }
  | { toolCall: ToolCallPart; refusal: string; refusedByPerson?: boolean }

interface ApprovalCircumstances extends Pick<ToolApprovalRequest, 'policy' | 'review'> {
  following?: readonly RequestedToolCall[] | undefined
}

/** How many tools are named to a model that called one which does not exist. */
const UNKNOWN_TOOL_SUGGESTION_LIMIT = 20

/** Tools keep their time limit themselves and say more about it. This is for those that fail to. */
const TIMEOUT_GRACE_MS = 1_000

/** Checks, approves and runs tool calls. */
export class ToolExecution {
  readonly #scope: RunScope
  readonly #secrets = new SecretInputs()

  constructor(scope: RunScope) {
    this.#scope = scope
  }

  /** The tools that the model may call. */
  getAvailableTools(): AgentTool[] {
    return [...this.#scope.agent.tools.values()].filter((tool) => this.#policyOf(tool.name).enabled !== false)
  }

  /** The call as everybody may see it. */
  withholdSecrets(toolCall: ToolCallPart, implementation?: AgentTool): ToolCallPart {
    const { toolName } = toolCall
    const { tools, config } = this.#scope.agent
    const tool = implementation ?? tools.get(toolName) ?? config.findWaitingTool?.(toolName)
    const fields = secretFieldsOf(tool)
    if (!tool || fields.length === 0) return toolCall
    const input = this.#secrets.withhold(readInput(toolCall, tool).input, fields)
    return { ...toolCall, input: replaceFields(input, ['rawArguments'], () => '[left out, for the secrets in it]') }
  }

  /**
   * Runs the calls of one answer and answers their tool messages in call order. Whatever happens on the way, each call
   * has exactly one result in the conversation afterwards.
   */
  async executeToolCalls(requested: readonly RequestedToolCall[]): Promise<AgentMessage[]> {
    const scope = this.#scope
    const results = new ToolResults(
      scope,
      requested.map(({ toolCall }) => toolCall),
    )
    const run = async (prepared: PreparedToolCall, index: number) => {
      if (scope.signal.aborted) return
      try {
        await this.executePreparedTool(prepared, (message) => results.add(index, message))
      } catch (error) {
        scope.stop(error)
      }
    }
    try {
      const prepared: PreparedToolCall[] = []
      for (const [index, { toolCall, refusal }] of requested.entries()) {
        scope.signal.throwIfAborted()
        const following = requested.slice(index + 1)
        prepared.push(
          refusal === undefined ? await this.prepareToolExecution(toolCall, { following }) : { toolCall, refusal },
        )
      }
      const together: Promise<void>[] = []
      for (const [index, call] of prepared.entries()) {
        // Two edits of one file must not meet, but looking at files is no harm to others that do the same.
        const mayOverlap =
          scope.agent.config.toolExecution === 'parallel' ||
          'refusal' in call ||
          believe(call.tool.declaration).parallel === true
        if (!mayOverlap) await Promise.all(together.splice(0))
        const work = run(call, index)
        if (mayOverlap) together.push(work)
        else await work
      }
      await Promise.all(together)
    } catch (error) {
      scope.stop(error)
    }
    const messages = await results.complete()
    scope.signal.throwIfAborted()
    return messages
  }

  /** Finds the tool, lets hooks change or cancel the call, and asks for approval where the policy or a hook wants it. */
  async prepareToolExecution(
    written: ToolCallPart,
    {
      implementation,
      following,
    }: { implementation?: AgentTool | undefined; following?: readonly RequestedToolCall[] } = {},
  ): Promise<PreparedToolCall> {
    const { toolName } = written
    const tool = implementation ?? this.#scope.agent.tools.get(toolName)
    if (!tool) {
      const explain = () => this.getUnknownToolErrorMessage(toolName)
      return {
        toolCall: written,
        // Read when the call's turn has come: one before it may have loaded the tool.
        get refusal() {
          return explain()
        },
      }
    }
    // Before anybody looks at the call, so that what is approved is what runs.
    const toolCall = readInput(written, tool)
    const policy = this.#policyOf(toolName)
    if (policy.enabled === false) return { toolCall, refusal: `Tool "${toolName}" is disabled.` }

    const { cancel, context, overrideInput, review } = await this.#askHooks(toolCall, tool)
    if (cancel) return { toolCall, refusal: context || `Tool "${toolName}" was cancelled by a hook.` }
    // Whoever approves the call sees what will run, and is asked once.
    const finalCall = overrideInput === undefined ? toolCall : { ...toolCall, input: overrideInput }
    if (policy.autoApprove !== false && !review) return { toolCall: finalCall, tool, approvalGranted: false }
    const approval = await this.requestToolApproval(tool, finalCall, {
      policy,
      following,
      ...(review && { review: context ?? '' }),
    })
    if (!approval.approved) return refuse(finalCall, approval)
    return { toolCall: finalCall, tool, approvalGranted: approval.approvedPaths ?? true }
  }

  /** Runs one prepared call and answers its tool message. What was announced to start is always announced to end. */
  async executePreparedTool(
    prepared: PreparedToolCall,
    record?: (message: AgentMessage) => Promise<void>,
  ): Promise<AgentMessage> {
    const scope = this.#scope
    const { toolCall } = prepared
    const { toolCallId, toolName, input } = toolCall
    await scope.emit({ type: 'tool-started', toolCall }).catch((error) => scope.stop(error))

    const mayRun = 'tool' in prepared && !scope.signal.aborted
    const startedAt = Date.now()
    const outcome = mayRun
      ? await this.#run(prepared.tool, toolCall, prepared.approvalGranted)
      : { output: 'refusal' in prepared ? prepared.refusal : describeUnrunCall(toolName), isError: true }
    const endedAt = Date.now()

    const result: ToolResultPart = { type: 'tool-result', toolCallId, toolName, ...outcome }
    const message = createToolMessage(result)
    await record?.(message).catch((error) => scope.stop(error))
    const refusedByPerson = 'refusal' in prepared && prepared.refusedByPerson
    await scope.emit({ type: 'tool-finished', toolCall, message, ...(refusedByPerson && { refusedByPerson }) })
    if (mayRun) {
      const { snapshot } = scope.state
      const durationMs = endedAt - startedAt
      await scope.runHooks((hooks) =>
        hooks.afterTool?.({ snapshot, toolCall, input, result, durationMs, startedAt, endedAt }),
      )
    }
    return message
  }

  /** Asks the host. Whatever is no clear consent is a refusal. */
  async requestToolApproval(
    tool: AgentTool,
    { toolCallId, toolName, input }: ToolCallPart,
    { policy, review, following = [] }: ApprovalCircumstances,
  ): Promise<ToolApprovalDecision> {
    const fault = this.#findInputFault(tool, input)
    if (fault !== undefined) return { approved: false, reason: fault }
    const { requestToolApproval } = this.#scope.agent.config
    if (!requestToolApproval) {
      const reason = `Tool "${toolName}" requires approval but no approval callback is configured`
      return { approved: false, reason }
    }
    try {
      const facts = describeToolCall(tool.declaration, input)
      const request = {
        ...this.#getIdentity(),
        toolCallId,
        toolName,
        input,
        facts,
        policy,
        ...(review !== undefined && { review }),
        signal: this.#scope.signal,
        following: following.flatMap((call) => this.#describeNextCall(call)),
      }
      const decision = await this.#scope.raceAbort(requestToolApproval(request))
      const { approved, reason, refusedByPerson, approvedPaths } = decision
      return { approved, reason, refusedByPerson, approvedPaths }
    } catch (error) {
      this.#scope.signal.throwIfAborted()
      return { approved: false, reason: `Tool "${toolName}" approval request failed: ${formatError(error)}` }
    }
  }

  /** Why the tool can only refuse the input, for the model to read. Nobody has to be asked about such a call. */
  #findInputFault(tool: AgentTool, input: unknown): string | undefined {
    const { schema, mendInput = withoutNulls } = tool
    if (!schema) return undefined
    try {
      checkInput(schema, mendInput(this.#secrets.reveal(input, secretFieldsOf(tool))))
      return undefined
    } catch (error) {
      return formatError(error)
    }
  }

  /** Nothing for a call that will be refused or run without asking. */
  #describeNextCall({ toolCall, refusal }: RequestedToolCall): NonNullable<ToolApprovalRequest['following']> {
    const { toolName } = toolCall
    const tool = this.#scope.agent.tools.get(toolName)
    const { enabled, autoApprove } = this.#policyOf(toolName)
    if (!tool || refusal !== undefined || enabled === false || autoApprove !== false) return []
    const { input } = readInput(toolCall, tool)
    if (this.#findInputFault(tool, input) !== undefined) return []
    return [{ toolName, input, facts: describeToolCall(tool.declaration, input) }]
  }

  getUnknownToolErrorMessage(toolName: string): string {
    if (this.#scope.agent.tools.has(toolName)) return `Tool "${toolName}" is loaded now. Call it.`
    if (this.#scope.agent.config.findWaitingTool?.(toolName)) {
      return `Tool "${toolName}" is not loaded yet. Load it with tool_search ({"name": "${toolName}", "load": true}), then call it again.`
    }
    const names = this.getAvailableTools()
      .map((tool) => tool.name)
      .toSorted()
    if (names.length === 0) {
      return `Unknown tool: ${toolName}. No tools are available in this run; answer directly instead of calling tools.`
    }
    const hiddenCount = names.length - UNKNOWN_TOOL_SUGGESTION_LIMIT
    const list =
      names.slice(0, UNKNOWN_TOOL_SUGGESTION_LIMIT).join(', ') + (hiddenCount > 0 ? ` and ${hiddenCount} more` : '')
    return `Unknown tool: ${toolName}. Available tools: ${list}. Do not call "${toolName}" again; pick one of the available tools or answer without tools.`
  }

  /** The result that ends the run: that of the first successful call of a tool that completes runs. */
  findCompletingToolMessage(
    toolCalls: readonly ToolCallPart[],
    toolMessages: readonly AgentMessage[],
  ): AgentMessage | undefined {
    return toolMessages.find((message, index) => {
      const call = toolCalls[index]
      if (!call || !this.#scope.agent.tools.get(call.toolName)?.lifecycle?.completesRun) return false
      return message.content.some(
        (part) => part.type === 'tool-result' && part.toolCallId === call.toolCallId && part.isError !== true,
      )
    })
  }

  /** Lets the hooks look at a call, one after the other. `context` is why they want to cancel or to have it reviewed. */
  async #askHooks(toolCall: ToolCallPart, tool: AgentTool): Promise<BeforeToolControl> {
    const scope = this.#scope
    const merged: BeforeToolControl = {}
    const isReadOnly = isReadOnlyTool(tool)
    const waitsForWork = believe(tool.declaration).waitsForWork === true
    for (const hooks of scope.agent.hooks) {
      const { signal, state } = scope
      const input = merged.overrideInput === undefined ? toolCall.input : merged.overrideInput
      const answer = hooks.beforeTool?.({ snapshot: state.snapshot, toolCall, input, isReadOnly, waitsForWork, signal })
      const control = answer && (await scope.raceAbort(answer))
      if (!control) continue
      if (control.cancel) return control
      if (control.overrideInput !== undefined) merged.overrideInput = control.overrideInput
      if (control.review) {
        merged.review = true
        merged.context = [merged.context, control.context].filter(Boolean).join('\n')
      }
      for (const text of [control.context, ...(control.appendMessages ?? []).map(textFromUser)]) {
        if (text) scope.queueMessage(createUserMessage(text, { internal: true }))
      }
    }
    return merged
  }

  async #run(tool: AgentTool, toolCall: ToolCallPart, approvalGranted: ApprovalGranted): Promise<ToolOutcome> {
    // A retry would time out again.
    const retries = believe(tool.declaration).repeatable ? (tool.maxRetries ?? 0) : 0
    for (let attempt = 0; ; attempt += 1) {
      try {
        return { output: toPlainJson(await this.#runOnce(tool, toolCall, approvalGranted)) }
      } catch (error) {
        if (this.#scope.signal.aborted) {
          const output = `Tool "${tool.name}" was stopped before it finished. What it did until then is not undone.`
          return { output, isError: true }
        }
        if (attempt >= retries || error instanceof TimeoutError) return { output: formatError(error), isError: true }
      }
    }
  }

  async #runOnce(tool: AgentTool, toolCall: ToolCallPart, approvalGranted: ApprovalGranted): Promise<unknown> {
    const scope = this.#scope
    const { timeoutMs } = tool
    const timeout = new AbortController()
    const work = tool.execute(this.#secrets.reveal(toolCall.input, secretFieldsOf(tool)), {
      ...this.#getIdentity(),
      runId: scope.state.snapshot.runId,
      toolCallId: toolCall.toolCallId,
      signal: AbortSignal.any([scope.signal, timeout.signal]),
      metadata: scope.agent.config.toolContextMetadata,
      approvalGranted,
    })
    if (timeoutMs === undefined) return scope.raceAbort(work)
    try {
      const message = `Tool "${tool.name}" did not finish within ${timeoutMs / 1_000} seconds and was stopped.`
      return await withTimeout(scope.raceAbort(work), timeoutMs + TIMEOUT_GRACE_MS, message)
    } catch (error) {
      if (error instanceof TimeoutError) timeout.abort(error)
      throw error
    }
  }

  /** Who calls, for those who are asked and for tools. There is always a session to name, if only a made-up one. */
  #getIdentity(): { sessionId: string; agentId: string; conversationId: string; iteration: number } {
    const { agentId, conversationId, runId, iteration } = this.#scope.state.snapshot
    const conversation = conversationId ?? runId ?? agentId
    const sessionId = this.#scope.agent.config.sessionId?.trim() || conversation
    return { sessionId, agentId, conversationId: conversation, iteration }
  }

  #policyOf(toolName: string): ToolPolicy {
    const { toolPolicies = {} } = this.#scope.agent.config
    // The model chooses the name, and every object has a "constructor".
    return (Object.hasOwn(toolPolicies, toolName) ? toolPolicies[toolName] : toolPolicies['*']) ?? {}
  }
}

function secretFieldsOf(tool: AgentTool | undefined): readonly string[] {
  return believe(tool?.declaration).secretFields ?? []
}

/** Some models write a list or an object as a text. */
function readInput(toolCall: ToolCallPart, { inputSchema }: AgentTool): ToolCallPart {
  return { ...toolCall, input: normalizeJsonLikeStringsForSchema(toolCall.input, inputSchema) }
}

type ToolOutcome = Pick<ToolResultPart, 'output' | 'isError'>

function refuse(toolCall: ToolCallPart, { reason, refusedByPerson }: ToolApprovalDecision): PreparedToolCall {
  return { toolCall, refusal: reason || `Tool "${toolCall.toolName}" was not approved.`, refusedByPerson }
}

/** Hook scripts answer JSON of any shape. Only what reads as a user's message counts. */
function textFromUser(message: unknown): string | undefined {
  if (!isRecord(message) || message.role !== 'user') return undefined
  const { content } = message
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return undefined
  return content.map((block) => (isRecord(block) && typeof block.text === 'string' ? block.text : '')).join('\n')
}

/** A cyclic value or a big integer would break every later request. */
function toPlainJson(value: unknown): unknown {
  if (typeof value === 'string') return value
  const text = safeJsonStringify(value)
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
