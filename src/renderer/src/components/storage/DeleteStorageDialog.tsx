/*
 * Asks for confirmation before stored conversations are deleted, and lists what else ends with
 * them. The chosen entries give the count and the size, while the matching sessions tell how many
 * are at work or are boards. Deleting itself is left to `onConfirm`.
 */
import type { SessionStorageEntry } from '@loomdesk/ipc/areas/sessionStorage'
import { type DialogProps, useProjectEndings } from '../../contributions/index.ts'
import { formatBytes } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSessions } from '../sessions/index.ts'
import { countAtWork } from '../sessions/sidebarStatus.ts'
import { ConfirmModal } from '../ui/index.ts'
import { sumBytes } from './sumBytes.ts'

interface DeleteStorageDialogProps extends DialogProps {
  chosen: readonly SessionStorageEntry[]
  onConfirm(): void
}

/** The last question before conversations are gone. */
export function DeleteStorageDialog({ chosen, onClose, onConfirm }: DeleteStorageDialogProps) {
  const { t } = useTranslation()
  const sessionIds = chosen.map(({ sessionId }) => sessionId)
  const chosenIds = new Set(sessionIds)
  // A chosen entry without a session in this list still counts in the title and the size, but not
  // among those at work or the boards.
  const sessions = useSessions().filter(({ id }) => chosenIds.has(id))
  const atWork = countAtWork(sessions)
  const boards = sessions.filter(({ role }) => role === 'flowboard').length
  // No project is named, so the contributed sentences are asked for on account of these sessions
  // alone.
  const endings = useProjectEndings({ projectIds: [], sessionIds })
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('storage.confirm', { count: chosen.length })}
      description={[
        t('storage.confirmHint', { size: formatBytes(sumBytes(chosen)) }),
        ...(atWork > 0 ? [t('storage.workEnds', { count: atWork })] : []),
        ...(boards > 0 ? [t('flowboard.goWithSessions', { count: boards })] : []),
        ...endings,
      ].join(' ')}
      confirmLabel={t('storage.confirmed', { count: chosen.length })}
      cancelLabel={t('common.cancel')}
      onConfirm={onConfirm}
    />
  )
}
