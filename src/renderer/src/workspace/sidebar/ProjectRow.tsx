/*
 * Draws the line of a project in the sidebar, with its icon, editable title, status bullet, unfold
 * button and menu. Clicking the title opens the project, while the chevron folds its contents, so
 * the two are separate controls. The row can be dragged as an item, which a section accepts on
 * drop. A project that is being deleted turns into a disabled line without menu, drag or actions.
 * The menu depends on the permissions of the person and on whether the project is archived.
 */
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { ProjectProperties } from '@loomdesk/ipc/areas/workspace'
import { Archive, ArchiveRestore, ChevronRight, Palette, Plus, SquarePen, Trash2 } from 'lucide-react'
import { memo } from 'react'
import { usePermissions } from '../../components/account/index.ts'
import { isArchived, namePhase, ProjectIcon, useIsBeingDeleted } from '../../components/projects/index.ts'
import {
  cn,
  DropdownMenuItem,
  DropdownMenuSeparator,
  EditableTitle,
  Icon,
  IconButton,
  ListRow,
} from '../../components/ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { listItemKinds } from '../panelTabs.ts'
import { startItemDrag } from './itemDrag.ts'
import { SectionItems } from './SectionItems.tsx'
import { SidebarLine } from '../../components/ui/SidebarLine.tsx'
import { projectKey } from './sidebarRows.ts'
import { mostPressing } from '../../components/sessions/sidebarStatus.ts'
import { StatusBullet } from '../../components/sessions/StatusBullet.tsx'
import type { Arrangement } from './useArrangement.ts'
import type { ProjectActions } from './useProjectActions.ts'

interface ProjectRowProps {
  project: ProjectSummary
  /**
   * Used for the status bullet alone, which is why the memo comparison may reduce the list to its
   * most pressing status.
   */
  sessions: readonly SessionSummary[]
  /**
   * Undefined when no look is stored for the project. Spreading it into ProjectIcon then adds no
   * props.
   */
  properties: ProjectProperties | undefined
  isOpen: boolean
  isSelected: boolean
  isTabStop: boolean
  arrangement: Arrangement
  actions: ProjectActions
  /**
   * Gets the project id from the section entries of the menu.
   */
  onNewSection(id: string): void
}

/**
 * Sessions are compared by their most pressing status, every other prop by identity. If one of
 * several sessions changes but the most pressing status stays the same, the row is not drawn
 * again. The arrangement and the actions therefore need a stable identity, as a fresh object on
 * each render would defeat the memo.
 */
