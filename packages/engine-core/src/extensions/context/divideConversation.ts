import { createMessageId, estimateRequestInputTokens, type ProviderMessage } from '@loomdesk/engine-shared'
import { isCompactionSummary, isContextMessage } from '../../sessions/index.ts'

interface DivisionOptions {
  /** The message with which the running turn began. */
  openingMessageId?: string
  /** Room for the newest exchanges. */
  historyTokens: number
  /** Room for the newest one alone, where that is more: the agent has not read it yet. */
  newestTokens: number
}

export interface DividedConversation {
  /** What the summary takes the place of, with the summary before it. */
  folded: ProviderMessage[]
  /** What stays word for word. */
  kept: ProviderMessage[]
}

/** Divides a conversation between two exchanges. Nothing when there is nothing to sum up. */
export function divideConversation(
  messages: readonly ProviderMessage[],
  { openingMessageId, historyTokens, newestTokens }: DivisionOptions,
): DividedConversation | undefined {
  let start = messages.length
  let tokens = 0
  for (let index = messages.length - 1; index >= 0; index -= 1) {
    const message = messages[index]
    if (!message || isContextMessage(message)) break
    tokens += estimateRequestInputTokens({ messages: [message] })
    if (tokens > Math.max(historyTokens, newestTokens)) break
    if (!beginsExchange(message)) continue
    if (start < messages.length && tokens > historyTokens) break
    start = index
  }
  const folded = messages
    .slice(0, start)
    .filter((message) => isCompactionSummary(message) || !isContextMessage(message))
  if (folded.every(isCompactionSummary)) return undefined
  const opening = messages
    .slice(0, start)
    .findLast(({ id, metadata }) => openingMessageId && [id, metadata?.copyOf].includes(openingMessageId))
  return { folded, kept: [...(opening ? [copyOpening(opening, openingMessageId)] : []), ...messages.slice(start)] }
}

/** Tool results stand behind their calls, so no pair is torn here. */
function beginsExchange({ role, content }: ProviderMessage): boolean {
  if (typeof content === 'string') return role === 'user'
  if (role === 'assistant') return content.some(({ type }) => type === 'tool_use')
  return content.every(({ type }) => type !== 'tool_result')
}

/** The message itself keeps its place in the transcript, before all that has been done for it. */
function copyOpening(message: ProviderMessage, copyOf: string | undefined): ProviderMessage {
  return { ...message, id: createMessageId(), metadata: { ...message.metadata, kind: 'compaction_prompt', copyOf } }
}
