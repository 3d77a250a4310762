/*
 * Asks for confirmation before a folder leaves the list and spells out what goes with it. The
 * sessions and the personal projects whose paths match the folder are gathered first, and the
 * title, the sentences and the button label are all derived from those two lists. On confirmation
 * the same lists go to removeFolder, so the text and the action speak of the same things. Removing
 * the copies is a separate choice made inside the dialog.
 */
import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import { useState } from 'react'
import { ConfirmModal } from '../../components/ui/index.ts'
import { CopyOfDeleted } from '../../components/worktrees/index.ts'
import { useProjectEndings, type DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { samePath } from '../../components/folders/index.ts'
import { usePersonalOrganizationId } from '../../components/account/index.ts'
import { useProjects } from '../../components/projects/index.ts'
import { useSessions } from '../../components/sessions/index.ts'
import { countAtWork } from '../../components/sessions/sidebarStatus.ts'
import { useArrangement } from './useArrangement.ts'
import { useRemoveFolder } from './useRemoveFolder.ts'

/** What goes with a folder that leaves the list. */
export function RemoveFolderDialog({ folder, onClose }: { folder: WorkspaceFolder } & DialogProps) {
  const { t } = useTranslation()
  const arrangement = useArrangement()
  const removeFolder = useRemoveFolder(arrangement)
  // Archived sessions, too.
  const sessions = useSessions().filter(({ projectPath }) => samePath(projectPath, folder.path))
  // Projects of a team stay, as others work with them.
  const organizationId = usePersonalOrganizationId()
  const ownProjects = useProjects(organizationId)
  // Without an organization id, or after a failed reading, an empty project list proves nothing.
  // The description then adds a sentence saying so, unless some projects were found after all.
  const isUnread = organizationId === null || ownProjects.error !== null
  // Projects without a repoPath are dropped before the paths are compared, as they belong to no
  // folder.
  const projects = ownProjects.projects.filter(({ repoPath }) => repoPath && samePath(repoPath, folder.path))
  // Collects further sentences about what ends with these projects and sessions, which are
  // appended to the description.
  const endings = useProjectEndings({
    projectIds: projects.map(({ id }) => id),
    sessionIds: sessions.map(({ id }) => id),
  })
  // Decides between the wording for an empty folder and the one that names a number of sessions.
  const count = sessions.length
  const working = countAtWork(sessions)
  // Boards of projects that stay.
  const boards = sessions.filter(
    ({ role, projectId }) => role === 'flowboard' && !projects.some(({ id }) => id === projectId),
  ).length
  // Starts unticked, so removeFolder is told to remove the copies only after an explicit choice.
  const [removesCopies, setRemovesCopies] = useState(false)
  // The name given in the person's arrangement comes before the folder's own, so the dialog uses
  // the same name that was set there.
  const name = arrangement.folderProperties[folder.path]?.name ?? folder.name
  // Projects outrank sessions in the button label. With 2 projects and 5 sessions the title counts
  // 5 sessions, but the button uses the project wording; with no projects it counts the 5
  // sessions, and with neither it uses the plain label.
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={
        count > 0 ? t('sidebar.removeFolderSessionsTitle', { name, count }) : t('sidebar.removeFolderTitle', { name })
      }
      description={
        <>
          {count > 0 ? t('sidebar.removeFolderSessions') : t('sidebar.removeFolderEmpty')}
          {working > 0 && ` ${t('sidebar.workEnds', { count: working })}`}
          {isUnread && projects.length === 0 && ` ${t('project.unreadWithFolder')}`}
          {projects.length > 0 &&
            ` ${t('project.goWithFolder', { count: projects.length, titles: projects.map(({ title }) => title).join(', ') })}`}
          {boards > 0 && ` ${t('flowboard.goWithSessions', { count: boards })}`}
          {endings.map((sentence) => ` ${sentence}`)}
        </>
      }
      confirmLabel={
        projects.length > 0
          ? t('project.removeFolderConfirm')
          : count > 0
            ? t('sidebar.removeFolderConfirm', { count })
            : t('sidebar.removeFolder')
      }
      cancelLabel={t('common.cancel')}
      onConfirm={() => void removeFolder(folder, { projects, sessions, removesCopies })}
    >
      <CopyOfDeleted sessions={sessions} isRemoved={removesCopies} onChange={setRemovesCopies} />
    </ConfirmModal>
  )
}
