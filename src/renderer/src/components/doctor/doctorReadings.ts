import type { SafeModeState } from '@loomdesk/ipc/areas/system'
import { invoke } from '../../ipc/index.ts'
import { onReturn, SharedReading } from '../../store/index.ts'

/** Whoever comes back has perhaps installed what was missing. */
export const doctorChecks = new SharedReading({ read: () => invoke('system:doctor'), follow: onReturn })

/** It cannot be read while its setting is damaged. */
export const safeMode = new SharedReading({ read: () => invoke('system:safeModeGet'), follow: onReturn })

/** Also writes a damaged setting anew. */
export async function setSafeMode(state: SafeModeState): Promise<void> {
  safeMode.publish(await invoke('system:safeModeSet', state))
  // The next choice need not wait for what has nothing to do with it.
  void doctorChecks.reload()
}
