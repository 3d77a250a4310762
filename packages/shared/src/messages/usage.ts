import type { AccumulatedUsage, UsageReport } from './agentMessage.ts'

const OPTIONAL_FIELDS = ['cacheReadTokens', 'cacheWriteTokens', 'reasoningTokenCount', 'totalCost'] as const

/** Adds a request's usage to a running total. What no request has reported stays absent. */
export function addUsage(accumulated: AccumulatedUsage, report: UsageReport): AccumulatedUsage {
  const total = {
    ...accumulated,
    inputTokens: accumulated.inputTokens + (report.inputTokens ?? 0),
    outputTokens: accumulated.outputTokens + (report.outputTokens ?? 0),
  }
  for (const field of OPTIONAL_FIELDS) {
    const value = report[field]
    if (value !== undefined) total[field] = (total[field] ?? 0) + value
  }
  return total
}

/** How many tokens the prompt of a request had. */
export function readPromptTokens(
  usage: Pick<UsageReport, 'inputTokens' | 'cacheReadTokens' | 'cacheWriteTokens'>,
): number {
  const { inputTokens = 0, cacheReadTokens = 0, cacheWriteTokens = 0 } = usage
  // Most providers count cached tokens as part of the input. One that does not reports less input than cache.
  return inputTokens >= cacheReadTokens ? inputTokens : inputTokens + cacheReadTokens + cacheWriteTokens
}
