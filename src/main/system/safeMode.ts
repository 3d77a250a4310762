import { formatError } from '@loomdesk/engine-shared'
import { localizedText } from '@loomdesk/ipc'
import { safeMode, type SafeModeState } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'
import type { DoctorProbe } from './doctor.ts'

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

/** While the setting is damaged, nothing that it could keep away reaches an agent. */
export function describeSafeMode(config: Pick<ServiceBase['config'], 'get'>): ReturnType<DoctorProbe['look']> {
  try {
    const { enabled } = config.get(safeMode)
    return {
      state: 'ok',
      detail: enabled ? localizedText('on', 'doctor.safeModeOn') : localizedText('off', 'doctor.safeModeOff'),
    }
  } catch (error) {
    return { state: 'error', detail: localizedText(formatError(error), 'doctor.safeModeDamaged') }
  }
}
