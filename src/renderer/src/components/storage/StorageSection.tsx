/*
 * Lists the sessions by the space they take and deletes those that a person ticks. The entries
 * come from one shared reading; ticking changes a set of ids, from which the chosen entries are
 * derived, and a dialog has to be confirmed before the request goes out. Afterwards the outcome is
 * shown, the selection is emptied and the reading is repeated.
 */
import type { SessionStorageEntry } from '@loomdesk/ipc/areas/sessionStorage'
import { useState } from 'react'
import { formatBytes } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, InlineError, Skeleton, useAttempt, useBeginning } from '../ui/index.ts'
import { DeleteStorageDialog } from './DeleteStorageDialog.tsx'
import { type Outcome, StorageOutcome } from './StorageOutcome.tsx'
import { StorageRow } from './StorageRow.tsx'
import { sumBytes } from './sumBytes.ts'

/**
 * Stands outside the component, so the retry button and the list's reload after a deletion act on
 * the same reading.
 */
const reading = new SharedReading({ read: () => invoke('session:storageList') })

/** The rest of them is small. */
const SHOWN_FIRST = 10

/** Which sessions take how much of the disk. Only people delete them, for nothing else brings a conversation back. */
export function StorageSection() {
  const { t } = useTranslation()
  // Value and error are looked at separately: an error does not hide entries that are there, and
  // the skeleton needs both to be missing.
  const { value: entries, error } = useStore(reading)
  return (
    <SectionCard title={t('storage.title')} note={entries && formatBytes(sumBytes(entries))}>
      {error !== null && <InlineError onRetry={reading.reload}>{error}</InlineError>}
      {!entries && error === null && <Skeleton className="my-3 w-2/3" />}
      {entries && <StorageList entries={entries} />}
    </SectionCard>
  )
}

function StorageList({ entries }: { entries: readonly SessionStorageEntry[] }) {
  const { t } = useTranslation()
  const { shown, more } = useBeginning(entries, SHOWN_FIRST)
  // Holds ids and not entries, so a selection still fits after a reload brings new objects.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [isAsking, setAsking] = useState(false)
  const [outcome, setOutcome] = useState<Outcome>()
  const { isBusy, error, attempt } = useAttempt()
  // Derived from all entries, not just the shown ones. An id that a reload no longer lists drops
  // out by itself.
  const chosen = entries.filter(({ sessionId }) => selected.has(sessionId))

  // Builds a new set each time, because React ignores a state change that hands it the same
  // object.
  const toggle = (id: string, isSelected: boolean) =>
    setSelected(new Set(isSelected ? [...selected, id] : [...selected].filter((other) => other !== id)))
  const remove = () =>
    attempt(async () => {
      // Takes the previous result off the page before the next request begins.
      setOutcome(undefined)
      try {
        const deletion = await invoke('session:storageDelete', { sessionIds: chosen.map(({ sessionId }) => sessionId) })
        // This is still the choice from the render in which the deletion was confirmed; emptying
        // the selection below does not change it.
        setOutcome({ ...deletion, chosen })
      } finally {
        // Runs after a failed request too, as part of it may have been carried out. The error
        // still reaches the attempt, for nothing catches it here.
        setSelected(new Set())
        await reading.reload()
      }
    })

  return (
    <div className="flex flex-col gap-3">
      <p className="text-pretty text-muted">{t(entries.length > 0 ? 'storage.hint' : 'storage.none')}</p>
      {entries.length > 0 && (
        <fieldset aria-label={t('storage.title')}>
          {shown.map((entry) => (
            <StorageRow
              key={entry.sessionId}
              entry={entry}
              isSelected={selected.has(entry.sessionId)}
              isDisabled={isBusy}
              onChange={(isSelected) => toggle(entry.sessionId, isSelected)}
            />
          ))}
          {more}
        </fieldset>
      )}
      {outcome && <StorageOutcome {...outcome} />}
      {error !== undefined && <InlineError>{error}</InlineError>}
      {entries.length > 0 && (
        <div>
          <Button variant="secondary" disabled={isBusy || chosen.length === 0} onClick={() => setAsking(true)}>
            {isBusy
              ? t('storage.deleting')
              : chosen.length === 0
                ? t('storage.delete')
                : t('storage.deleteChosen', { count: chosen.length, size: formatBytes(sumBytes(chosen)) })}
          </Button>
        </div>
      )}
      {isAsking && (
        <DeleteStorageDialog chosen={chosen} onClose={() => setAsking(false)} onConfirm={() => void remove()} />
      )}
    </div>
  )
}
