import type { ProviderMessage } from '@loomdesk/engine-shared'
import { rewriteTexts, type TextKind } from './messageTexts.ts'
import { TRUNCATE_MARKER_BUDGET, truncateMiddleToBytes } from './truncateMiddle.ts'

/** No text is cut below this. */
const MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES = 2_000

/** What goes first comes first. A provider refuses its own reasoning when it was changed, so that is left alone. */
const CUTTING_ORDER: readonly TextKind[] = ['tool-result', 'tool-input', 'file', 'assistant', 'user']

interface TruncationCandidate {
  /** Its place among all texts, counted from the end of the conversation. */
  index: number
  text: string
  byteLength: number
  rank: number
}

/** Brings all text of a request below a size by cutting long texts in the middle, the oldest first. */
export function truncateToTotalTextBudget(messages: ProviderMessage[], maxBytes: number): ProviderMessage[] {
  const total = countMessageTextBytes(messages)
  if (total <= maxBytes) return messages

  // In large steps, so that the cuts stay as they are for many requests and the provider's prompt cache holds.
  const step = maxBytes / 8
  let overflow = Math.ceil((total - maxBytes) / step) * step
  const cuts = new Map<number, string>()
  for (const { index, text, byteLength } of collectTruncationCandidates(messages)) {
    if (overflow <= 0) break
    const target = Math.max(MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES, byteLength - overflow)
    const cut = truncateMiddleToBytes(text, target, TRUNCATE_MARKER_BUDGET)
    cuts.set(index, cut)
    overflow -= byteLength - Buffer.byteLength(cut)
  }
  let index = -1
  return rewriteTexts(messages, (text) => {
    index += 1
    return cuts.get(index) ?? text
  })
}

function countMessageTextBytes(messages: ProviderMessage[]): number {
  let total = 0
  rewriteTexts(messages, (text) => {
    total += Buffer.byteLength(text)
    return text
  })
  return total
}

function collectTruncationCandidates(messages: ProviderMessage[]): TruncationCandidate[] {
  const candidates: TruncationCandidate[] = []
  let index = -1
  rewriteTexts(messages, (text, kind) => {
    index += 1
    const rank = CUTTING_ORDER.indexOf(kind)
    const byteLength = Buffer.byteLength(text)
    if (rank >= 0 && byteLength > MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES) candidates.push({ index, text, byteLength, rank })
    return text
  })
  return candidates.toSorted((a, b) => a.rank - b.rank || b.index - a.index)
}
