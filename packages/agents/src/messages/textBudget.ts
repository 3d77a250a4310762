import { type MarkerMaker, type ProviderMessage, truncateMiddleToBytes, utf8ByteLength } from '@loomdesk/engine-shared'
import { rewriteTexts, type TextKind } from './messageTexts.ts'

const TRUNCATE_MARKER_BUDGET: MarkerMaker = (removedChars) =>
  `\n[... ${removedChars} characters left out, since the conversation is very long ...]\n`

const MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES = 2_000
const MIN_TOTAL_BUDGET_MESSAGE_BYTES = 20_000

/**
 * What is cut first, and how much stays of each text. What the user and the model said to each other goes last. A
 * provider refuses its own reasoning when it was changed, so that is left alone.
 */
const CUTTING_ORDER: readonly { kind: TextKind; minBytes: number }[] = [
  { kind: 'tool-result', minBytes: MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES },
  { kind: 'tool-input', minBytes: MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES },
  { kind: 'file', minBytes: MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES },
  { kind: 'assistant', minBytes: MIN_TOTAL_BUDGET_MESSAGE_BYTES },
  { kind: 'user', minBytes: MIN_TOTAL_BUDGET_MESSAGE_BYTES },
]

interface TruncationCandidate {
  /** Its place among all texts, counted from the end of the conversation. */
  index: number
  text: string
  byteLength: number
  minBytes: number
  rank: number
}

/** Brings all text of a request below a size by cutting long texts in the middle, the oldest first. */
export function truncateToTotalTextBudget(messages: ProviderMessage[], maxBytes: number): ProviderMessage[] {
  const total = countMessageTextBytes(messages)
  if (total <= maxBytes) return messages

  // In large steps, so that the cuts stay as they are for many requests and the provider's prompt cache holds.
  const step = Math.max(1, maxBytes / 8)
  let overflow = Math.ceil((total - maxBytes) / step) * step
  const cuts = new Map<number, string>()
  for (const { index, text, byteLength, minBytes } of collectTruncationCandidates(messages)) {
    if (overflow <= 0) break
    const target = Math.max(minBytes, byteLength - overflow)
    const cut = truncateMiddleToBytes(text, target, TRUNCATE_MARKER_BUDGET)
    cuts.set(index, cut)
    overflow -= byteLength - utf8ByteLength(cut)
  }
  let index = -1
  return rewriteTexts(messages, (text) => {
    index += 1
    return cuts.get(index) ?? text
  })
}

export function countMessageTextBytes(messages: ProviderMessage[]): number {
  let total = 0
  rewriteTexts(messages, (text) => {
    total += utf8ByteLength(text)
    return text
  })
  return total
}

function collectTruncationCandidates(messages: ProviderMessage[]): TruncationCandidate[] {
  const candidates: TruncationCandidate[] = []
  let index = -1
  rewriteTexts(messages, (text, kind) => {
    index += 1
    const rank = CUTTING_ORDER.findIndex((step) => step.kind === kind)
    const minBytes = CUTTING_ORDER[rank]?.minBytes ?? Infinity
    const byteLength = utf8ByteLength(text)
    if (byteLength > minBytes) candidates.push({ index, text, byteLength, minBytes, rank })
    return text
  })
  return candidates.toSorted((a, b) => a.rank - b.rank || b.index - a.index)
}
