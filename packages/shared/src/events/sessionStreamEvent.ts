import type { BegunToolCall } from '../messages/agentModel.ts'

/**
 * What a session's agent does, as the session reports it: to the host, to the page, and to whoever watches a delegated
 * agent. Text and reasoning arrive twice: piece by piece while they are written, and as a whole once the answer is part
 * of the conversation.
 */
export type SessionStreamEvent = SessionStreamOrigin &
  (
    | ContentStartEvent
    | ContentEndEvent
    | SessionUsageEvent
    | SessionDoneEvent
    | SessionNoticeEvent
    | SessionErrorEvent
    | { type: 'iteration_start'; iteration: number }
    | { type: 'iteration_end'; iteration: number; hadToolCalls: boolean; toolCallCount: number }
    | { type: 'message_added' }
    | SessionProviderToolEvent
    | ({ type: 'tool_call_begun' } & BegunToolCall)
  )

/** Tells whose event it is. Only events of delegated agents say so. */
export interface SessionStreamOrigin {
  agentId?: string
  conversationId?: string
  parentAgentId?: string
}

export type ContentStartEvent = { type: 'content_start' } & (
  | { contentType: 'text'; /** The new piece. */ text: string }
  | { contentType: 'reasoning'; /** The new piece. */ reasoning: string }
  | { contentType: 'tool'; toolName: string; toolCallId: string; input: unknown }
)

export type ContentEndEvent = { type: 'content_end' } & (
  | { contentType: 'text'; /** The whole text of the answer. */ text: string }
  | { contentType: 'reasoning'; /** The whole reasoning of the answer. */ reasoning: string }
  | ToolContentEnd
)

export interface ToolContentEnd {
  contentType: 'tool'
  toolName: string
  toolCallId: string
  output: unknown
  /** Absent when the call succeeded. */
  error?: string
  /** Absent when nobody saw the call begin. */
  durationMs?: number
}

/** What a run has used. What no model reported is absent, which differs from 0. */
export interface RunUsage {
  inputTokens: number
  outputTokens: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  /** US dollars. */
  totalCost?: number
}

/** What one answer of the model used, and the run's totals after it. */
export interface SessionUsageEvent {
  type: 'usage'
  inputTokens: number
  outputTokens: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  /** US dollars. Absent when the total has not changed. */
  cost?: number
  /**
   * How much of the model's context the request filled. Absent when the reported figure cannot be true, and for a request
   * beside the conversation, such as one for a summary.
   */
  contextTokens?: number
  totalInputTokens: number
  totalOutputTokens: number
  totalCacheReadTokens?: number
  totalCacheWriteTokens?: number
  totalCost?: number
}

/**
 * How a run ended. "mistake_limit" is the session's own stop of an agent that repeats itself or fails again and again;
 * "aborted" is everybody else's.
 */
export type RunFinishReason = 'completed' | 'error' | 'aborted' | 'max_iterations' | 'mistake_limit'

export interface SessionDoneEvent {
  type: 'done'
  reason: RunFinishReason
  text: string
  iterations: number
  usage: RunUsage
}

/** A status line or a warning. Programs tell notices apart by `message` and `metadata.kind`. */
export interface SessionNoticeEvent {
  type: 'notice'
  noticeType: 'status'
  message: string
  metadata?: Record<string, unknown>
  displayRole?: 'status'
  /** Set when the notice is about a failure. */
  reason?: 'tool_execution_failed' | 'api_error'
}

export interface SessionErrorEvent {
  type: 'error'
  /** Plain data, since an error object loses its message on the way to the page. */
  error: TurnFailure & { name: string }
  /** The turn goes on. */
  recoverable: boolean
  /** 0 when no run had begun. */
  iteration: number
}

/** Why a turn has failed. */
export interface TurnFailure {
  /** Absent where nobody can tell. */
  kind?: FailureKind
  /** The refused request had images, and nothing tells what else was wrong with it. */
  mayBeImages?: true
  /** The provider's own words, without secrets, or the engine's. */
  message: string
  /** The provider takes no request before this time, in milliseconds since the epoch. */
  retryAt?: number
}

/**
 * What keeps a model from answering, told apart by what a person can do about it. With "window" it is not the conversation
 * that is too long: the model's own server lets it read too little.
 */
export type FailureKind = 'credit' | 'key' | 'model' | 'images' | 'context' | 'window' | 'busy' | 'connection'

/** A tool that the provider ran on its own side, such as a search of the web. */
export interface SessionProviderToolEvent {
  type: 'provider_tool'
  toolName: string
  input?: unknown
}