export const ProjectRow = memo(
  function ProjectRow(props: ProjectRowProps) {
    const { project, sessions, properties, isOpen, isSelected, isTabStop, actions } = props
    const { t } = useTranslation()
    const { id, title, phase, repoPath } = project
    // Has to run before the early return, because hooks may not be called conditionally.
    const isBeingDeleted = useIsBeingDeleted(id)
    // The line stays in place and keeps its tab stop, so keyboard focus has somewhere to rest
    // while the deletion runs. It carries aria-disabled and has no click handler.
    if (isBeingDeleted) {
      return (
        <div data-row={projectKey(id)} className="mx-2">
          <ListRow tabIndex={isTabStop ? 0 : -1} aria-disabled className="pl-10 text-muted hover:bg-transparent">
            <ProjectIcon {...properties} />
            <span className="truncate">{title}</span>
            <span className="ml-auto shrink-0 text-secondary">{t('project.beingDeleted')}</span>
          </ListRow>
        </div>
      )
    }
    // A bullet appears only while the project is folded, standing in for the sessions that are
    // then hidden.
    const pressing = isOpen ? undefined : mostPressing(sessions)
    // A project without a repoPath has no button for a new session, and its description shrinks to
    // the phase, as filter drops the missing path before the join. Archived projects lose the
    // unfold button but can still be opened through the title.
    return (
      <SidebarLine
        rowKey={projectKey(id)}
        isTabStop={isTabStop}
        describe={() => [namePhase('projectDocument.phase', phase), repoPath].filter(Boolean).join('\n')}
        name={title}
        menu={<ProjectMenuItems {...props} />}
        actions={
          repoPath && (
            <IconButton
              icon={Plus}
              size="sm"
              label={t('sidebar.newSessionIn', { name: title })}
              onClick={() => actions.newSession(project)}
            />
          )
        }
        onDragStart={(event) => startItemDrag(event, id, 'project')}
        className="mx-2"
      >
        <EditableTitle
          title={title}
          label={t('project.name')}
          aria-current={isSelected && 'page'}
          adornment={<ProjectIcon {...properties} phase={phase} />}
          note={pressing && <StatusBullet status={pressing} className="group-hover/line:hidden" />}
          onActivate={() => actions.open(project)}
          onRename={(name) => actions.rename(project, name)}
          className="pl-10 pointer-coarse:pr-22 group-hover/line:pr-14 group-has-focus-visible/line:pr-14 group-has-data-[state=open]/line:pr-14"
        />
        {!isArchived(project) && (
          <button
            type="button"
            aria-expanded={isOpen}
            aria-label={t('project.unfold', { title })}
            onClick={() => actions.toggle(project)}
            className="focus-ring touch-target absolute! left-5 grid size-4 place-items-center rounded-control text-subtle hover:text-fg"
          >
            <Icon icon={ChevronRight} size="xs" className={cn('transition-transform', isOpen && 'rotate-90')} />
          </button>
        )}
      </SidebarLine>
    )
  },
  // Its list of sessions is made anew with every change of any session.
  ({ sessions: before, ...a }, { sessions: after, ...b }) =>
    mostPressing(before) === mostPressing(after) &&
    Object.entries(a).every(([name, value]) => Object.is(value, b[name as keyof typeof b])),
)

/**
 * Takes the props of the row, so it sees what the row last rendered with. The properties and
 * section entries stand outside every condition and are present for archived projects too.
 */
function ProjectMenuItems({ project, arrangement, actions, onNewSection }: ProjectRowProps) {
  const { t } = useTranslation()
  const permissions = usePermissions()
  // Covers creating contents as well as archiving and restoring. Deleting is checked against a
  // permission of its own, so a person may have one without the other.
  const mayWrite = permissions.includes('project:refine')
  // Hides the entries that start or create something, and turns the archive entry into restore.
  // The same flag supplies the new state: setArchived gets false for an archived project and true
  // for any other.
  const isAway = isArchived(project)
  return (
    <>
      {!isAway && (
        <DropdownMenuItem icon={SquarePen} disabled={!project.repoPath} onSelect={() => actions.newSession(project)}>
          {t('command.newSession')}
        </DropdownMenuItem>
      )}
      {!isAway && mayWrite && (
        <>
          {listItemKinds().map(({ kind, list: { create } }) => (
            <DropdownMenuItem key={kind} asks icon={create.icon} onSelect={() => actions.create(project, create)}>
              {t(create.label)}
            </DropdownMenuItem>
          ))}
        </>
      )}
      {!isAway && <DropdownMenuSeparator />}
      <DropdownMenuItem asks icon={Palette} onSelect={() => actions.editProperties(project)}>
        {t('project.properties')}
      </DropdownMenuItem>
      <SectionItems id={project.id} arrangement={arrangement} onNewSection={onNewSection} />
      {mayWrite && (
        <DropdownMenuItem
          icon={isAway ? ArchiveRestore : Archive}
          onSelect={() => actions.setArchived(project, !isAway)}
        >
          {isAway ? t('project.restore') : t('project.archive')}
        </DropdownMenuItem>
      )}
      {permissions.includes('project:archive') && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem icon={Trash2} danger onSelect={() => actions.remove(project)}>
            {t('project.delete')}
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}
