import type { AgentModel, ProviderMessage, ToolDescription } from '../messages/index.ts'
import type { ModelInfo } from './modelInfo.ts'

/**
 * A connection to one model of one provider. The agent loop reads it through an agent model; summaries and one-shot
 * questions use it directly. Only `createMessage` can be counted on, since extensions bring handlers of their own.
 */
export interface ModelHandler {
  /** The request is sent when the stream is first read. */
  createMessage(
    systemPrompt: string,
    messages: readonly ProviderMessage[],
    tools?: readonly ToolDescription[],
  ): HandlerStream
  /**
   * Answers the agent loop directly. Without it, every request translates the whole conversation for `createMessage`, and
   * the answer back.
   */
  stream?: AgentModel['stream']
  getModel?(): { id: string; info: ModelInfo }
  /** The request that `createMessage` would send, without tools. */
  getMessages?(systemPrompt: string, messages: readonly ProviderMessage[]): object
  /** Readies the provider, for example by starting its command-line agent. */
  prepare?(): Promise<void>
  /** Sets the signal that stops later requests. */
  setAbortSignal?(signal: AbortSignal | undefined): void
  /** Has no effect: only the signal stops a request. */
  abort?(): void
  /** Releases the provider and everything that it started. */
  dispose?(): Promise<void>
}

export interface HandlerStream extends AsyncIterable<HandlerStreamChunk> {
  id: string
}

/** A piece of a model's answer. Each carries the id of its stream. */
export type HandlerStreamChunk = TextChunk | ReasoningChunk | ToolCallsChunk | UsageChunk | DoneChunk

export interface TextChunk {
  type: 'text'
  id: string
  text: string
}

export interface ReasoningChunk {
  type: 'reasoning'
  id: string
  /** May be empty: a signature often comes in a piece of its own. */
  reasoning: string
  signature?: string
  details?: unknown
}

/** A tool call or a piece of one. Pieces with the same `call_id` belong together. */
export interface ToolCallsChunk {
  type: 'tool_calls'
  id: string
  signature?: string
  tool_call: {
    call_id?: string
    function: {
      /** The same as `call_id`, and what counts where that is missing. */
      id: string
      name?: string
      /** The next piece of the arguments' JSON text, or all arguments already parsed. */
      arguments: unknown
    }
  }
}

export interface UsageChunk {
  type: 'usage'
  id: string
  inputTokens: number
  outputTokens: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  thoughtsTokenCount?: number
  /** US dollars. */
  totalCost?: number
}

export interface DoneChunk {
  type: 'done'
  id: string
  success: boolean
  /** The message of a failure. */
  error?: string
  /** The HTTP status of a failure. */
  status?: number
  /** How long the provider asks to wait before the next attempt. */
  retryAfterMs?: number
  /** Why a successful answer is not whole. */
  incompleteReason?: 'max_tokens'
}
