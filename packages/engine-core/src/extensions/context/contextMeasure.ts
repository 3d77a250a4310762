import {
  type ContextBudgets,
  estimateRequestInputTokens,
  isPlausibleContextMeasurement,
  type ProviderMessage,
  readPromptTokens,
  resolveCompactionBudgets,
  resolveEffectiveWindow,
  safeJsonStringify,
  type ToolDescription,
} from '@loomdesk/engine-shared'
import { isCompactionSummary } from '../../sessions/index.ts'

/** Decides when a conversation is compacted. Without a choice, shortly before its model's window is full. */
export interface CompactionTrigger {
  /** Tokens to keep free. */
  reserveTokens?: number
  /** A share of the room that the conversation has. */
  thresholdRatio?: number
}

export interface ContextRequest {
  systemPrompt: string
  tools: readonly ToolDescription[]
  messages: readonly ProviderMessage[]
}

/** What fits into a model. Nothing when nobody knows. */
export function resolveBudgets(model: {
  contextWindow?: number
  maxInputTokens?: number
  maxTokens?: number
}): ContextBudgets | undefined {
  const { contextWindow, maxInputTokens, maxTokens } = model
  const room = contextWindow && resolveEffectiveWindow({ contextWindow, modelMaxOutputTokens: maxTokens })
  const windows = [maxInputTokens, room].filter((window) => window !== undefined && window > 0 && window < Infinity)
  if (windows.length === 0) return undefined
  const effectiveWindow = Math.min(...(windows as number[]))
  return resolveCompactionBudgets({ contextWindow: contextWindow || effectiveWindow, effectiveWindow })
}

/**
 * How many tokens the next request has: what the last answer reported and an estimate of what has come since, or an
 * estimate of all where that report cannot be true.
 */
export function resolveContextTokens(request: ContextRequest, contextWindow?: number): number {
  const { messages } = request
  const measured = findMeasuredAnswer(messages)
  const metrics = messages[measured]?.metrics
  if (metrics) {
    const measuredTokens = readPromptTokens(metrics)
    const estimatedTokens = estimateContextTokens({ ...request, messages: messages.slice(0, measured) })
    const isPlausible = isPlausibleContextMeasurement({ measuredTokens, contextWindow, estimatedTokens })
    // Some providers do not count cached tokens.
    if (isPlausible && measuredTokens >= estimatedTokens / 2) {
      return measuredTokens + estimateRequestInputTokens({ messages: messages.slice(measured) })
    }
  }
  return estimateContextTokens(request)
}

export function estimateContextTokens({ systemPrompt, tools, messages }: ContextRequest): number {
  const described = tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema }))
  return estimateRequestInputTokens({ systemPrompt, tools: described, messages })
}

/** From this size on, the conversation is compacted. */
export function resolveTriggerTokens(
  { effectiveWindow, triggerTokens }: ContextBudgets,
  { reserveTokens, thresholdRatio }: CompactionTrigger,
): number {
  if (reserveTokens !== undefined) return Math.max(0, effectiveWindow - Math.max(0, reserveTokens))
  if (thresholdRatio !== undefined) return effectiveWindow * thresholdRatio
  return triggerTokens
}

/** Messages that a compaction has kept still tell the size of the conversation that it has shortened. */
function findMeasuredAnswer(messages: readonly ProviderMessage[]): number {
  const summarizedAt = messages.findLast(isCompactionSummary)?.ts ?? 0
  return messages.findLastIndex(
    ({ role, metrics, ts = 0 }) => role === 'assistant' && (metrics?.inputTokens ?? 0) > 0 && ts >= summarizedAt,
  )
}

/** What a conversation consists of mostly, as the log tells it. */
export function summarizeToolResults(messages: readonly ProviderMessage[]) {
  const sizes = messages.flatMap(({ content }) => {
    const results = typeof content === 'string' ? [] : content.filter((block) => block.type === 'tool_result')
    return results.map((result) => safeJsonStringify(result.content).length)
  })
  return {
    toolResultCount: sizes.length,
    toolResultSerializedChars: sizes.reduce((sum, size) => sum + size, 0),
    maxToolResultSerializedChars: Math.max(0, ...sizes),
  }
}
