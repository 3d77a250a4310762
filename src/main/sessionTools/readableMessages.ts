/*
 * Turns the messages of one session into plain pairs of role and text that the agent of another
 * session can read, with secrets redacted and long texts shortened on the way.
 */
import { createTextRedactor } from '@loomdesk/engine-core/artifacts'
import {
  type ContentBlock,
  type ProviderMessage,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'

const MAX_TEXT = 8_000

/** Writes what was said for the agent of another session. Pictures, and what tools have answered, are named. */
export function describeMessages(messages: readonly ProviderMessage[], secrets: readonly string[]) {
  const redact = createTextRedactor(secrets)
  return messages.map(({ role, content }) => {
    const text = typeof content === 'string' ? content : content.flatMap(describeBlock).join('\n')
    // Redacts before it shortens, since a cut through the middle of a secret would leave pieces
    // that no longer match it.
    return {
      role,
      text: truncateMiddleByChars(redact(text), MAX_TEXT, TRUNCATE_MARKER_DEFAULT),
    }
  })
}

function describeBlock(block: ContentBlock): string[] {
  switch (block.type) {
    case 'text':
      return [block.text]
    case 'image':
      return ['[a picture]']
    case 'file':
      return [`[the file ${block.path}]`]
    case 'tool_use':
      return [`[has called ${block.name}]`]
    case 'tool_result':
      return [`[what ${block.name ?? 'a tool'} has answered]`]
    case 'thinking':
    case 'redacted_thinking':
      break
  }
  // Thinking adds no line, so a message of nothing but thinking ends up with an empty text.
  return []
}
