/*
 * Shows the entries of the open vault by group, filtered by a search, with the cards for groups,
 * import and recovery beneath. The entries and the search text come from the parent; only the
 * entry being dragged and the owner question are kept here. Each render filters the entries,
 * divides them into sections and gives each section a place to drop on. A drop goes through
 * `move`, which saves the entry under its new group.
 */
import type { ListedVaultEntry, VaultGroup } from '@loomdesk/ipc/areas/vault'
import { Lock, Plus } from 'lucide-react'
import { useDeferredValue, useState, type DragEvent } from 'react'
import { matchesSearch } from '../../i18n/search.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, cn, Icon, IconButton, SearchInput, useBeginning } from '../ui/index.ts'
import { GroupsCard } from './GroupsCard.tsx'
import { ImportCard } from './ImportCard.tsx'
import { RecoveryCard } from './RecoveryCard.tsx'
import { readFields, toInput } from './secretFields.ts'
import { SecretRow } from './SecretRow.tsx'
import { useOwner } from './useOwner.tsx'
import { changeVault } from './vault.ts'

interface SecretListProps {
  entries: readonly ListedVaultEntry[]
  groups: readonly VaultGroup[]
  search: string
  onSearch(search: string): void
  /** The entry that the person comes back from. */
  from?: string | undefined
  /** Without an entry, for a new one. */
  onOpen(entry?: ListedVaultEntry): void
}

/**
 * The search is the parent's, since this list is unmounted while an entry is open and would
 * otherwise forget it.
 */
export function SecretList({ entries, groups, search, onSearch, from, onOpen }: SecretListProps) {
  const { t } = useTranslation()
  const view = useFocusOnShow()
  // Lets the field follow the typing at once while the filtering catches up. What depends on the
  // result, such as the empty sections and the key of `Rows`, goes by `wanted` and not by
  // `search`, so that it fits the rows on screen.
  const wanted = useDeferredValue(search)
  // One question serves all rows and the recovery card, so it is rendered once, at the end of the
  // list.
  const { askAsOwner, question } = useOwner()
  // Set while a row is being dragged, and the sign for every `DropPlace` to accept it. Rows can be
  // dragged only when there is at least one group.
  const [dragged, setDragged] = useState<ListedVaultEntry>()
  const found = entries.filter(({ name, username, origin, environments, tags }) =>
    matchesSearch(wanted, name, username, origin, ...environments, ...tags),
  )
  // When the entry that the person comes back from is still found, its row takes the focus and the
  // search field must not ask for it too. Without `from` this is false, as no entry has an
  // undefined id.
  const isBack = found.some(({ id }) => id === from)
  // The last section has no id and so collects the entries without a group. A search hides
  // sections without a match. Otherwise empty groups stay as places to drop on, and so does the
  // last section once there is any entry: with three entries all in one group, it still shows with
  // a count of 0.
  const sections = [...groups, { id: undefined, name: t(groups.length > 0 ? 'vault.ungrouped' : 'vault.title') }]
    .map((group) => ({ ...group, members: found.filter(({ groupId }) => groupId === group.id) }))
    .filter(({ id, members }) => members.length > 0 || (wanted === '' && (id !== undefined || entries.length > 0)))

  // The section without a group passes undefined, which becomes the empty text here. `toInput`
  // then leaves the group out. A drop on the entry's own section ends at the comparison, without a
  // call.
  const move = (entry: ListedVaultEntry, groupId = '') => {
    if ((entry.groupId ?? '') === groupId) return
    // `readFields` leaves the value empty, so the stored secret is kept, and all other fields go
    // along unchanged.
    const moved = toInput({ ...readFields(entry), groupId }, entry)
    void tellFailure(changeVault(invoke('vault:upsert', moved)), t('vault.failed'))
  }
  const renderRow = (entry: ListedVaultEntry) => (
    <SecretRow
      key={entry.id}
      entry={entry}
      isFocusedFirst={entry.id === from}
      askAsOwner={askAsOwner}
      onOpen={() => onOpen(entry)}
      onDrag={groups.length > 0 ? (isDragged) => setDragged(isDragged ? entry : undefined) : undefined}
    />
  )
  return (
    <div ref={view} className="contents">
      <div className="flex flex-wrap items-center gap-2">
        <SearchInput
          label={t('vault.search')}
          value={search}
          onChange={(event) => onSearch(event.target.value)}
          data-autofocus={!isBack && entries.length > 0 ? '' : undefined}
          className="min-w-56 flex-1"
        />
        <Button onClick={() => onOpen()} data-autofocus={entries.length === 0 ? '' : undefined}>
          <Icon icon={Plus} />
          {t('vault.add')}
        </Button>
        <IconButton
          icon={Lock}
          label={t('vault.lock')}
          variant="secondary"
          onClick={() => void tellFailure(changeVault(invoke('vault:lock')), t('vault.failed'))}
        />
      </div>
      {entries.length === 0 && (
        <p className="text-pretty text-muted">
          {t('vault.empty')} {t('vault.about')}
        </p>
      )}
      {entries.length > 0 && found.length === 0 && <p className="text-muted">{t('common.nothingFound')}</p>}
      {sections.map(({ id, name, members }) => (
        <DropPlace key={id ?? ''} isOpen={dragged !== undefined} onDrop={() => dragged && move(dragged, id)}>
          <SectionCard title={name} note={String(members.length)} isFound={wanted !== ''}>
            <Rows key={wanted} entries={members} from={from} renderRow={renderRow} />
          </SectionCard>
        </DropPlace>
      ))}
      <GroupsCard groups={groups} entries={entries} />
      <ImportCard />
      <RecoveryCard askAsOwner={askAsOwner} />
      {question}
    </div>
  )
}

