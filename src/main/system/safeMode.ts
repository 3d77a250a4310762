import { safeMode, type SafeModeState } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'

/** Whether safe mode keeps such contributions away from agents. A damaged setting never counts as safe mode being off. */
export function isSafeModeComponentIsolated(
  config: Pick<ServiceBase['config'], 'get'>,
  component: SafeModeState['isolated'][number],
): boolean {
  try {
    const { enabled, isolated } = config.get(safeMode)
    return enabled && isolated.includes(component)
  } catch {
    return true
  }
}
