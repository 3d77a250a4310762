import type { UpdateStatus } from '@loomdesk/ipc/areas/system'
import { invoke, isRemoteClient, onEvent } from '../../ipc/index.ts'
import { SharedReading, Store, useStore } from '../../store/index.ts'

const unsupported: UpdateStatus = {
  state: 'unsupported',
  current: '',
  latest: null,
  updateAvailable: false,
  feedUrl: '',
}

const reading = new SharedReading<UpdateStatus>({
  read: () => invoke('system:updateStatus'),
  follow: () =>
    onEvent(({ kind, payload }) => {
      if (kind === 'update-status') reading.publish(payload)
    }),
})

// A page elsewhere comes from the application, which is updated where it runs.
const source = isRemoteClient ? new Store({ value: unsupported, error: null }) : reading

/** How far the application is with its next version. */
export function useUpdateStatus(): UpdateStatus {
  const { value = unsupported, error } = useStore<{ value: UpdateStatus | undefined; error: string | null }>(source)
  return error === null ? value : { ...value, state: 'error', error }
}

export async function checkForUpdate(): Promise<UpdateStatus> {
  const status = await invoke('system:checkUpdate')
  reading.publish(status)
  return status
}

/** Restarts into the version that has been downloaded. */
export const installUpdate = () => invoke('system:installUpdate')
