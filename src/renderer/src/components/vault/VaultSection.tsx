import type { ListedVaultEntry } from '@loomdesk/ipc/areas/vault'
import { useState } from 'react'
import { useStore } from '../../store/index.ts'
import { InlineError, Skeleton } from '../ui/index.ts'
import { LockedVault } from './LockedVault.tsx'
import { NewVault } from './NewVault.tsx'
import { RecoveryKeyCard } from './RecoveryKeyCard.tsx'
import { SecretList } from './SecretList.tsx'
import { SecretPage } from './SecretPage.tsx'
import { recoveryKey, vault } from './vault.ts'

/** Where people keep what agents use and never see. Nothing secret outlives what is on screen. */
export function VaultSection() {
  const { value, error } = useStore(vault)
  const newKey = useStore(recoveryKey)
  if (error !== null) return <InlineError onRetry={vault.reload}>{error}</InlineError>
  if (!value) return <Skeleton className="h-40" />
  const { exists, locked } = value.status
  if (!exists) return <NewVault />
  if (locked) return <LockedVault />
  if (newKey !== undefined) {
    return <RecoveryKeyCard recoveryKey={newKey} onKept={() => recoveryKey.set(undefined)} />
  }
  return <OpenVault {...value} />
}

type OpenVaultProps = Pick<NonNullable<ReturnType<typeof vault.getState>['value']>, 'entries' | 'groups'>

function OpenVault({ entries, groups }: OpenVaultProps) {
  // Null stands for a new entry.
  const [opened, setOpened] = useState<ListedVaultEntry | null>()
  const [lastId, setLastId] = useState<string>()
  if (opened === undefined) {
    return (
      <SecretList
        entries={entries}
        groups={groups}
        from={lastId}
        onOpen={(entry) => {
          setOpened(entry ?? null)
          setLastId(entry?.id)
        }}
      />
    )
  }
  return (
    <SecretPage
      entry={opened ?? undefined}
      groups={groups}
      knownEnvironments={[...new Set(entries.flatMap(({ environments }) => environments))].toSorted()}
      onBack={() => setOpened(undefined)}
    />
  )
}
