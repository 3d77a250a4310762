/*
 * Turns messages into the labelled plain text that a summarizing model reads. serializeMessage
 * goes through the blocks of a message, serializeBlock gives each its label, and tool results take
 * a further step through flattenEntry, because their entries have no fixed shape. What people and
 * the agent said stays whole, while thinking, tool traffic and files are cut in the middle, so
 * that both ends survive.
 */
import {
  type ContentBlock,
  isRecord,
  type ProviderMessage,
  safeJsonStringify,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
  withoutImageData,
} from '@loomdesk/engine-shared'

const MAX_THINKING_CHARS = 2_000
const MAX_TOOL_RESULT_CHARS = 4_000
const MAX_FILE_CHARS = 4_000

/** A message as whoever sums up the conversation reads it: labelled lines, of which the long ones are cut. */
export function serializeMessage({ role, content }: ProviderMessage): string {
  // Any role other than "user" is labelled as the bot.
  const speaker = role === 'user' ? 'User' : 'Bot'
  if (typeof content === 'string') return `[${speaker}]: ${content}`
  // A block without a text becomes an empty list here and vanishes, where undefined would leave a
  // blank line.
  return content.flatMap((block) => serializeBlock(block, speaker) ?? []).join('\n')
}

/** The texts and files of a tool's result, and what else it says, as one text. */
function flattenToolResultContent(content: string | readonly unknown[]): string {
  if (typeof content === 'string') return cut(content, MAX_TOOL_RESULT_CHARS)
  // The limit holds for each entry and not for their sum: ten long entries can still come to about
  // 40,000 characters.
  return content.map(flattenEntry).join('\n')
}

function serializeBlock(block: ContentBlock, speaker: string): string | undefined {
  switch (block.type) {
    case 'text':
      return `[${speaker}]: ${block.text}`
    case 'thinking':
      return `[Bot thinking]: ${cut(block.thinking, MAX_THINKING_CHARS)}`
    case 'redacted_thinking':
      return '[Bot thinking]: [redacted]'
    case 'tool_use':
      return `[Bot tool calls]: ${block.name}(${cut(safeJsonStringify(block.input), MAX_TOOL_RESULT_CHARS)})`
    case 'tool_result':
      return `[Tool result]: ${flattenToolResultContent(block.content)}`
    case 'file':
      return `[${speaker} file ${block.path}]: ${cut(block.content, MAX_FILE_CHARS)}`
    case 'image':
      return `[${speaker} image]: ${block.mediaType}`
    default:
      return undefined
  }
}

function flattenEntry(entry: unknown): string {
  // A bare string in the list also ends up here, and so appears as JSON, in quotes.
  if (!isRecord(entry)) return cut(safeJsonStringify(entry), MAX_TOOL_RESULT_CHARS)
  const { type, text, path, content, mediaType } = entry
  if (type === 'text' && typeof text === 'string') return cut(text, MAX_TOOL_RESULT_CHARS)
  if (type === 'file' && typeof content === 'string') {
    return `<file path="${String(path)}">\n${cut(content, MAX_FILE_CHARS)}\n</file>`
  }
  if (type === 'image') return `[image:${String(mediaType)}]`
  // Most tools answer with records of their own.
  return cut(safeJsonStringify(withoutImageData(entry)), MAX_TOOL_RESULT_CHARS)
}

function cut(text: string, maxChars: number): string {
  return truncateMiddleByChars(text, maxChars, TRUNCATE_MARKER_DEFAULT)
}
