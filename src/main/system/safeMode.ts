import { isRecord } from '@loomdesk/engine-shared'
import { SAFE_MODE_COMPONENTS, type SafeModeState } from '@loomdesk/ipc'

/** Answers which contributions stay out of new sessions. A damaged setting fails, so that it never reads as "none". */
export function readSafeModeState(getConfig: (key: string) => unknown): SafeModeState {
  const stored = getConfig('support.safeMode')
  if (stored === undefined) return { enabled: false, isolated: [] }
  if (!isRecord(stored)) throw new Error('support.safeMode must be an object')
  if (typeof stored.enabled !== 'boolean' || !Array.isArray(stored.isolated)) {
    throw new Error('support.safeMode must declare enabled and isolated')
  }
  const isolated = [...new Set(stored.isolated.map(requireComponent))]
  if (!stored.enabled && isolated.length > 0) {
    throw new Error('Disabled safe mode cannot retain isolated components')
  }
  return { enabled: stored.enabled, isolated }
}

function requireComponent(entry: unknown) {
  const component = SAFE_MODE_COMPONENTS.find((known) => known === entry)
  if (!component) throw new Error(`Unknown safe-mode component: ${String(entry)}`)
  return component
}
