/*
 * Lays out the whole sidebar: the button for a new session, contributed commands, the list of
 * sessions, and the account at the bottom. It reads sessions, folders, projects and the person's
 * arrangement, keeps either the archived or the current ones, and has groupSessions form the
 * groups that SessionList draws. Whether the archive is shown is not kept here but comes from the
 * circumstances and is switched through the workbench, so the heading, the filters and the list
 * follow the same value.
 */
import { useContext, useEffect, useEffectEvent, useMemo } from 'react'
import { Icon, InlineError, ListRow } from '../../components/ui/index.ts'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useOrganizationId } from '../../components/account/index.ts'
import { useFolders } from '../../components/folders/index.ts'
import { isArchived, useProjects } from '../../components/projects/index.ts'
import { isAutomationRun, useSessions } from '../../components/sessions/index.ts'
import { UpdateChip } from '../../components/updates/index.ts'
import { CommandButton, CommandIconButton } from '../../contributions/CommandControls.tsx'
import { useWindowCommands } from '../../contributions/commands.ts'
import { AccountRow } from './AccountRow.tsx'
import { SessionList } from './SessionList.tsx'
import { groupSessions, isEmptyGroup } from './sidebarRows.ts'
import { useArrangement } from './useArrangement.ts'

/** All sessions by folder, the way to a new one, and the account. */
export function SessionSidebar() {
  const { t } = useTranslation()
  const allSessions = useSessions()
  // The conversation of a board has no line of its own: that of the board stands for both.
  const sessions = useMemo(
    () => allSessions.filter((session) => session.role !== 'flowboard' && !isAutomationRun(session)),
    [allSessions],
  )
  const { session, showsArchived } = useContext(CircumstancesContext)
  const { openSession, openNewSession, toggleArchived } = useWorkbench()
  const commands = useWindowCommands('sidebar')
  const { folders, error: foldersError, reload: reloadFolders } = useFolders()
  const arrangement = useArrangement()

  const { organizationId } = useOrganizationId()
  const { projects, error: projectsError, reload: reloadProjects } = useProjects(organizationId)

  // Taken apart so that the groups below depend on these values and not on the arrangement object
  // as a whole.
  const { sections, assigned, order, folderProperties } = arrangement
  // Projects and sessions are filtered by the same flag but each by its own state. A session that
  // is not archived therefore stays out of the archive even if its project is in it.
  const groups = useMemo(
    () =>
      groupSessions({
        folders,
        projects: projects.filter((project) => isArchived(project) === showsArchived),
        sessions: sessions.filter(({ archived }) => archived === showsArchived),
        sections,
        assigned,
        order,
        folderProperties,
      }),
    [projects, sessions, showsArchived, folders, sections, assigned, order, folderProperties],
  )
  // Empty groups stay in the normal list, where a folder without sessions must still offer a new
  // one. In the archive they would be headings over nothing. SessionList gets the full list as
  // well, for reordering.
  const shownGroups = useMemo(
    () => (showsArchived ? groups.filter((group) => !isEmptyGroup(group)) : groups),
    [groups, showsArchived],
  )

  // Leaves the archive when its last session or project was restored.
  const hasArchived = sessions.some(({ archived }) => archived) || projects.some(isArchived)
  // The check for showsArchived is needed because the workbench only offers a toggle: without it,
  // having nothing archived would open the archive. As an effect event it reads the current value
  // without making the effect run whenever the archive is opened or closed.
  const leaveEmptyList = useEffectEvent(() => showsArchived && toggleArchived())
  useEffect(() => {
    if (!hasArchived) leaveEmptyList()
  }, [hasArchived])

  // A failed read of the projects is reported only while there are none to show; projects that
  // were read before stay usable without a message. A failure of the folders is told in either
  // case.
  return (
    <aside aria-label={t('sidebar.label')} className="flex h-full flex-col">
      <div className="flex items-center gap-1 px-2">
        <CommandButton command="newSession" variant="secondary" className="min-w-0 flex-1" />
        <CommandIconButton command="commandPalette" />
      </div>
      {commands.length > 0 && (
        <ul className="mt-2 px-2">
          {commands.map(({ id, icon, label, run }) => (
            <li key={id}>
              <ListRow onClick={run}>
                <Icon icon={icon} className="text-subtle" />
                <span className="truncate">{label}</span>
              </ListRow>
            </li>
          ))}
        </ul>
      )}
      <div className="mt-3 flex h-control shrink-0 items-center pr-2 pl-4">
        <h3 className="min-w-0 flex-1 truncate text-secondary text-muted">
          {showsArchived ? t('sidebar.archivedSessions') : t('sidebar.sessions')}
        </h3>
        {hasArchived && (
          <CommandIconButton
            command="archived"
            size="sm"
            aria-pressed={showsArchived}
            className="aria-pressed:bg-fg/10 aria-pressed:text-fg"
          />
        )}
        <CommandIconButton command="addFolder" size="sm" />
      </div>
      {foldersError !== null && (
        <InlineError className="px-4 py-2" onRetry={reloadFolders}>
          {t('sidebar.foldersFailed', { error: foldersError })}
        </InlineError>
      )}
      {projectsError !== null && projects.length === 0 && (
        <InlineError className="px-4 py-2" onRetry={reloadProjects}>
          {t('project.listFailed', { reason: t(`project.error.${projectsError}`) })}
        </InlineError>
      )}
      <div className="min-h-0 flex-1">
        <SessionList
          groups={shownGroups}
          allGroups={groups}
          selectedSessionId={session?.id ?? null}
          showsArchived={showsArchived}
          arrangement={arrangement}
          onSelectSession={openSession}
          onNewSession={openNewSession}
        />
      </div>
      <div className="border-t border-border">
        <UpdateChip />
        <AccountRow />
      </div>
    </aside>
  )
}
