/*
 * Draws the sidebar's groups, projects, sessions and project items as one flat, virtualized list.
 * The groups, the folded state and the selected session go through useRows, which picks the opened
 * projects, gathers their contents and branches, and lets listRows flatten it all; drawRow then
 * turns a row into its component by kind. Folding is the state that the parts share: it decides
 * the rows, and the keyboard, the group actions and the effects that bring an opened session or
 * item into sight change it. Lasting changes go to the arrangement or through the workbench.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useContext, useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso'
import { isArchived, useProjectsBeingDeleted } from '../../components/projects/index.ts'
import { changeSessionTitle, renameSession } from '../renameSession.ts'
import { InlineError, Skeleton, useRovingRows } from '../../components/ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useAppActions, useSessionsError, useSessionsLoaded } from '../../components/sessions/index.ts'
import { useFolders } from '../../components/folders/index.ts'
import { findItemKind } from '../panelTabs.ts'
import { useStableHandlers } from '../useStableHandlers.ts'
import { CreateProjectDialog } from './CreateProjectDialog.tsx'
import { FolderPropertiesDialog } from './FolderPropertiesDialog.tsx'
import { GroupRow, type GroupActions } from './GroupRow.tsx'
import { FailureRow } from './FailureRow.tsx'
import { ProjectRow } from './ProjectRow.tsx'
import { RemoveFolderDialog } from './RemoveFolderDialog.tsx'
import { SessionRow } from './SessionRow.tsx'
import {
  keyOfItem,
  listRows,
  projectKey,
  reorderKeys,
  sessionsIn,
  type SidebarGroup,
  type SidebarRow,
} from './sidebarRows.ts'
import type { Arrangement } from './useArrangement.ts'
import { useBranches } from './useBranches.ts'
import { useFolding } from './useFolding.ts'
import { useItemActions, useProjectActions } from './useProjectActions.ts'
import { useProjectContents } from './useProjectContents.ts'

interface SessionListProps {
  /**
   * What is drawn and stepped through. Reordering works on allGroups instead.
   */
  groups: readonly SidebarGroup[]
  /** With those that have nothing to show here. They keep their place when the person moves another one. */
  allGroups: readonly SidebarGroup[]
  selectedSessionId: string | null
  showsArchived: boolean
  arrangement: Arrangement
  onSelectSession(sessionId: string): void
  onNewSession(folder: string): void
}

