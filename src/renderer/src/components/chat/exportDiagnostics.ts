import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { runOf } from '../sessions/index.ts'
import { evaluatePerformanceBudgets } from '../sessions/runDiagnostics.ts'
import { saveFile } from '../ui/index.ts'
import { observeContextUsage } from '../usage/index.ts'
import type { ChatEvent } from './chatEvent.ts'

/** Saves a file for whoever helps. It tells how the session runs, and nothing of what was said. */
export async function exportDiagnostics(sessionId: string, events: readonly ChatEvent[]): Promise<void> {
  const run = runOf(sessionId)
  const runDiagnostics = { ...run.getDiagnostics(), ...measureMemory() }
  const bundle = await invoke('diagnostics:bundle', {
    sessionId,
    runDiagnostics,
    performanceBreaches: evaluatePerformanceBudgets(runDiagnostics),
    contextUsage: observeContextUsage(run.getState().contextTokens, events),
  })
  await saveFile(`loomdesk-diagnostics-${sessionId}.json`, bundle, 'application/json', {
    title: i18n.t('diagnostics.exported'),
    description: i18n.t('diagnostics.holds'),
  })
}

/** The memory that the page uses. Only some browsers tell. */
function measureMemory(): { memoryMb?: number } {
  const { memory } = performance as { memory?: { usedJSHeapSize: number } }
  return memory ? { memoryMb: Math.round(memory.usedJSHeapSize / 1024 / 1024) } : {}
}
