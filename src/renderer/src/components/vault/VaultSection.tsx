import type { ListedVaultEntry } from '@loomdesk/ipc/areas/vault'
import { useState } from 'react'
import { useStore } from '../../store/index.ts'
import { InlineError, Skeleton } from '../ui/index.ts'
import { LockedVault } from './LockedVault.tsx'
import { NewVault } from './NewVault.tsx'
import { RecoveryKeyCard } from './RecoveryKeyCard.tsx'
import { SecretList } from './SecretList.tsx'
import { SecretPage } from './SecretPage.tsx'
import { vault } from './vault.ts'

/** Where people keep what agents use and never see. Nothing secret outlives what is on screen. */
export function VaultSection() {
  const { value, error } = useStore(vault)
  return (
    <>
      {error !== null && <InlineError onRetry={vault.reload}>{error}</InlineError>}
      {error === null && !value && <Skeleton className="h-40" />}
      {/* What the person is writing outlasts a moment in which the vault cannot be read. */}
      {value && (
        <div hidden={error !== null} className="contents">
          <VaultView {...value} />
        </div>
      )}
    </>
  )
}

type VaultViewProps = NonNullable<ReturnType<typeof vault.getState>['value']>

function VaultView({ status, recoveryKey, entries, groups }: VaultViewProps) {
  if (!status.exists) return <NewVault />
  if (status.locked) return <LockedVault />
  if (recoveryKey !== null) return <RecoveryKeyCard recoveryKey={recoveryKey} />
  return <OpenVault entries={entries} groups={groups} />
}

function OpenVault({ entries, groups }: Pick<VaultViewProps, 'entries' | 'groups'>) {
  // Null stands for a new entry.
  const [opened, setOpened] = useState<ListedVaultEntry | null>()
  const [lastId, setLastId] = useState<string>()
  const [search, setSearch] = useState('')
  if (opened === undefined) {
    return (
      <SecretList
        entries={entries}
        groups={groups}
        search={search}
        onSearch={setSearch}
        from={lastId}
        onOpen={(entry) => {
          setOpened(entry ?? null)
          setLastId(entry?.id)
          // Ends the search, so that a new entry shows in the list.
          if (!entry) setSearch('')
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
