/** The largest context size that a usage report may claim and still be believed. */
export const MAX_PLAUSIBLE_CONTEXT_TOKENS = 10_000_000
/** Of prose. Code has fewer. */
export const CHARS_PER_TOKEN = 4

/** Room for the model's answer. The longest summary fits into it, so that a full context can always be compacted. */
const SUMMARY_OUTPUT_RESERVE_CAP_TOKENS = 20_000
const SUMMARY_MIN_OUTPUT_TOKENS = 1_000
const SUMMARY_MAX_OUTPUT_CAP_TOKENS = 16_000

/** Free room below the effective window: one more turn fits in before compaction has to happen. */
const AUTOCOMPACT_BUFFER_RATIO = 0.1
const AUTOCOMPACT_BUFFER_CAP_TOKENS = 16_000

const POST_COMPACT_HISTORY_RATIO = 0.25
const FILE_REINJECTION_RATIO = 0.1
const FILE_REINJECTION_CAP_TOKENS = 20_000

/** All in whole tokens. */
export interface ContextBudgets {
  contextWindow: number
  /** The part of the window that the conversation may fill. */
  effectiveWindow: number
  /** Compaction starts above this size. */
  triggerTokens: number
  /** How much history stays after compaction. */
  historyTargetTokens: number
  summaryMaxOutputTokens: number
  /** Room for the files that are attached again after compaction. */
  fileReinjectionTokens: number
  /** What compaction may add: summary and files. */
  targetTokens: number
}

/** The estimate for a text of this length, whichever unit the caller measures in. */
export function estimateTokens(length: number): number {
  return Math.ceil(length / CHARS_PER_TOKEN)
}

/** Leaves room for the model's answer, but never takes more than half of a small window. */
export function resolveEffectiveWindow(model: { contextWindow: number; modelMaxOutputTokens?: number }): number {
  const contextWindow = toTokens(model.contextWindow)
  const declared = model.modelMaxOutputTokens
  const output = declared && declared > 0 ? declared : SUMMARY_OUTPUT_RESERVE_CAP_TOKENS
  return contextWindow - Math.min(SUMMARY_OUTPUT_RESERVE_CAP_TOKENS, output, Math.floor(contextWindow / 2))
}

export function resolveCompactionBudgets(windows: { contextWindow: number; effectiveWindow: number }): ContextBudgets {
  const effectiveWindow = toTokens(windows.effectiveWindow)
  const share = (ratio: number) => Math.floor(effectiveWindow * ratio)
  const historyTargetTokens = share(POST_COMPACT_HISTORY_RATIO)
  const summaryMaxOutputTokens = Math.min(
    SUMMARY_MAX_OUTPUT_CAP_TOKENS,
    Math.max(SUMMARY_MIN_OUTPUT_TOKENS, historyTargetTokens),
  )
  const fileReinjectionTokens = Math.min(FILE_REINJECTION_CAP_TOKENS, share(FILE_REINJECTION_RATIO))
  return {
    contextWindow: toTokens(windows.contextWindow),
    effectiveWindow,
    triggerTokens: effectiveWindow - Math.min(AUTOCOMPACT_BUFFER_CAP_TOKENS, share(AUTOCOMPACT_BUFFER_RATIO)),
    historyTargetTokens,
    summaryMaxOutputTokens,
    fileReinjectionTokens,
    targetTokens: summaryMaxOutputTokens + fileReinjectionTokens,
  }
}

/**
 * Whether a context size reported by a provider can be true. Some providers report more than the window holds, since
 * they add up several requests: such a size counts only when it is near the estimate.
 */
export function isPlausibleContextMeasurement(measurement: {
  measuredTokens: number
  contextWindow?: number
  /** 0 when there is no estimate. */
  estimatedTokens: number
}): boolean {
  const { measuredTokens, contextWindow, estimatedTokens } = measurement
  if (!(measuredTokens > 0 && measuredTokens <= MAX_PLAUSIBLE_CONTEXT_TOKENS)) return false
  if (!contextWindow || measuredTokens <= contextWindow) return true
  return estimatedTokens <= 0 || measuredTokens <= Math.max(15_000, 4 * estimatedTokens)
}

function toTokens(size: number): number {
  return Math.max(0, Math.floor(size))
}
