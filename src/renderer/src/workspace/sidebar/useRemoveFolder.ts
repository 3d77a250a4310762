import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { pushToast, tellFailure } from '../../store/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { SessionCleanupError, useAppActions, useSelectedSession } from '../../components/sessions/index.ts'
import { useFolders } from '../../components/folders/index.ts'
import { deleteProject } from '../../components/projects/index.ts'
import type { Arrangement } from './useArrangement.ts'

interface FolderContents {
  projects: readonly ProjectSummary[]
  sessions: readonly SessionSummary[]
  /** Whether the copies of these sessions go with all their work. */
  removesCopies: boolean
}

/** Takes a folder off the list with what is in it. What cannot be deleted keeps its folder, and one message names it. */
export function useRemoveFolder({ forgetFolder, forgetProject }: Arrangement) {
  const { t } = useTranslation()
  const { remove } = useAppActions()
  const openId = useSelectedSession()?.id
  const folders = useFolders()

  return async ({ path }: WorkspaceFolder, { projects, sessions, removesCopies }: FolderContents): Promise<void> => {
    const left: string[] = []
    for (const project of projects) {
      try {
        await deleteProject(project, removesCopies ? sessions.map(({ id }) => id) : [])
        forgetProject(project.id)
      } catch {
        left.push(project.title)
      }
    }
    // Sessions are deleted only if all projects were, which fails without the account service.
    const toDelete = left.length === 0 ? sessions : []
    // The open one last: its place is taken by another session, which may be about to go as well.
    for (const { id, title } of toDelete.toSorted((a, b) => Number(a.id === openId) - Number(b.id === openId))) {
      try {
        await remove(id, removesCopies)
      } catch (error) {
        // With this error the session is deleted, and only its leftovers are not.
        if (!(error instanceof SessionCleanupError)) left.push(title)
      }
    }
    if (left.length > 0) {
      pushToast({ title: t('sidebar.folderKept'), description: left.join(', ') })
      return
    }
    const leave = async () => {
      await folders.remove(path)
      forgetFolder(path)
    }
    await tellFailure(leave(), t('sidebar.removeFolderFailed'))
  }
}
