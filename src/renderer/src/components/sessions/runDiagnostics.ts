/*
 * Builds up measurements of a turn from single events and compares them with fixed budgets. Each
 * event yields a new record or the same one, so the caller has to keep what is returned. Times are
 * counted from the start event, which therefore has to come first.
 */
import type { DiagnosticRunObservation } from '@loomdesk/ipc/areas/diagnostics'

/** What was measured of a session's last turn. The three counts go on from turn to turn. */
export type RunDiagnostics = DiagnosticRunObservation

type Timed = 'prompt' | 'paint' | 'delta' | 'close'

export type RunEvent =
  | { type: 'start' | 'render' | 'duplicate' | 'reconciliation-failure' | Timed }
  | { type: 'tool'; toolName: string; isOrphan?: boolean }

const MAX_TOOL_NAMES = 64

const firstTimes = {
  prompt: 'firstPromptMs',
  paint: 'firstPaintMs',
  delta: 'firstDeltaMs',
  tool: 'firstToolMs',
  close: 'closedMs',
} as const

/** In milliseconds, megabytes and pictures for each piece of an answer. */
const budgets = {
  firstPaintMs: 200,
  firstPromptMs: 500,
  firstDeltaMs: 15_000,
  closedMs: 1_800_000,
  memoryMb: 1_000,
}
const RENDERS_PER_DELTA = 2

export const emptyRunDiagnostics: RunDiagnostics = { duplicateEvents: 0, orphanTools: 0, reconciliationFailures: 0 }

export function observeRunDiagnostic(record: RunDiagnostics, event: RunEvent, at: number): RunDiagnostics {
  switch (event.type) {
    case 'start':
      // A second start does not move the point from which times are measured.
      return { ...record, startedAt: record.startedAt ?? at }
    case 'render':
      return { ...record, renderCount: (record.renderCount ?? 0) + 1 }
    case 'duplicate':
      return { ...record, duplicateEvents: record.duplicateEvents + 1 }
    case 'reconciliation-failure':
      return { ...record, reconciliationFailures: record.reconciliationFailures + 1 }
    case 'delta':
      return withTime({ ...record, deltaCount: (record.deltaCount ?? 0) + 1 }, event.type, at)
    case 'tool': {
      // The set keeps names in the order of first use. Once 64 are held, new names are cut off,
      // but orphans are still counted.
      const toolNames = [...new Set([...(record.toolNames ?? []), event.toolName])].slice(0, MAX_TOOL_NAMES)
      const orphanTools = record.orphanTools + (event.isOrphan ? 1 : 0)
      return withTime({ ...record, orphanTools, toolNames }, event.type, at)
    }
    case 'prompt':
    case 'paint':
    case 'close':
      break
  }
  return withTime(record, event.type, at)
}

/** Only the first time of each counts. */
function withTime(record: RunDiagnostics, type: keyof typeof firstTimes, at: number): RunDiagnostics {
  const field = firstTimes[type]
  // Before a start there is nothing to measure from, so the time is left out, though a delta or
  // tool still counts.
  if (record.startedAt === undefined || record[field] !== undefined) return record
  // A clock that went back gives 0 instead of a negative time.
  return { ...record, [field]: Math.max(0, at - record.startedAt) }
}

/** The names of the budgets that were not kept. */
export function evaluatePerformanceBudgets(record: RunDiagnostics): string[] {
  const { deltaCount, renderCount } = record
  const names = Object.keys(budgets) as (keyof typeof budgets)[]
  // What was not measured counts as 0 and breaks no budget, and a value equal to its budget still
  // passes. A start at 1,000 and a paint at 1,250 give 250, which is over 200.
  const breached: string[] = names.filter((name) => (record[name] ?? 0) > budgets[name])
  const isDrawnTooOften =
    deltaCount !== undefined && renderCount !== undefined && renderCount > deltaCount * RENDERS_PER_DELTA
  // With 10 deltas, 20 renders are within bounds and 21 are not.
  return isDrawnTooOften ? [...breached, 'renderCountPerDelta'] : breached
}
