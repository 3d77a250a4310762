/*
 * Renders what came of a deletion request: one line that sums up the deleted sessions, then an
 * entry for each failure with its translated message. The answer to the request names sessions by
 * id, so titles are looked up among the entries that were chosen. A pending failure is marked as a
 * warning, any other as an error.
 */
import type { SessionStorageEntry, StorageDeletion } from '@loomdesk/ipc/areas/sessionStorage'
import { formatBytes } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { translateMessage } from '../../ipc/index.ts'
import { StatusMark } from '../ui/index.ts'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'

/**
 * The chosen entries travel with the answer, because the list is read again after a deletion and
 * may no longer hold them.
 */
export interface Outcome extends StorageDeletion {
  /** What the person wanted to delete. */
  chosen: readonly SessionStorageEntry[]
}

/** Says what became of each session. */
export function StorageOutcome({ deleted, freedBytes, failures, chosen }: Outcome) {
  const { t } = useTranslation()
  // The button has nothing more to delete.
  const view = useFocusOnShow()
  // Falls back to the same text in two cases: the id is not among the chosen, or its entry has no
  // title.
  const nameOf = (id: string) => chosen.find(({ sessionId }) => sessionId === id)?.title ?? t('storage.unnamed')
  return (
    <div ref={view}>
      <output tabIndex={-1} data-autofocus className="flex flex-col gap-2 outline-none">
        {deleted.length > 0 && (
          <p className="flex items-start gap-2">
            <StatusMark tone="success" label={t('storage.done')} className="mt-0.5" />
            {t('storage.deleted', { count: deleted.length, size: formatBytes(freedBytes) })}
          </p>
        )}
        {failures.map(({ sessionId, error, isPending }) => (
          <div key={sessionId} className="flex items-start gap-2">
            <StatusMark
              tone={isPending ? 'warning' : 'error'}
              label={t(isPending ? 'storage.pending' : 'storage.kept')}
              className="mt-0.5"
            />
            <div className="min-w-0 wrap-anywhere">
              <p>{t(isPending ? 'storage.sessionPending' : 'storage.sessionKept', { title: nameOf(sessionId) })}</p>
              <p className="text-secondary text-pretty text-muted">{translateMessage(error)}</p>
            </div>
          </div>
        ))}
      </output>
    </div>
  )
}
