/*
 * Lets the person pick a folder and asks for the session's workspace to be changed to it.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { FolderBrowser } from '../folders/FolderBrowser.tsx'
import { pushToast, tellFailure } from '../../store/index.ts'

/** Lets a session go on in another folder. */
export function ChangeFolderDialog({ session, onClose }: { session: SessionSummary } & DialogProps) {
  const { t } = useTranslation()
  // The toast waits for the request, so a rejection skips it and reaches tellFailure, which gets
  // the text for a failed change.
  const change = async (path: string) => {
    await invoke('session:changeWorkspace', { sessionId: session.id, path })
    pushToast({ title: t('folderChange.done'), description: path })
  }
  return (
    <FolderBrowser
      open
      onOpenChange={onClose}
      onSelect={(path) => void tellFailure(change(path), t('folderChange.failed'))}
    />
  )
}
