import {
  isRecord,
  type ProviderMessage,
  type ToolResultBlock,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'

const MAX_TEXT_CHARS = 1_200
const RECENT_MESSAGES = 12
/** From so many identical lines on, a run is folded. */
const MIN_RUN = 3

/**
 * Shrinks the results of tools without asking a model, except those of the newest messages. What does not change stays
 * the same object.
 */
export function microcompactMessages(messages: readonly ProviderMessage[]): ProviderMessage[] {
  const cutoff = messages.length - RECENT_MESSAGES
  return messages.map((message, index) => {
    const { content } = message
    if (index >= cutoff || typeof content === 'string') return message
    const blocks = content.map((block) => (block.type === 'tool_result' ? microcompactResult(block) : block))
    return blocks.some((block, place) => block !== content[place]) ? { ...message, content: blocks } : message
  })
}

/** Folds runs of identical lines and takes out the middle of what is still too long. */
export function microcompactText(value: string): string {
  const lines = value.split('\n')
  const folded: string[] = []
  for (let start = 0; start < lines.length;) {
    const line = lines[start] ?? ''
    let end = start + 1
    while (end < lines.length && lines[end] === line) end += 1
    const run = end - start
    if (run < MIN_RUN) folded.push(...lines.slice(start, end))
    else folded.push(line, `[microcompact: omitted ${run - 1} repeated lines]`)
    start = end
  }
  return truncateMiddleByChars(folded.join('\n'), MAX_TEXT_CHARS, TRUNCATE_MARKER_DEFAULT)
}

function microcompactResult(block: ToolResultBlock): ToolResultBlock {
  const { content } = block
  if (typeof content === 'string') {
    const text = microcompactText(content)
    return text.length < content.length ? { ...block, content: text } : block
  }
  const entries = content.map(microcompactEntry)
  return entries.some((entry, index) => entry !== content[index]) ? { ...block, content: entries } : block
}

/** A text, or what a tool's own record holds of it. */
function microcompactEntry(entry: unknown): unknown {
  if (!isRecord(entry)) return entry
  const field = entry.type === 'text' ? 'text' : 'result'
  const text = entry[field]
  if (typeof text !== 'string') return entry
  const shorter = microcompactText(text)
  return shorter.length < text.length ? { ...entry, [field]: shorter } : entry
}