/** The groups with their sessions. Only the lines in sight are in the page. */
export function SessionList(props: SessionListProps) {
  const { groups, selectedSessionId, showsArchived, arrangement, onSelectSession } = props
  const { t } = useTranslation()
  const list = useRef<VirtuosoHandle>(null)
  const workbench = useWorkbench()
  const folding = useFolding()
  const { toggle } = folding
  const rows = useRows(groups, folding, selectedSessionId)
  const actions = useGroupActions(props, toggle)
  const projectActions = useProjectActions(folding)
  const itemActions = useItemActions()
  const markedKey = useMarkedKey()
  // SessionRow is memoized and gets these handlers as props, so they must keep their identity
  // between renders; fresh functions would make the rows in sight render again.
  const sessionHandlers = useStableHandlers({
    onSelect: onSelectSession,
    onRename: (session: SessionSummary, name: string) =>
      tellFailure(changeSessionTitle(workbench, session, name), t('session.renameFailed')),
    onNewSection: async (itemId: string) => {
      const name = await workbench.ask({ title: t('sidebar.newSectionTitle'), label: t('sidebar.sectionName') })
      // An empty or absent name adds no section.
      if (name) arrangement.addSection(name, itemId)
    },
  })

  const { tabStop, onKeyDown, onFocus } = useRovingRows({
    rows,
    list,
    entry: selectedSessionId,
    // A branch line brings its own toggle, and one without it does nothing here. The other kinds
    // fold by their key.
    onToggle(key) {
      const row = rows.find((candidate) => candidate.key === key)
      if (row?.kind === 'branch') row.line.toggle?.()
      else toggle(key)
    },
    onEdit: (row) => {
      if (row.kind === 'group') actions.edit(row.group)
      if (row.kind === 'session') void tellFailure(renameSession(workbench, row.session), t('session.renameFailed'))
      if (row.kind === 'project') projectActions.editProperties(row.project)
      if (row.kind === 'item') void itemActions(row.itemKind).askTitle(row.projectId, row.item)
      if (row.kind === 'branch') row.line.rename?.(workbench)
    },
  })

  // A session that was opened elsewhere comes into sight, once. What holds it opens: a line that came and went with it would
  // push the others away from the pointer.
  const openGroupOf = useEffectEvent((sessionId: string) => {
    // Searches the groups and not the rows, since a session in a closed group may have no row. A
    // session that is in none of the groups opens nothing.
    const group = groups.find((candidate) => sessionsIn(candidate).some(({ id }) => id === sessionId))
    if (group) folding.openGroup(group.key)
  })
  const showProject = useEffectEvent((row: SidebarRow | undefined) => {
    // A session can belong to a project and still stand outside it in the list, for example when
    // the project is archived. Only one drawn below its project's line is a reason to open that
    // project.
    if (row?.kind === 'session' && row.session.projectId && row.isInProject) folding.openProject(row.session.projectId)
  })
  // Starts with the session selected at mount, so the first render neither scrolls nor opens
  // anything for it.
  const shown = useRef(selectedSessionId)
  useEffect(() => {
    if (shown.current === selectedSessionId) return
    const index = rows.findIndex(({ key }) => key === selectedSessionId)
    // The session is not recorded as shown yet, because opening its group changes the rows and so
    // runs the effect again. With a closed group the first pass finds -1 and opens it; the next
    // may find index 7, records the session and scrolls there. A session that has not reached the
    // list yet is waited for in the same way.
    if (index === -1 && selectedSessionId !== null) {
      openGroupOf(selectedSessionId)
      return
    }
    // Once this is recorded, later changes to the rows leave the scroll position alone. A
    // selection of null also gets here, with index -1: nothing scrolls, and showProject receives
    // undefined.
    shown.current = selectedSessionId
    if (index !== -1) list.current?.scrollIntoView({ index })
    showProject(rows[index])
  }, [rows, selectedSessionId])

  // An opened item of a project comes into sight in the same way.
  const { projectItem } = useContext(CircumstancesContext)
  // A string and not the object, so that a new projectItem with the same kind and id does not
  // count as another one: kind 'project' with id 'site' gives 'project:site' each time.
  const openedItem = projectItem && `${projectItem.kind}:${projectItem.id}`
  const showItem = useEffectEvent(() => {
    if (!projectItem) return
    const { kind, projectId } = projectItem
    const group = groups.find(({ projects }) => projects.some(({ project }) => project.id === projectId))
    if (group) folding.openGroup(group.key)
    // For the project itself an open group is enough to show its line. Its contents unfold when
    // one of them was opened.
    if (kind !== 'project') folding.openProject(projectId)
  })
  const shownItem = useRef(openedItem)
  useEffect(() => {
    if (shownItem.current === openedItem) return
    shownItem.current = openedItem
    showItem()
  }, [openedItem])

  // The checks narrow the row's type one after another, so what is left at the end is a failed
  // read, which knows the project to read again. Group and branch rows return before the selected
  // state is built, because they are not marked.
  const drawRow = (_: number, row: SidebarRow) => {
    const isTabStop = row.key === tabStop
    if (row.kind === 'group') {
      return <GroupRow group={row.group} isOpen={row.isOpen} isTabStop={isTabStop} actions={actions} />
    }
    if (row.kind === 'branch') {
      const { line, branch, isInProject } = row
      return <branch.Line {...{ line, isInProject, isTabStop }} />
    }
    const state = { isTabStop, isSelected: row.key === markedKey }
    if (row.kind === 'session') {
      const { session, isInProject } = row
      return <SessionRow {...{ session, isInProject, arrangement }} {...state} {...sessionHandlers} />
    }
    const rowKey = row.key
    if (row.kind === 'project') {
      const { project, sessions, isOpen } = row
      const properties = arrangement.projectProperties[project.id]
      const { onNewSection } = sessionHandlers
      const ofProject = { project, sessions, isOpen, properties, arrangement, onNewSection, actions: projectActions }
      return <ProjectRow {...ofProject} {...state} />
    }
    if (row.kind === 'item') {
      const { itemKind, item, projectId } = row
      // Both assertions rest on a rule: a row of kind 'item' must carry a kind that is registered
      // and has a list. Any other would throw while drawing.
      const { Line } = findItemKind({ kind: itemKind })!.list!
      return <Line {...{ projectId, item, rowKey, actions: itemActions(itemKind) }} {...state} />
    }
    return (
      <FailureRow {...{ rowKey, isTabStop }} error={row.error} onRetry={() => projectActions.reread(row.project)} />
    )
  }

  const isLoaded = useSessionsLoaded()
  const { loading } = useFolders()
  // Has to come before the check for no rows. While sessions or folders are still being read the
  // rows can be empty, and the text below would claim that there are none.
  if (!isLoaded || loading) return <NotLoaded />
  if (rows.length === 0) {
    return (
      <p className="px-4 py-1 text-pretty text-muted">
        {showsArchived ? t('sidebar.noArchived') : t('sidebar.noFolders')}
      </p>
    )
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its lines are what is pressed
    <nav aria-label={t('sidebar.sessions')} className="h-full" onKeyDown={onKeyDown} onFocus={onFocus}>
      <Virtuoso
        // A new key, so that the archive begins at its top.
        key={String(showsArchived)}
        ref={list}
        tabIndex={-1}
        data={rows}
        computeItemKey={(_, { key }) => key}
        increaseViewportBy={200}
        // There are lines in the first picture, before the list has measured itself.
        initialItemCount={Math.min(rows.length, 30)}
        itemContent={drawRow}
      />
    </nav>
  )
}

