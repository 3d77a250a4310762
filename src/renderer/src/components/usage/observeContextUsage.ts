import type { ContextUsageObservation } from '@loomdesk/ipc/areas/diagnostics'
import { estimateContextUsage } from './contextEstimate.ts'

/** How much an agent's last request has held: as its provider has counted it, else going by the rows of the conversation. */
export function observeContextUsage(
  reported: number | null,
  rows: Parameters<typeof estimateContextUsage>[0] = [],
): ContextUsageObservation {
  if (reported !== null) return { status: 'observed', inputTokens: reported }
  const inputTokens = estimateContextUsage(rows)
  return inputTokens === undefined ? { status: 'unavailable' } : { status: 'estimated', inputTokens }
}
