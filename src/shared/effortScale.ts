import type { ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import type { EffortSelection } from '@loomdesk/ipc/areas/session'

/** The known levels in rising order. Providers may publish others, which have no rank. */
const EFFORT_RANK: readonly string[] = ['low', 'medium', 'high', 'xhigh', 'max']

/** One position of a model's effort control. */
export type EffortStep = { kind: 'off' } | { kind: 'on' } | { kind: 'level'; level: string }

/** The positions that a model offers, lowest first. None means that there is nothing to choose. */
export function buildEffortSteps({ effortLevels, canDisableThinking }: ReasoningSupport): EffortStep[] {
  const levels = effortLevels.filter((level) => level.trim().toLowerCase() !== 'ultra')
  const off: EffortStep[] = canDisableThinking ? [{ kind: 'off' }] : []
  if (levels.length === 0) return canDisableThinking ? [...off, { kind: 'on' }] : []
  return [...off, ...levels.map((level): EffortStep => ({ kind: 'level', level }))]
}

/** The position that a selection stands on, or nothing when the model decides. */
export function toEffortStep({ thinking, reasoningEffort }: EffortSelection): EffortStep | undefined {
  if (thinking === false) return { kind: 'off' }
  if (reasoningEffort) return { kind: 'level', level: reasoningEffort }
  return thinking ? { kind: 'on' } : undefined
}

export function toEffortSelection(step: EffortStep): EffortSelection {
  if (step.kind === 'level') return { thinking: true, reasoningEffort: step.level }
  return { thinking: step.kind === 'on' }
}

/**
 * Fits a selection that was made for another model to this one. It is lowered where necessary, never raised; nothing
 * means that the model decides.
 */
export function clampSelection(selection: EffortSelection, support: ReasoningSupport): EffortSelection | undefined {
  const step = toEffortStep(selection)
  const fitted = step && clampStep(step, support)
  return fitted && toEffortSelection(fitted)
}

function clampStep(step: EffortStep, { effortLevels, canDisableThinking }: ReasoningSupport): EffortStep | undefined {
  const levels = effortLevels.toSorted((a, b) => rankEffort(a) - rankEffort(b))
  if (step.kind === 'on') return step
  if (step.kind === 'off') return canDisableThinking ? step : toLevelStep(levels[0])
  if (levels.includes(step.level)) return step
  return toLevelStep(levels.findLast((level) => rankEffort(level) >= 0 && rankEffort(level) < rankEffort(step.level)))
}

function toLevelStep(level: string | undefined): EffortStep | undefined {
  return level === undefined ? undefined : { kind: 'level', level }
}

/** -1 for a level without a rank. */
export function rankEffort(level: string): number {
  return EFFORT_RANK.indexOf(level)
}

/** The level of a model that is nearest to a wanted one, the lower of two. Levels without a rank count where there are no others. */
export function findNearestEffort(wanted: string, levels: readonly string[]): string | undefined {
  const known = levels.filter((level) => rankEffort(level) >= 0)
  if (rankEffort(wanted) < 0) return known[0] ?? levels[0]
  const distance = (level: string) => Math.abs(rankEffort(level) - rankEffort(wanted))
  return known.toSorted((a, b) => distance(a) - distance(b) || rankEffort(a) - rankEffort(b))[0] ?? levels[0]
}
