import { estimateRequestInputTokens, holdsToolResult, type ProviderMessage } from '@loomdesk/engine-shared'
import type { ContinuityRecord } from './continuityRecord.ts'

/** What a conversation has to grow by until it is worth a model's time. */
const THRESHOLDS = {
  /** For the first account. */
  initialContextTokens: 30_000,
  growthTokens: 20_000,
  toolsSinceExtraction: 30,
  naturalPauseMs: 15 * 60_000,
}

interface ExtractionInput {
  record: ContinuityRecord | undefined
  /** What the record does not cover. */
  segment: readonly ProviderMessage[]
  contextTokens: number
  now: number
  /** When the turn before this one ended. */
  lastActivityAt: number | undefined
  /** Of the session's model, in tokens. */
  contextWindow: number | undefined
}

export function shouldExtractContinuity({
  record,
  segment,
  contextTokens,
  now,
  lastActivityAt = now,
  contextWindow = Infinity,
}: ExtractionInput): boolean {
  if (segment.length === 0) return false
  const { initialContextTokens, growthTokens, toolsSinceExtraction, naturalPauseMs } = THRESHOLDS
  // A small window is summed up long before it holds as much, and between two summaries it takes in even less.
  const firstTokens = Math.min(initialContextTokens, contextWindow / 4)
  const nextTokens = Math.min(growthTokens, contextWindow / 8)
  // Every short chat would pay for a pause.
  if (record ? now - lastActivityAt >= naturalPauseMs : contextTokens >= firstTokens) return true
  return (
    segment.filter(holdsToolResult).length >= toolsSinceExtraction ||
    estimateRequestInputTokens({ messages: segment }) >= nextTokens
  )
}