function useRows(
  groups: readonly SidebarGroup[],
  { closedGroups, openProjects }: ReturnType<typeof useFolding>,
  selectedSessionId: string | null,
): SidebarRow[] {
  const leaving = useProjectsBeingDeleted()
  // The projects whose contents are wanted: their group is open, they are open themselves, and
  // they are neither archived nor being deleted. A project on its way out thus keeps its line but
  // loses what was listed below it.
  const shownProjects = useMemo(
    () =>
      groups
        .filter(({ key }) => !closedGroups.has(key))
        .flatMap(({ projects }) => projects.map(({ project }) => project))
        .filter(({ id }) => openProjects.has(projectKey(id)) && !leaving.has(id))
        .filter((project) => !isArchived(project)),
    [groups, closedGroups, openProjects, leaving],
  )
  const contents = useProjectContents(shownProjects)
  // Open folder groups ask by path, and shown projects with a repoPath ask by id. The empty array
  // is how flatMap drops a closed folder or a group of another kind.
  const branches = useBranches([
    ...groups.flatMap((group) =>
      group.kind === 'folder' && !closedGroups.has(group.key) ? [{ folder: group.folder.path }] : [],
    ),
    ...shownProjects.filter(({ repoPath }) => repoPath).map(({ id }) => ({ projectId: id })),
  ])
  return useMemo(
    () => listRows(groups, { closedGroups, contents, branches, selectedSessionId }),
    [groups, closedGroups, contents, branches, selectedSessionId],
  )
}

/** One line is marked: what the person has open of a project, else the session on screen. */
function useMarkedKey(): string | undefined {
  // The session is passed along because a plan and the session that works on it can share one
  // line. An item that is open but not in front leaves the mark to the session.
  const { session, projectItem, isProjectItemInFront } = useContext(CircumstancesContext)
  return projectItem && isProjectItemInFront ? keyOfItem(projectItem, session) : session?.id
}

function useGroupActions(
  { groups, allGroups, arrangement, onNewSession }: SessionListProps,
  toggle: (key: string) => void,
): GroupActions {
  const { t } = useTranslation()
  const { ask, openDialog } = useWorkbench()
  const keys = listSortable(groups)
  const move = (source: string, target: string | undefined, position: 'before' | 'after') => {
    // Reorders over all groups, so that hidden ones are not lost from the stored order. With a, b
    // and c of which b is hidden, stepping a down aims at c, while b is still in the list being
    // reordered. Without a target nothing is stored.
    const order = target && reorderKeys(listSortable(allGroups), source, target, position)
    if (order) arrangement.setOrder(order)
  }
  return useStableHandlers<GroupActions>({
    toggle,
    newSession: onNewSession,
    newProject: (folder) => openDialog(CreateProjectDialog, { folder }),
    edit: async (group) => {
      if (group.kind === 'folder') openDialog(FolderPropertiesDialog, { folder: group.folder })
      if (group.kind !== 'section') return
      const name = await ask({ title: t('sidebar.sectionName'), initialValue: group.name })
      if (name) arrangement.changeSection(group.section.id, { name })
    },
    setColor: (group, color) => {
      if (group.kind === 'section') arrangement.changeSection(group.section.id, { color })
    },
    remove: (group) => {
      if (group.kind === 'folder') openDialog(RemoveFolderDialog, { folder: group.folder })
      if (group.kind === 'section') arrangement.removeSection(group.section.id)
    },
    // With keys a, b and c, stepping up from a looks at keys[-1] and stepping down from c at
    // keys[3]. Both are undefined, so the ends cannot be passed.
    canStep: (key, by) => keys[keys.indexOf(key) + by] !== undefined,
    // A step down has to land after the neighbour: placing a before b in a, b, c would leave it
    // where it was.
    step: (key, by) => move(key, keys[keys.indexOf(key) + by], by === 1 ? 'after' : 'before'),
    move,
    take(group, itemId) {
      if (group.kind === 'section') arrangement.putInSection(itemId, group.section.id)
    },
  })
}

function listSortable(groups: readonly SidebarGroup[]): string[] {
  // The group of kind 'others' is left out of the keys that are stepped through and reordered.
  return groups.filter(({ kind }) => kind !== 'others').map(({ key }) => key)
}

function NotLoaded() {
  const { t } = useTranslation()
  const { refresh } = useAppActions()
  const error = useSessionsError()
  // A failed read of the sessions goes before the placeholder lines, even while the folders are
  // still loading.
  if (error !== null) {
    return (
      <InlineError className="px-4 py-2" onRetry={refresh}>
        {t('sidebar.loadFailed', { error })}
      </InlineError>
    )
  }
  return (
    <div className="flex flex-col gap-3 px-4 py-2">
      {['w-3/5', 'w-4/5', 'w-2/3'].map((width) => (
        <Skeleton key={width} className={width} />
      ))}
    </div>
  )
}
