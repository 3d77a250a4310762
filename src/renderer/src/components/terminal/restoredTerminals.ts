import { invoke, isRemoteClient } from '../../ipc/index.ts'

/** Resolves when the terminals are there that have gone on since an earlier page: before a reload, or in a window now closed. */
export const restored = isRemoteClient ? Promise.resolve() : restore().catch(() => {})

async function restore(): Promise<void> {
  const terminals = await invoke('pty:takeOver')
  if (terminals.length > 0) (await import('./openTerminals.ts')).restoreTerminals(terminals)
}
