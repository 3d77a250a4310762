/*
 * Measures how much text a model request holds, and leaves the request as it is. One pass over the
 * parts of its messages adds up their characters and keeps separate figures for tool results. The
 * agent loop logs the outcome when a request has failed and a logger is set.
 */
import {
  type AgentMessagePart,
  type AgentModelRequest,
  estimateTokens,
  safeJsonStringify,
} from '@loomdesk/engine-shared'

/** How large a model request is, in characters. */
export interface ModelRequestSummary {
  messageCount: number
  toolSchemaCount: number
  systemPromptChars: number
  /** The whole request as JSON. */
  requestJsonChars: number
  /** What the model reads of the conversation and the system prompt, images left out. */
  visibleTextChars: number
  /**
   * Derived from `visibleTextChars`, so tool schemas and images do not enter into it.
   */
  estimatedTextTokens: number
  toolResultCount: number
  toolResultChars: number
  maxToolResultChars: number
}

export function summarizeModelRequest(request: AgentModelRequest): ModelRequestSummary {
  const { systemPrompt, messages, tools, options } = request
  const systemPromptChars = systemPrompt?.length ?? 0
  // The system prompt counts too: one of 10 characters and a text of 5 make 15.
  let visibleTextChars = systemPromptChars
  let toolResultCount = 0
  let toolResultChars = 0
  let maxToolResultChars = 0
  for (const part of messages.flatMap((message) => message.content)) {
    const size = partSize(part)
    // Added before other parts are skipped, so a tool result counts here and in its own totals.
    visibleTextChars += size
    if (part.type !== 'tool-result') continue
    toolResultCount += 1
    toolResultChars += size
    maxToolResultChars = Math.max(maxToolResultChars, size)
  }
  return {
    messageCount: messages.length,
    toolSchemaCount: tools.length,
    systemPromptChars,
    requestJsonChars: safeJsonStringify({ systemPrompt, messages, tools, options }).length,
    visibleTextChars,
    estimatedTextTokens: estimateTokens(visibleTextChars),
    toolResultCount,
    toolResultChars,
    maxToolResultChars,
  }
}

function partSize(part: AgentMessagePart): number {
  switch (part.type) {
    case 'text':
    case 'reasoning':
      return part.text.length
    case 'file':
      return part.content.length
    case 'tool-call':
      return safeJsonStringify(part.input).length
    case 'tool-result':
      // A string is measured unquoted: "Trees." counts 6, where its JSON would count 8.
      return typeof part.output === 'string' ? part.output.length : safeJsonStringify(part.output).length
    case 'image':
    default:
      return 0
  }
}
