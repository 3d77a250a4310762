/*
 * Checks reported findings and brings them into one form, with trimmed texts, forward slashes in
 * paths and a status. `normalizeFindings` refuses the whole list if one entry is invalid, and
 * `findingsSchema` describes the result, including fields that the reporter has added.
 */
import { z } from 'zod'

const MAX_FINDINGS = 100
const MAX_TEXT = 2_000

/** The most urgent last. */
const priorities = ['low', 'medium', 'high', 'critical'] as const
type FindingPriority = (typeof priorities)[number]

/** Something that a review has found. Whoever reports it may add fields of their own. */
export interface NewFinding {
  /** Relative to the workspace. */
  file: string
  line: number
  priority: FindingPriority
  category: string
  summary: string
  scenario: string
  status?: string
  [field: string]: unknown
}

export type Finding = NewFinding & { status: string }

export const findingsSchema: z.ZodType<Finding[]> = z.array(
  z.looseObject({
    file: z.string(),
    line: z.number(),
    priority: z.enum(priorities),
    category: z.string(),
    summary: z.string(),
    scenario: z.string(),
    status: z.string(),
  }),
)

/** Checks findings and brings them into the stored form. Of too many, the most urgent are kept. */
export function normalizeFindings(findings: readonly NewFinding[]): Finding[] {
  if (findings.length === 0) throw new Error('Invalid artifact findings count')
  const checked = findings.map(normalizeFinding)
  // Up to 100 findings keep the order in which they were reported.
  if (checked.length <= MAX_FINDINGS) return checked
  const rank = ({ priority }: Finding) => priorities.indexOf(priority)
  // Sorting is stable, so equal priorities keep their order. Of 101 findings with a single low
  // one, that one is dropped.
  return checked.toSorted((a, b) => rank(b) - rank(a)).slice(0, MAX_FINDINGS)
}

function normalizeFinding(finding: NewFinding): Finding {
  // Comes before the checks, so that `..\a.ts` is recognised as `../a.ts`.
  const file = finding.file.trim().replaceAll('\\', '/')
  const staysInside = file !== '' && !file.startsWith('/') && !file.split('/').includes('..')
  if (!staysInside || file.length > MAX_TEXT) throw new Error('Invalid finding file')
  if (!Number.isInteger(finding.line) || finding.line < 1) throw new Error('Invalid finding line')
  if (!priorities.includes(finding.priority)) throw new Error('Invalid finding priority')
  // The spread comes first: added fields survive, while the checked values replace those reported.
  return {
    ...finding,
    file,
    category: checkText(finding, 'category'),
    summary: checkText(finding, 'summary'),
    scenario: checkText(finding, 'scenario'),
    status: finding.status ?? 'open',
  }
}

function checkText(finding: NewFinding, kind: 'category' | 'scenario' | 'summary'): string {
  const text = finding[kind].trim()
  if (text === '' || text.length > MAX_TEXT) throw new Error(`Invalid finding ${kind}`)
  return text
}
