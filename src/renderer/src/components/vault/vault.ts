import type { ListedVaultEntry, VaultGroup, VaultStatus } from '@loomdesk/ipc/areas/vault'
import { invoke } from '../../ipc/index.ts'
import { isEqual, onReturn, SharedReading } from '../../store/index.ts'

interface VaultView {
  status: VaultStatus
  /** Both are empty while it is locked. */
  entries: readonly ListedVaultEntry[]
  groups: readonly VaultGroup[]
  /** A new one, until the person has kept it. */
  recoveryKey: string | null
}

const REFRESH_MS = 5000

/** The vault without its secrets. Another window, or the main process, may lock it at any time. */
export const vault: SharedReading<VaultView> = new SharedReading<VaultView>({
  async read() {
    const status = await invoke('vault:status')
    const known = vault.getState().value
    if (known && isEqual(known.status, status)) return known
    if (status.locked) return { status, entries: [], groups: [], recoveryKey: null }
    const [entries, groups, recoveryKey] = await Promise.all([
      invoke('vault:list', {}),
      invoke('vault:groupList'),
      invoke('vault:recoveryKey'),
    ])
    return { status, entries, groups, recoveryKey }
  },
  follow(onChange) {
    const timer = setInterval(onChange, REFRESH_MS)
    const stop = onReturn(onChange)
    return () => {
      clearInterval(timer)
      stop()
    }
  },
})

/** Does something to the vault, and ends when the page shows the outcome. */
export async function changeVault<Answer>(work: Promise<Answer>): Promise<Answer> {
  const answer = await work
  await vault.reload()
  return answer
}
