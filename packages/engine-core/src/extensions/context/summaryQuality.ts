const MIN_CHARACTERS = 80
/** Below this number, repeated words say nothing. */
const MIN_WORDS = 80
const MIN_DISTINCT_SHARE = 0.15
const MIN_SECTIONS = 3

export interface SummaryQuality {
  usable: boolean
  reason?: 'too-short' | 'degenerate' | 'no-sections'
  /** From 0, no word twice, to 1. */
  repetitionRatio: number
  sectionsFound: number
}

/** Tells a summary from an answer that says nothing, or the same again and again. */
export function assessSummaryQuality(summary: string): SummaryQuality {
  const text = summary.trim()
  const sectionsFound = text.match(/^##\s*\d\./gm)?.length ?? 0
  const words = text
    .toLowerCase()
    .split(/[^\p{L}\p{N}_]+/u)
    .filter((word) => word.length > 3)
  const distinctShare = words.length === 0 ? 1 : new Set(words).size / words.length
  const facts = { repetitionRatio: 1 - distinctShare, sectionsFound }
  if (text.length < MIN_CHARACTERS) return { usable: false, reason: 'too-short', ...facts }
  if (words.length >= MIN_WORDS && distinctShare < MIN_DISTINCT_SHARE) {
    return { usable: false, reason: 'degenerate', ...facts }
  }
  return { usable: true, ...(sectionsFound < MIN_SECTIONS && { reason: 'no-sections' }), ...facts }
}
