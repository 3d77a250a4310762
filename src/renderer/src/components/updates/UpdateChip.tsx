/*
 * Draws the line that tells of an update under way. `UpdateChip` reads the shared status and
 * passes it to `UpdateLine`, which chooses what to draw from that prop alone, so any state can be
 * shown without a running update. A press on the line starts the installation, and a failure of
 * that becomes a toast.
 */
import type { UpdateStatus } from '@loomdesk/ipc/areas/system'
import { Download, RotateCw } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { Icon, ListRow, Progress, Tooltip } from '../ui/index.ts'
import { installUpdate, useUpdateStatus } from './updateStatus.ts'

export function UpdateChip() {
  return <UpdateLine status={useUpdateStatus()} />
}

/** Has something to say only while a new version is on its way or waits for the restart. */
export function UpdateLine({ status: { state, latest, percent = 0 } }: { status: UpdateStatus }) {
  const { t } = useTranslation()
  const version = latest === null ? undefined : t('updates.version', { version: latest })
  // `percent` may be missing even in this state; the bar then stands at 0.
  if (state === 'downloading') {
    return (
      <output className="flex animate-fade flex-col gap-1.5 px-4 pt-2 text-secondary text-muted">
        <span className="flex items-center gap-2">
          <Icon icon={Download} size="sm" />
          {t('updates.downloading')}
        </span>
        <Progress value={percent} total={100} label={t('updates.downloading')} />
      </output>
    )
  }
  // Idle, checking, unsupported and error end here, so a failed update says nothing in this place;
  // the settings tell it.
  if (state !== 'available' && state !== 'downloaded') return null
  const isReady = state === 'downloaded'
  return (
    <div className="animate-fade px-2 pt-2">
      <Tooltip content={version}>
        <ListRow
          disabled={!isReady}
          className={isReady ? 'font-medium text-accent' : 'text-muted'}
          onClick={() => void tellFailure(installUpdate(), t('updates.installFailed'))}
        >
          <Icon icon={isReady ? RotateCw : Download} />
          <span className="truncate">{isReady ? t('updates.restartToUpdate') : t('updates.available')}</span>
        </ListRow>
      </Tooltip>
    </div>
  )
}
