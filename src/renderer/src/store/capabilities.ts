/*
 * Tells a component what its host can do, first as a guess from `isRemoteClient`, then as the host
 * has answered. Each component that uses the hook asks once when it mounts and keeps its own copy.
 */
import type { SystemCapabilities } from '@loomdesk/ipc/areas/system'
import { useEffect, useState } from 'react'
import { invoke, isRemoteClient } from '../ipc/index.ts'

const defaults: SystemCapabilities = {
  selectFolderDialog: !isRemoteClient,
  revealPath: !isRemoteClient,
  notify: !isRemoteClient,
  hostKind: isRemoteClient ? 'headless' : 'desktop',
  embeddedBrowser: !isRemoteClient,
  resumableAttachmentUpload: !isRemoteClient,
}

/** What the host can do for this page. */
export function useCapabilities(): SystemCapabilities & { isRemote: boolean; loaded: boolean } {
  const [capabilities, setCapabilities] = useState({ ...defaults, loaded: false })
  useEffect(() => {
    // An answer that arrives after the component has gone is dropped.
    let isMounted = true
    const load = async () => {
      const answer = await askHost()
      if (isMounted) setCapabilities({ ...answer, loaded: true })
    }
    void load()
    return () => {
      isMounted = false
    }
  }, [])
  return { ...capabilities, isRemote: isRemoteClient }
}

async function askHost(): Promise<SystemCapabilities> {
  try {
    const answer = await invoke('system:capabilities')
    // These would act on the desktop, not on the phone that asks.
    return isRemoteClient ? { ...answer, selectFolderDialog: false, revealPath: false, notify: false } : answer
  } catch {
    // A failed request counts as an answer, too: `loaded` becomes true and the guesses stay.
    return defaults
  }
}
