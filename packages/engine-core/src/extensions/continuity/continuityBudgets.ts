import { estimateTokens } from '@loomdesk/engine-shared'
import { CONTINUITY_SECTIONS, type ContinuitySection, type ContinuitySections } from './continuityRecord.ts'

const SECTION_TOKENS = 600
const TOTAL_TOKENS = 2400

/** Served first, and so never cut for the others. */
const PROTECTED: readonly ContinuitySection[] = ['currentState', 'errorsCorrections']
const ORDER: readonly ContinuitySection[] = [
  ...PROTECTED,
  'objectiveDecisions',
  'restrictions',
  'fileChanges',
  'planTasks',
  'nextSteps',
]

/** Keeps an account so short that it can go with every summary. */
export function applyContinuityBudgets(sections: ContinuitySections, totalTokens = TOTAL_TOKENS): ContinuitySections {
  const fitted = new Map<ContinuitySection, string>()
  let remaining = totalTokens
  for (const name of ORDER) {
    const text = trimToTokens(sections[name], Math.max(1, Math.min(SECTION_TOKENS, remaining)))
    fitted.set(name, text)
    remaining = Math.max(0, remaining - estimateTokens(text.length))
  }
  return Object.fromEntries(CONTINUITY_SECTIONS.map((name) => [name, fitted.get(name)])) as ContinuitySections
}

/** Keeps the beginning and the end of a text that is too long. */
export function trimToTokens(value: string, tokenLimit: number): string {
  const text = value.trim()
  if (estimateTokens(value.length) <= tokenLimit) return text
  const limit = Math.max(8, tokenLimit * 4)
  const head = Math.max(4, Math.floor(limit * 0.72))
  const tail = Math.max(4, limit - head - 32)
  return `${text.slice(0, head).trimEnd()} … ${text.slice(-tail).trimStart()}`
}
