import { isCompactionSummary, isRequestToAgent } from '@loomdesk/engine-core/sessions'
import { estimateRequestInputTokens, holdsToolResult, type ProviderMessage } from '@loomdesk/engine-shared'

/**
 * Leaves out the oldest messages until the rest fits. It begins with what a person has said, behind the last summary where
 * there is one. The last thing that they have said stays, however long it is.
 */
export function truncateEngineHistory(messages: readonly ProviderMessage[], targetTokens: number): ProviderMessage[] {
  const summary = messages.findLastIndex(isCompactionSummary)
  const lastRequest = messages.findLastIndex(isRequestToAgent)
  const head = summary === -1 ? [] : messages.slice(summary, summary + 1)
  let start = summary + 1
  let tokens = estimateRequestInputTokens({ messages: [...head, ...messages.slice(start)] })
  while (start < lastRequest && (tokens > targetTokens || !isRequestToAgent(messages[start]!))) {
    tokens -= estimateRequestInputTokens({ messages: messages.slice(start, start + 1) })
    start += 1
  }
  const first = messages[start]
  if (first && holdsToolResult(first)) {
    throw new Error('Cannot truncate history without breaking a tool call/result pair.')
  }
  return [...head, ...messages.slice(start)]
}
