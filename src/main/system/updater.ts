/*
 * Gives an updater whose `check` looks nowhere and resolves with the same status object that
 * `status` returns, while `installNow` rejects with an error.
 */
import type { UpdateStatus } from '@loomdesk/ipc/areas/system'

interface Updater {
  status(): UpdateStatus
  check(): Promise<UpdateStatus>
  installNow(): Promise<void>
}

/** Stands where the application cannot update itself. */
export function unsupportedUpdater(current: string): Updater {
  const status: UpdateStatus = { state: 'unsupported', current, latest: null, updateAvailable: false, feedUrl: '' }
  return {
    status: () => status,
    check: async () => status,
    installNow: () => Promise.reject(new Error('auto-update is not available in this environment')),
  }
}