/** The list begins with so many secrets. People find others by typing. */
const SHOWN_FIRST = 100

interface RowsProps extends Pick<SecretListProps, 'entries' | 'from'> {
  renderRow(entry: ListedVaultEntry): React.ReactNode
}

/**
 * Shows the beginning of one section. It reaches at least to the entry in `from`, so that its row
 * exists to take the focus: at index 149 the list begins with 150 rows, while an absent entry
 * gives -1 + 1 = 0 and leaves the usual 100. The key that the parent sets mounts this anew for
 * another search, which starts the count again.
 */
function Rows({ entries, from, renderRow }: RowsProps) {
  const { t } = useTranslation()
  const { shown, more } = useBeginning(entries, Math.max(SHOWN_FIRST, entries.findIndex(({ id }) => id === from) + 1))
  return (
    <>
      {entries.length === 0 && <p className="text-muted">{t('vault.groupEmpty')}</p>}
      {shown.map(renderRow)}
      {more}
    </>
  )
}

interface DropPlaceProps {
  /** Something is being dragged, which can be dropped here. */
  isOpen: boolean
  onDrop(): void
  children: React.ReactNode
}

/** Where a dragged entry can be dropped. Without a pointer, its own page has the same choice. */
function DropPlace({ isOpen, onDrop, children }: DropPlaceProps) {
  // Moving onto a child also fires a leave event that bubbles up here, but the next `dragover`
  // sets this again.
  const [isOver, setOver] = useState(false)
  const onDragOver = (event: DragEvent) => {
    if (!isOpen) return
    // A browser allows a drop only where `dragover` is cancelled. The check above leaves it alone
    // for things that did not come from a row of this list.
    event.preventDefault()
    setOver(true)
  }
  return (
    <div
      onDragOver={onDragOver}
      onDragLeave={() => setOver(false)}
      onDrop={(event) => {
        event.preventDefault()
        // No leave event follows a drop, so the ring would otherwise appear again with the next
        // drag.
        setOver(false)
        onDrop()
      }}
      className={cn('rounded-block', isOpen && isOver && 'ring-2 ring-accent')}
    >
      {children}
    </div>
  )
}
