import type { ProviderMessage, ToolResultBlock, ToolUseBlock } from '@loomdesk/engine-shared'

/**
 * Puts the results of an answer's tool calls directly behind it, one for each call, and leaves out results without a
 * call. The model APIs refuse every other conversation, so that one stopped tool would end a session for good.
 */
export function addMissingToolResults(messages: ProviderMessage[]): ProviderMessage[] {
  if (isPaired(messages)) return messages
  const results = findResults(messages)
  return messages.flatMap((message) => {
    const { content } = message
    if (typeof content === 'string') return [message]
    const others = content.filter((block) => block.type !== 'tool_result')
    const calls = content.filter((block) => block.type === 'tool_use')
    const paired: ProviderMessage[] = []
    if (others.length === content.length) paired.push(message)
    else if (others.length > 0) paired.push({ ...message, content: others })
    if (calls.length > 0) {
      paired.push({ role: 'user', content: calls.map((call) => results.get(call) ?? missingToolResult(call)) })
    }
    return paired
  })
}

function isPaired(messages: readonly ProviderMessage[]): boolean {
  let unanswered = new Set<string>()
  for (const { content } of messages) {
    const calls = new Set<string>()
    for (const block of typeof content === 'string' ? [undefined] : content) {
      if (block?.type === 'tool_result' ? !unanswered.delete(block.tool_use_id) : unanswered.size > 0) return false
      if (block?.type === 'tool_use') calls.add(block.id)
    }
    if (calls.size > 0) unanswered = calls
  }
  return unanswered.size === 0
}

/** Some models use the same ids again in every answer, so a result belongs to the latest call before it. */
function findResults(messages: readonly ProviderMessage[]): Map<ToolUseBlock, ToolResultBlock> {
  const results = new Map<ToolUseBlock, ToolResultBlock>()
  const unanswered = new Map<string, ToolUseBlock>()
  for (const { content } of messages) {
    if (typeof content === 'string') continue
    for (const block of content) {
      if (block.type === 'tool_use') unanswered.set(block.id, block)
      if (block.type !== 'tool_result') continue
      const call = unanswered.get(block.tool_use_id)
      if (call) results.set(call, block)
      unanswered.delete(block.tool_use_id)
    }
  }
  return results
}

function missingToolResult({ id, name }: ToolUseBlock): ToolResultBlock {
  return {
    type: 'tool_result',
    tool_use_id: id,
    name,
    content: [{ type: 'text', text: formatMissingToolResultText(name) }],
    is_error: true,
  }
}

function formatMissingToolResultText(toolName: string): string {
  return `The call of "${toolName}" was stopped before it gave a result. It may have done a part of its work.`
}
