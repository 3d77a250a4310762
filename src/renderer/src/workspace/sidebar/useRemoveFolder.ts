import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { pushToast, tellFailure } from '../../components/ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { SessionCleanupError, useAppActions } from '../../components/sessions/index.ts'
import { useFolders } from '../../components/folders/index.ts'
import type { Arrangement } from './useArrangement.ts'

/**
 * Takes a folder off the list together with its sessions. What cannot be deleted keeps its folder, and one message names
 * it.
 */
export function useRemoveFolder({ setFolderProperties }: Arrangement) {
  const { t } = useTranslation()
  const { remove } = useAppActions()
  const folders = useFolders()

  return async ({ path }: WorkspaceFolder, sessions: readonly SessionSummary[]): Promise<void> => {
    const left: string[] = []
    for (const { id, title } of sessions) {
      try {
        await remove(id)
      } catch (error) {
        // The session itself is gone then.
        if (!(error instanceof SessionCleanupError)) left.push(title)
      }
    }
    if (left.length > 0) {
      pushToast({ title: t('sidebar.folderKept'), description: left.join(', ') })
      return
    }
    const leave = async () => {
      await folders.remove(path)
      setFolderProperties(path)
    }
    await tellFailure(leave(), t('sidebar.removeFolderFailed'))
  }
}
