import type { AgentMessage, ReasoningMetadata, ToolCallMetadata, UsageReport } from './agentMessage.ts'

/** A model as the agent loop sees it. */
export interface AgentModel {
  /** Answers one request. It never throws: a failure arrives as the last event, a "finish" with reason "error". */
  stream(request: AgentModelRequest): AsyncIterable<AgentModelEvent>
  /** Releases what the model holds, such as the process of a command-line agent. */
  dispose?(): Promise<void>
}

export interface AgentModelRequest {
  systemPrompt?: string
  messages: readonly AgentMessage[]
  tools: readonly ToolDescription[]
  options?: AgentModelOptions
  signal?: AbortSignal
  /** Hears of a call that the model has only begun to write, and again when its file is known. */
  onToolCallBegun?(call: BegunToolCall): void
  /** Hears what the answer has cost until then, as an estimate, when it is stopped before the provider has said it. */
  onStopped?(usage: UsageReport): void
}

/** Not part of the answer yet: the model may still fail to write the rest. */
export interface BegunToolCall {
  toolName: string
  /** Of the file that it works on. */
  path?: string
}

/** What a model learns of a tool. */
export interface ToolDescription {
  name: string
  description: string
  /** JSON Schema of an object. */
  inputSchema: Record<string, unknown>
}

/** The choices of a run for all its requests. What is absent is left to the model. */
export interface AgentModelOptions {
  thinking?: boolean
  reasoningEffort?: string
  thinkingBudgetTokens?: number
  fastMode?: boolean
  temperature?: number
  /** The most tokens that one answer may have, as a session sets it. */
  maxTokensPerTurn?: number
  apiTimeoutMs?: number
  /** The most tokens that one answer may have, as the gateway reads it. */
  maxTokens?: number
  /** Takes the place of `thinking`, `reasoningEffort` and `thinkingBudgetTokens`. */
  reasoning?: ReasoningRequest
  /** `sessionId` in it is the scope of the prompt cache. */
  metadata?: Record<string, unknown>
  /** Ids by which telemetry ties a request to its run. */
  attribution?: Record<string, unknown>
}

export interface ReasoningRequest {
  enabled?: boolean
  /** Passed on as given: "none", "low", "medium", "high", "xhigh", "max" or what else the model understands. */
  effort?: string
  budgetTokens?: number
}

export type AgentModelEvent =
  | TextDeltaEvent
  | ReasoningDeltaEvent
  | ToolCallDeltaEvent
  | UsageEvent
  | ProviderToolEvent
  | FinishEvent

export interface TextDeltaEvent {
  type: 'text-delta'
  text: string
}

export interface ReasoningDeltaEvent {
  type: 'reasoning-delta'
  /** May be empty: a signature often comes in a piece of its own. */
  text: string
  metadata?: ReasoningMetadata
}

/** A tool call or a piece of one. Pieces with the same `toolCallId` belong together. */
export interface ToolCallDeltaEvent {
  type: 'tool-call-delta'
  toolCallId: string
  toolName?: string
  /** The next piece of the arguments' JSON text. */
  inputText?: string
  /** The arguments as a whole, when the model delivered them already parsed. */
  input?: unknown
  metadata?: ToolCallMetadata
}

export interface UsageEvent {
  type: 'usage'
  usage: UsageReport
}

/** A tool that the provider ran on its own side. */
export interface ProviderToolEvent {
  type: 'provider-tool'
  toolName: string
  input?: unknown
}

/** Always the last event of an answer. */
export interface FinishEvent {
  type: 'finish'
  reason: FinishReason
  /** The message of a failure. */
  error?: string
  /** The HTTP status of a failure. */
  status?: number
  /** How long the provider asks to wait before the next attempt. */
  retryAfterMs?: number
}

export type FinishReason = 'stop' | 'tool-calls' | 'max-tokens' | 'aborted' | 'error'
