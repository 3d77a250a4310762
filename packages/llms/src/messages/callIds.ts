import { createHash } from 'node:crypto'
import type { AgentMessage, ToolCallPart, ToolResultPart } from '@loomdesk/engine-shared'

/**
 * Finds the tool calls of a conversation, and their results, that are sent under another id than their own. A model gets
 * its ids back as it wrote them. Those of other models become ones that all APIs accept: nine letters and digits, each id
 * once.
 */
export function assignCallIds(
  messages: readonly AgentMessage[],
  isForeign: (message: AgentMessage) => boolean,
): Map<ToolCallPart | ToolResultPart, string> {
  const ids = new Map<ToolCallPart | ToolResultPart, string>()
  // Older conversations may hold an id more than once. There, a result belongs to the latest call before it.
  const latest = new Map<string, string>()
  const uses = new Map<string, number>()
  for (const message of messages) {
    for (const part of message.content) {
      if (part.type === 'tool-call') {
        const { toolCallId, metadata } = part
        const use = (uses.get(toolCallId) ?? 0) + 1
        uses.set(toolCallId, use)
        const id = isForeign(message) ? toCommonId(`${toolCallId} ${use}`) : (metadata?.providerCallId ?? toolCallId)
        latest.set(toolCallId, id)
        if (id !== toolCallId) ids.set(part, id)
      } else if (part.type === 'tool-result') {
        const id = latest.get(part.toolCallId)
        if (id !== undefined && id !== part.toolCallId) ids.set(part, id)
      }
    }
  }
  return ids
}

function toCommonId(text: string): string {
  const number = BigInt(`0x${createHash('sha256').update(text).digest('hex')}`)
  return number.toString(36).slice(0, 9)
}
