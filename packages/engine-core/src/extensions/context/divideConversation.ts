import { estimateRequestInputTokens, type ProviderMessage } from '@loomdesk/engine-shared'
import { isCompactionSummary, isContextMessage, isKeptCopy, isRequestToAgent } from '../../sessions/index.ts'
import { copyRequests } from './copyRequests.ts'

interface DivisionOptions {
  /** The message with which the running turn began. */
  openingMessageId?: string
  /** Room for what the agent has been asked for in this turn. */
  requestTokens: number
  /** Room for the newest exchanges. */
  historyTokens: number
  /** Room for the newest one alone, with those requests, where that is more: the agent has not read it yet. */
  newestTokens: number
}

export interface DividedConversation {
  /** What the summary takes the place of, with the summary before it. */
  folded: ProviderMessage[]
  /** What stays word for word. */
  kept: ProviderMessage[]
}

/** Divides a conversation between two exchanges. Nothing when that would not make it shorter. */
export function divideConversation(
  messages: readonly ProviderMessage[],
  { openingMessageId, requestTokens, historyTokens, newestTokens }: DivisionOptions,
): DividedConversation | undefined {
  const turnStart = openingMessageId === undefined ? messages.length : findTurnStart(messages, openingMessageId)
  const asked = measure(messages.slice(turnStart).filter(isRequestToAgent))
  const start = findNewest(messages, historyTokens, newestTokens - Math.min(asked, requestTokens))

  const before = messages.slice(0, start)
  const folded = before.filter((message) => isCompactionSummary(message) || !isContextMessage(message))
  const requests = copyRequests(before.slice(turnStart).filter(isRequestToAgent), requestTokens)
  // Copies for an earlier turn, or a larger model, may be all that is too much.
  if (folded.every(isCompactionSummary) && measure(requests) >= measure(before.filter(isKeptCopy))) return undefined
  return { folded, kept: [...requests, ...messages.slice(start)] }
}

/** Where the exchanges begin that have room. */
function findNewest(messages: readonly ProviderMessage[], historyTokens: number, newestTokens: number): number {
  let start = messages.length
  let tokens = 0
  for (let index = messages.length - 1; index >= 0; index -= 1) {
    const message = messages[index]
    if (!message || isContextMessage(message)) break
    tokens += measure([message])
    if (tokens > Math.max(historyTokens, newestTokens)) break
    if (!beginsExchange(message)) continue
    if (start < messages.length && tokens > historyTokens) break
    start = index
  }
  return start
}

/** Tool results stand behind their calls, so no pair is torn here. */
function beginsExchange({ role, content }: ProviderMessage): boolean {
  if (typeof content === 'string') return role === 'user'
  if (role === 'assistant') return content.some(({ type }) => type === 'tool_use')
  return content.every(({ type }) => type !== 'tool_result')
}

/** A turn that was cut or stopped has had no last word, and what was asked for in it still counts. */
function findTurnStart(messages: readonly ProviderMessage[], openingMessageId: string): number {
  const opening = messages.findIndex(({ id, metadata }) => [id, metadata?.copyOf].includes(openingMessageId))
  return opening < 0 ? messages.length : messages.slice(0, opening).findLastIndex(isLastWord) + 1
}

function isLastWord({ role, content, metadata }: ProviderMessage): boolean {
  if (role !== 'assistant' || metadata?.interrupted || metadata?.cutOff) return false
  return typeof content === 'string' || content.every(({ type }) => type !== 'tool_use')
}

function measure(messages: readonly ProviderMessage[]): number {
  return estimateRequestInputTokens({ messages })
}
