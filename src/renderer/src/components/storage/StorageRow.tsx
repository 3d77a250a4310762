/*
 * Draws one session as a checkbox with its title, a line of facts and its size. The row keeps no
 * state: whether it is ticked comes from the parent, and each change goes back there.
 */
import type { SessionStorageEntry } from '@loomdesk/ipc/areas/sessionStorage'
import { formatBytes, formatDuration } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { folderNameOf } from '../folders/index.ts'
import { useSession } from '../sessions/index.ts'
import { Checkbox } from '../ui/index.ts'

interface StorageRowProps {
  entry: SessionStorageEntry
  isSelected: boolean
  isDisabled: boolean
  onChange(isSelected: boolean): void
}

export function StorageRow({ entry, isSelected, isDisabled, onChange }: StorageRowProps) {
  const { t } = useTranslation()
  // May find nothing, as for files whose session is gone; the facts that need the session are then
  // left out.
  const session = useSession(entry.sessionId)
  const { title, totalBytes, orphan, durationMs, truncated } = entry
  const time = formatDuration(durationMs)
  // The order here is the order on screen. A fact that does not apply spreads an empty array, so
  // no stray separator appears. A duration of 0 is left out.
  const facts = [
    ...(session ? [folderNameOf(session.projectPath)] : []),
    ...(session?.role === 'flowboard' ? [t('flowboard.name')] : []),
    ...(session?.archived ? [t('storage.archived')] : []),
    ...(orphan ? [t('storage.orphan')] : []),
    ...(durationMs > 0 ? [t(truncated ? 'storage.workedLonger' : 'storage.worked', { time })] : []),
  ]
  return (
    <Checkbox checked={isSelected} disabled={isDisabled} onCheckedChange={onChange}>
      <span className="min-w-0 grow py-1">
        <span className="block truncate">{title ?? t('storage.unnamed')}</span>
        <span className="block truncate text-secondary text-muted tabular-nums">{facts.join(' · ')}</span>
      </span>
      <span className="shrink-0 pr-2 tabular-nums">{formatBytes(totalBytes)}</span>
    </Checkbox>
  )
}
