/**
 * The conversation as the agent loop holds it: messages of typed parts, tool results as messages of their own.
 * What is stored and sent to a provider has another shape, see providerMessage.ts.
 */
export interface AgentMessage {
  /** Unique within the conversation and never changed once given. */
  id: string
  /** A "tool" message carries exactly one tool-result part. */
  role: 'user' | 'assistant' | 'tool'
  content: AgentMessagePart[]
  /** Milliseconds since the epoch. */
  createdAt: number
  metadata?: MessageMetadata
  /** The model that wrote an assistant message. */
  modelInfo?: MessageModelInfo
  /** What the request cost that produced an assistant message. */
  metrics?: UsageReport
}

export type AgentMessagePart = TextPart | ReasoningPart | ImagePart | FilePart | ToolCallPart | ToolResultPart

export interface TextPart {
  type: 'text'
  text: string
}

export interface ReasoningPart {
  type: 'reasoning'
  /** Empty when the provider redacted the reasoning. */
  text: string
  redacted?: boolean
  metadata?: ReasoningMetadata
}

/** What a provider wants back unchanged with the next request, so that it accepts its own reasoning. */
export interface ReasoningMetadata {
  signature?: string
  thoughtSignature?: string
  details?: unknown
  /** The opaque payload of redacted reasoning. */
  data?: string
  [key: string]: unknown
}

export interface ImagePart {
  type: 'image'
  /** The picture as base64 text. Anything else is never sent to a provider. */
  image: unknown
  mediaType?: string
}

export interface FilePart {
  type: 'file'
  path: string
  content: string
}

export interface ToolCallPart {
  type: 'tool-call'
  toolCallId: string
  toolName: string
  /** The parsed arguments, normally an object. */
  input: unknown
  metadata?: ToolCallMetadata
}

export interface ToolCallMetadata {
  /** The provider's own id of the call, where another call of the conversation has it, too. */
  providerCallId?: string
  thoughtSignature?: string
  signature?: string
  [key: string]: unknown
}

export interface ToolResultPart {
  type: 'tool-result'
  toolCallId: string
  toolName: string
  /** Any JSON value; null when the tool returned nothing. */
  output: unknown
  isError?: boolean
}

/** By the names of the places. */
export type LabelValues = Readonly<Record<string, string | number>>

/** Free-form. The named keys are those that the engine sets itself. */
export interface MessageMetadata {
  /** Written by the loop for the model only, such as a reminder: people never see it. */
  internal?: boolean
  /** Stays in the conversation although it is internal. Others are gone after their run. */
  lasting?: boolean
  /** An answer that was cut short by a stop. */
  interrupted?: boolean
  /** An answer that ended because it reached its output limit. */
  cutOff?: boolean
  /** How long the model thought before the rest of its answer, in milliseconds. */
  thoughtMs?: number
  /** The identifier that the user interface chose for a message of the user. */
  clientMessageId?: string
  /** What the person typed, where a command has put something else to the agent. */
  typedText?: string
  /** Marks special messages, such as the summary that a compaction leaves. */
  kind?: string
  /** For the text that tells why the application has begun the turn. */
  labelValues?: LabelValues
  /** The message of which a compaction has kept this copy. */
  copyOf?: string
  [key: string]: unknown
}

export interface MessageModelInfo {
  /** Model id. */
  id: string
  /** Provider id. */
  provider: string
  family?: string
  [key: string]: unknown
}

/** The usage that a model reports for one request. A missing number was not reported, which differs from 0. */
export interface UsageReport {
  /** All tokens of the prompt, cached ones included. */
  inputTokens?: number
  outputTokens?: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  reasoningTokenCount?: number
  /** US dollars. */
  totalCost?: number
}

/** The running total of several reports. */
export interface AccumulatedUsage extends UsageReport {
  inputTokens: number
  outputTokens: number
}
