import { estimateTokens } from './budget.ts'

/** How far an estimate may be from the truth, best first. */
const DIAGNOSTIC_UNCERTAINTIES = ['none', 'low', 'medium', 'high'] as const
type DiagnosticUncertainty = (typeof DIAGNOSTIC_UNCERTAINTIES)[number]

interface ContextItem {
  name: string
  status: string
  /** Why it is not available. */
  reason?: string
}

/** Something that an agent reads with each request, such as its tools. */
export interface ContextInput {
  kind: string
  /** Only measured. */
  text?: string
  estimatedTokens?: number
  /** As the provider has counted them. */
  reportedTokens?: number
  uncertainty?: DiagnosticUncertainty
  items?: readonly ContextItem[]
  /** A whole request, of which the others are parts. */
  holdsOthers?: boolean
}

interface ContextSection {
  kind: string
  estimatedTokens: number
  reportedTokens?: number
  uncertainty: DiagnosticUncertainty
  itemCount: number
  items: ContextItem[]
}

export interface ContextBudget<Provider> {
  /** One for each kind. */
  sections: ContextSection[]
  estimatedTotalTokens: number
  uncertainty: DiagnosticUncertainty
  provider?: Provider
}

/** Measures what fills a session's context. None of the texts is copied. */
export function createContextBudget<Provider = undefined>(
  inputs: readonly ContextInput[],
  provider?: Provider,
): ContextBudget<Provider> {
  const sections = [...Map.groupBy(inputs, ({ kind }) => kind)].map(([kind, same]) => describeSection(kind, same))
  const whole = sections.filter(({ kind }) => inputs.some((input) => input.kind === kind && input.holdsOthers))
  const counted = whole.length > 0 ? whole : sections
  return {
    sections,
    estimatedTotalTokens: sum(counted.map(({ estimatedTokens }) => estimatedTokens)),
    uncertainty: findWorst(counted),
    ...(provider !== undefined && { provider }),
  }
}

function describeSection(kind: string, inputs: readonly ContextInput[]): ContextSection {
  const measured = inputs.map((input) => ({
    estimatedTokens: input.estimatedTokens ?? input.reportedTokens ?? estimateTokens(input.text?.length ?? 0),
    uncertainty: input.uncertainty ?? (input.reportedTokens === undefined ? 'low' : 'none'),
  }))
  const reported = inputs.flatMap(({ reportedTokens }) => reportedTokens ?? [])
  const items = inputs.flatMap(({ items: named = [] }) =>
    named.map(({ name, status, reason }) => ({ name, status, ...(reason !== undefined && { reason }) })),
  )
  return {
    kind,
    estimatedTokens: sum(measured.map(({ estimatedTokens }) => estimatedTokens)),
    ...(reported.length > 0 && { reportedTokens: sum(reported) }),
    uncertainty: findWorst(measured),
    itemCount: items.length,
    items,
  }
}

function findWorst(measured: readonly { uncertainty: DiagnosticUncertainty }[]): DiagnosticUncertainty {
  const ranks = measured.map(({ uncertainty }) => DIAGNOSTIC_UNCERTAINTIES.indexOf(uncertainty))
  return DIAGNOSTIC_UNCERTAINTIES[Math.max(0, ...ranks)]!
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0)
}
