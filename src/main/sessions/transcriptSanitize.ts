import {
  type ContentBlock,
  isRecord,
  type ProviderMessage,
  type ToolResultBlock,
  type ToolUseBlock,
  withoutAttachedPictures,
} from '@loomdesk/engine-shared'

/** The ids of the tool calls that nothing in the conversation answers, in their order. */
export function unansweredToolCalls(messages: readonly ProviderMessage[]): string[] {
  const answered = new Set(messages.flatMap(toolResultsOf).map((result) => result.tool_use_id))
  const calls = new Set(messages.flatMap(toolCallsOf).map(({ id }) => id))
  return [...calls].filter((id) => id && !answered.has(id))
}

/** Whether providers would refuse the conversation as it is, and with it every later message. */
export function transcriptNeedsRepair(messages: readonly ProviderMessage[]): boolean {
  return unansweredToolCalls(messages).length > 0 || messages.some((message) => toolResultsOf(message).some(isNameless))
}

/** Gives each tool call an answer and each answer the name of its tool. Everything else stays word for word. */
export function answerUnansweredToolCalls(
  messages: readonly ProviderMessage[],
  interruptedTool: string,
): ProviderMessage[] {
  const unanswered = new Set(unansweredToolCalls(messages))
  const toolNames = new Map(messages.flatMap(toolCallsOf).map(({ id, name }) => [id, name || 'unknown']))
  const nameResult = (block: ContentBlock): ContentBlock =>
    isToolResult(block) && isNameless(block) ? { ...block, name: toolNames.get(block.tool_use_id) ?? 'unknown' } : block
  const answer = ({ id }: ToolUseBlock): ToolResultBlock => ({
    type: 'tool_result',
    tool_use_id: id,
    name: toolNames.get(id),
    content: JSON.stringify({
      error: interruptedTool,
      code: 'tool_result_missing',
      executionOutcome: 'unknown',
    }),
    is_error: true,
  })

  return messages.flatMap((message) => {
    const named = toolResultsOf(message).some(isNameless)
      ? { ...message, content: blocksOf(message).map(nameResult) }
      : message
    // A call that is repeated later is answered once.
    const missing = toolCallsOf(message).filter(({ id }) => unanswered.delete(id))
    return missing.length > 0 ? [named, { role: 'user' as const, content: missing.map(answer) }] : [named]
  })
}

export function hasImageAttachments(messages: readonly ProviderMessage[]): boolean {
  return messages.some(({ content }) => holdsImage(content))
}

/** The conversation for a model that refuses images. The arguments of tool calls are never touched. */
export function stripImageAttachments(messages: readonly ProviderMessage[]): ProviderMessage[] {
  return messages.flatMap((message) => {
    if (!hasImageAttachments([message])) return [message]
    const content = (withoutImages(message.content) as ContentBlock[]).map(dropFromList)
    return content.length > 0 ? [{ ...message, content }] : []
  })
}

/** The agent would read the picture again, from where it is kept. */
function dropFromList(block: ContentBlock): ContentBlock {
  return block.type === 'text' ? { ...block, text: withoutAttachedPictures(block.text) } : block
}

function blocksOf({ content }: ProviderMessage): readonly ContentBlock[] {
  return Array.isArray(content) ? content : []
}

function toolCallsOf(message: ProviderMessage): ToolUseBlock[] {
  return blocksOf(message).filter((block) => block.type === 'tool_use')
}

function toolResultsOf(message: ProviderMessage): ToolResultBlock[] {
  return blocksOf(message).filter(isToolResult)
}

function isToolResult(block: ContentBlock): block is ToolResultBlock {
  return block.type === 'tool_result'
}

function isNameless({ name }: ToolResultBlock): boolean {
  return typeof name !== 'string'
}

function isImage(value: unknown): boolean {
  return isRecord(value) && value.type === 'image'
}

function isToolCall(value: Readonly<Record<string, unknown>>): boolean {
  return value.type === 'tool_use' || value.type === 'tool-call'
}

function holdsImage(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(holdsImage)
  if (!isRecord(value) || isToolCall(value)) return false
  return isImage(value) || Object.values(value).some(holdsImage)
}

function withoutImages(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter((item) => !isImage(item)).map(withoutImages)
  if (!isRecord(value) || isToolCall(value)) return value
  const kept = Object.entries(value).filter(([, item]) => !isImage(item))
  return Object.fromEntries(kept.map(([key, item]) => [key, withoutImages(item)]))
}
