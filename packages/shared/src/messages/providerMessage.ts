import type { MessageMetadata, MessageModelInfo } from './agentMessage.ts'

/**
 * The conversation as it is stored and sent to providers: messages of content blocks in the vocabulary of the hosted
 * model APIs, where a tool result travels in a "user" message.
 */
export interface ProviderMessage {
  /** The id of the agent message it came from. */
  id?: string
  role: 'user' | 'assistant'
  /** Text stands for one text block. */
  content: string | ContentBlock[]
  /** Time of creation, in milliseconds since the epoch. */
  ts?: number
  metadata?: MessageMetadata
  modelInfo?: MessageModelInfo
  metrics?: ProviderMetrics
}

export type ContentBlock =
  | TextBlock
  | ThinkingBlock
  | RedactedThinkingBlock
  | ImageBlock
  | FileBlock
  | ToolUseBlock
  | ToolResultBlock

export interface TextBlock {
  type: 'text'
  text: string
}

export interface ThinkingBlock {
  type: 'thinking'
  thinking: string
  /** Without it, a provider that signs its reasoning refuses to take it back. */
  signature?: string
  details?: unknown
}

export interface RedactedThinkingBlock {
  type: 'redacted_thinking'
  data: string
}

export interface ImageBlock {
  type: 'image'
  /** Base64 text. */
  data: string
  mediaType: string
}

export interface FileBlock {
  type: 'file'
  path: string
  content: string
}

export interface ToolUseBlock {
  type: 'tool_use'
  id: string
  name: string
  input: unknown
  signature?: string
  /** The provider's own id of the call, where it is not `id`. */
  provider_call_id?: string
}

export interface ToolResultBlock {
  type: 'tool_result'
  tool_use_id: string
  /** The tool's name. */
  name?: string
  /**
   * Text, or a list as the tool returned it: text, image and file blocks, and records of the tool's own. What a tool
   * returns is not checked, so look at an entry before you read it.
   */
  content: string | unknown[]
  is_error?: boolean
}

export interface ProviderMetrics {
  inputTokens?: number
  outputTokens?: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  /** US dollars. */
  cost?: number
}
