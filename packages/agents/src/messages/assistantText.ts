import { TRUNCATE_MARKER_DEFAULT, truncateMiddleByChars } from '@loomdesk/engine-shared'

export interface AssistantTextLimits {
  maxAssistantTextChars: number
  /** For an answer that repeats the markup of tool calls. */
  maxAssistantToolMarkupChars: number
}

/** How models write a tool call that they fail to make. */
const TOOL_CALL_MARKUP_PATTERN = /<(?:\w+:)?(?:tool_call|tool_use|function_calls?|invoke)\b|\[TOOL_CALLS?\]/gi
const REPEATED_TOOL_CALL_MARKUP_THRESHOLD = 8

/** Shortens an answer that is very long. A model that reads its own endless repetition goes on with it. */
export function truncateAssistantText(text: string, limits: AssistantTextLimits): string {
  const { maxAssistantTextChars, maxAssistantToolMarkupChars } = limits
  const isRepetition = hasRepeatedToolCallMarkup(text, maxAssistantToolMarkupChars)
  const maxChars = isRepetition ? maxAssistantToolMarkupChars : maxAssistantTextChars
  return truncateMiddleByChars(text, maxChars, TRUNCATE_MARKER_DEFAULT)
}

function hasRepeatedToolCallMarkup(text: string, maxChars: number): boolean {
  if (text.length <= maxChars) return false
  const repetitions = text.matchAll(TOOL_CALL_MARKUP_PATTERN).take(REPEATED_TOOL_CALL_MARKUP_THRESHOLD)
  return repetitions.toArray().length === REPEATED_TOOL_CALL_MARKUP_THRESHOLD
}
