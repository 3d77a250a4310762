/** The parts of an analysis, in their order. */
export const ANALYSIS_SECTIONS = ['current', 'objective', 'summary', 'proposal', 'cost', 'outOfScope', 'risks'] as const
