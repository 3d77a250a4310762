import type { SafeModeState } from '@loomdesk/ipc/areas/system'
import { invoke } from '../../ipc/index.ts'
import { onReturn, SharedReading } from '../../store/index.ts'

/** What the application finds on the machine. It looks again when the person comes back from installing something. */
export const doctorChecks = new SharedReading({ read: () => invoke('system:doctor'), follow: onReturn })

/** Whether safe mode is on. This cannot be read while its setting is damaged. */
export const safeMode = new SharedReading({ read: () => invoke('system:safeModeGet'), follow: onReturn })

/** Turns safe mode on or off, even when its setting is damaged. */
export async function setSafeMode(state: SafeModeState): Promise<void> {
  safeMode.publish(await invoke('system:safeModeSet', state))
  // Not awaited, so that the next choice can be made at once.
  void doctorChecks.reload()
}
