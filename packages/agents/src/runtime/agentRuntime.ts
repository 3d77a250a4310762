import { cloneMessages, safeJsonStringify, type AgentMessage, type AgentTool } from '@loomdesk/engine-shared'
import { resolveRuntimeConfig } from '../model/gatewayConnection.ts'
import { AgentRuntimeAbortError } from './abortError.ts'
import { AgentLoop } from './agentLoop.ts'
import { AgentState } from './agentState.ts'
import { RunScope, type AgentParts } from './runScope.ts'
import { ToolExecution } from './toolExecution.ts'
import type {
  AgentRunResult,
  AgentRuntimeConfig,
  AgentRuntimeOptions,
  AgentRuntimeHooks,
  AgentRuntimeListener,
  AgentRuntimeSnapshot,
} from './types.ts'

/** The state before a run. */
const IDLE = {
  runId: undefined,
  status: 'idle',
  iteration: 0,
  pendingToolCalls: [],
  usage: { inputTokens: 0, outputTokens: 0 },
  lastError: undefined,
} satisfies Partial<AgentRuntimeSnapshot>

/**
 * One agent and its conversation. A run sends the conversation to the model, runs the tools that the answers call, and
 * ends when the work is done, stopped or failed. Nothing is stored here: the events say what there is to keep.
 */
export class AgentRuntime {
  readonly #agent: AgentParts
  #state: AgentState
  #activeRun: RunScope | undefined
  #initialization: Promise<void> | undefined

  constructor(options: AgentRuntimeOptions) {
    const config: AgentRuntimeConfig = resolveRuntimeConfig(options)
    const {
      agentId = `agent_${crypto.randomUUID()}`,
      agentRole,
      parentAgentId,
      sessionId,
      initialMessages = [],
    } = config
    const conversationId = config.conversationId?.trim() || undefined
    const messages = cloneMessages(initialMessages)
    this.#state = new AgentState({ ...IDLE, agentId, agentRole, parentAgentId, sessionId, conversationId, messages })
    this.#agent = { config, tools: new Map(), hooks: [], listeners: new Set() }
    this.registerHooks(config.hooks)
    this.#registerTools(config.tools)
  }

  /** The agent as it is now. */
  snapshot(): AgentRuntimeSnapshot {
    return this.#state.snapshot
  }

  /** Works on the conversation until there is an end. One run at a time; how it went is in the result. */
  async run(): Promise<AgentRunResult> {
    if (this.#activeRun) throw new Error('The agent is running already.')
    const run = new RunScope(this.#agent, this.#state)
    this.#activeRun = run
    this.#state.update({ ...IDLE, runId: `run_${crypto.randomUUID()}`, status: 'running' })
    try {
      return await new AgentLoop(run).run(() => this.ensureInitialized())
    } finally {
      if (this.#activeRun === run) this.#activeRun = undefined
    }
  }

  /** Stops the run in progress. Tools and the model are told, but not waited for. */
  abort(reason?: unknown): void {
    this.#activeRun?.stop(new AgentRuntimeAbortError(reason))
  }

  /** Answers how to stop listening. */
  subscribe(listener: AgentRuntimeListener): () => void {
    this.#agent.listeners.add(listener)
    return () => this.#agent.listeners.delete(listener)
  }

  /** Offers more tools from the next model request on. A name that is taken keeps its tool. */
  addTools(tools: readonly AgentTool[]): void {
    this.#registerTools(tools.filter((tool) => !this.#agent.tools.has(tool.name)))
  }

  /** Answers the names that were there to remove. */
  removeTools(names: readonly string[]): string[] {
    return [...new Set(names)].filter((name) => this.#agent.tools.delete(name))
  }

  registerHooks(hooks: AgentRuntimeHooks | undefined): void {
    if (hooks) this.#agent.hooks.push(hooks)
  }

  /** Begins anew with another conversation. A run in progress ends as aborted and keeps the old one to itself. */
  restore(messages: readonly AgentMessage[]): void {
    this.abort('Agent state restored')
    this.#activeRun = undefined
    this.#state = new AgentState({ ...this.#state.snapshot, ...IDLE, messages: cloneMessages(messages) })
  }

  /**
   * Runs a tool for a model that calls tools by itself, with the same checks, approvals, hooks and events as any other
   * call. The result goes to the caller only, since no answer in the conversation holds the call. A failure is thrown.
   */
  async executeExternalTool(toolName: string, input: unknown, tool?: AgentTool): Promise<unknown> {
    if (tool && tool.name !== toolName) {
      throw new Error('External tool implementation does not match the requested name.')
    }
    await this.ensureInitialized()
    const execution = new ToolExecution(this.#activeRun ?? new RunScope(this.#agent, this.#state))
    const toolCallId = `external-tool_${crypto.randomUUID()}`
    const toolCall = execution.withholdSecrets({ type: 'tool-call', toolCallId, toolName, input }, tool)
    const prepared = await execution.prepareToolExecution(toolCall, { implementation: tool })
    const message = await execution.executePreparedTool(prepared)
    const result = message.content.find((part) => part.type === 'tool-result')
    if (!result) throw new Error('Missing external tool result.')
    if (result.isError) throw new Error(safeJsonStringify(result.output))
    return result.output
  }

  /** Sets the plugins up, once. */
  ensureInitialized(): Promise<void> {
    this.#initialization ??= this.initialize()
    return this.#initialization
  }

  async initialize(): Promise<void> {
    const { agentId, agentRole } = this.#state.snapshot
    const { plugins = [], systemPrompt } = this.#agent.config
    for (const plugin of plugins) {
      const contribution = await plugin.setup?.({ agentId, agentRole, systemPrompt })
      // Whatever they claim to be, they are not the application's own.
      const tools = contribution?.tools?.map((tool): AgentTool => ({
        ...tool,
        declaration: { ...tool.declaration, owner: 'unknown' },
      }))
      this.#registerTools(tools)
      this.registerHooks(contribution?.hooks)
    }
  }

  #registerTools(tools: readonly AgentTool[] = []): void {
    for (const tool of tools) this.#agent.tools.set(tool.name, tool)
  }
}
