import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import type { ProjectFailure, ProjectSummary } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { FolderProperties, SidebarSection } from '@loomdesk/ipc/areas/workspace'
import { samePath } from '../../components/folders/index.ts'
import type { ListedItem, ProjectItem } from '../../contributions/index.ts'
import { findTabOfItem, PROJECT_ITEM_TAB } from '../panelTabs.ts'
import type { BranchedLine, Branches } from './useBranches.ts'

/** A group of projects and sessions: a folder, a section that the person made, or what is in neither. */
export type SidebarGroup = {
  /** Tells groups apart, also in the stored order. */
  key: string
  name: string
  color?: string
  projects: readonly SidebarProject[]
  /** The sessions that belong to none of the group's projects. */
  sessions: readonly SessionSummary[]
} & ({ kind: 'folder'; folder: WorkspaceFolder } | { kind: 'section'; section: SidebarSection } | { kind: 'others' })

/** A project with its conversations on this computer. */
interface SidebarProject {
  project: ProjectSummary
  sessions: readonly SessionSummary[]
}

/** What an open project holds besides its conversations. */
export interface ProjectContents {
  items: readonly { kind: string; item: ListedItem }[]
  /** Why some of it could not be read. */
  error: ProjectFailure | null
}

export type SidebarRow =
  | { kind: 'group'; key: string; group: SidebarGroup; isOpen: boolean; parentKey?: undefined }
  | ({ kind: 'project'; key: string; isOpen: boolean; parentKey: string } & SidebarProject)
  | ({ kind: 'branch'; key: string; isOpen?: boolean; parentKey: string; isInProject: boolean } & BranchedLine)
  | ({ key: string; parentKey: string; isOpen?: undefined } & (
      | { kind: 'session'; session: SessionSummary; isInProject: boolean }
      | { kind: 'item'; itemKind: string; item: ListedItem; projectId: string }
      | { kind: 'failure'; error: ProjectFailure; project: ProjectSummary }
    ))

interface GroupInput {
  folders: readonly WorkspaceFolder[]
  projects: readonly ProjectSummary[]
  sessions: readonly SessionSummary[]
  sections: readonly SidebarSection[]
  /** The section of each session and project that is in one. */
  assigned: Readonly<Record<string, string>>
  /** The keys of groups as the person has put them. New groups come last. */
  order: readonly string[]
  folderProperties: Readonly<Record<string, FolderProperties>>
}

/** Each project and each session is in one place, sessions newest first. */
export function groupSessions(input: GroupInput): SidebarGroup[] {
  const { folders, sections, assigned, order, folderProperties } = input
  const sectionOf = (id: string) => sections.find((section) => section.id === assigned[id])?.id
  const folderOf = findOnce((path: string) => folders.find((folder) => samePath(folder.path, path)))

  const sessions = input.sessions.toSorted((a, b) => b.updatedAt - a.updatedAt)
  const bySection = Map.groupBy(sessions, ({ id }) => sectionOf(id))
  const free = bySection.get(undefined) ?? []
  const listed = new Set(input.projects.map(({ id }) => id))
  const byProject = Map.groupBy(free, ({ projectId }) =>
    projectId !== undefined && listed.has(projectId) ? projectId : undefined,
  )
  const byFolder = Map.groupBy(byProject.get(undefined) ?? [], ({ projectPath }) => folderOf(projectPath))

  const projects = input.projects.map((project) => ({ project, sessions: byProject.get(project.id) ?? [] }))
  const projectsBySection = Map.groupBy(projects, ({ project }) => sectionOf(project.id))
  const projectsByFolder = Map.groupBy(projectsBySection.get(undefined) ?? [], ({ project: { repoPath } }) =>
    repoPath ? folderOf(repoPath) : undefined,
  )

  const groups: SidebarGroup[] = [
    ...sections.map((section) => ({
      kind: 'section' as const,
      key: sectionKey(section.id),
      name: section.name,
      color: section.color,
      section,
      projects: projectsBySection.get(section.id) ?? [],
      sessions: bySection.get(section.id) ?? [],
    })),
    ...folders.map((folder) => ({
      kind: 'folder' as const,
      key: folderKey(folder.path),
      name: folderProperties[folder.path]?.name ?? folder.name,
      color: folderProperties[folder.path]?.color,
      folder,
      projects: projectsByFolder.get(folder) ?? [],
      sessions: byFolder.get(folder) ?? [],
    })),
  ]
  const placeOf = ({ key }: SidebarGroup) => (order.includes(key) ? order.indexOf(key) : order.length)
  const ordered = groups.toSorted((a, b) => placeOf(a) - placeOf(b))

  // Sessions of folders that are not listed are still shown.
  const others: SidebarGroup = {
    kind: 'others',
    key: 'others',
    name: '',
    projects: projectsByFolder.get(undefined) ?? [],
    sessions: byFolder.get(undefined) ?? [],
  }
  return isEmptyGroup(others) ? ordered : [...ordered, others]
}

export const isEmptyGroup = ({ projects, sessions }: SidebarGroup) => projects.length + sessions.length === 0

/** All sessions of a group, with those of its projects. */
export const sessionsIn = ({ projects, sessions }: SidebarGroup): readonly SessionSummary[] =>
  projects.length === 0 ? sessions : [...projects.flatMap((project) => project.sessions), ...sessions]

interface RowInput {
  closedGroups: ReadonlySet<string>
  /** What the open projects hold, by their ids. */
  contents: ReadonlyMap<string, ProjectContents>
  branches: Branches
  selectedSessionId: string | null
}

/** The lines of the sidebar, one below the other. */
export function listRows(groups: readonly SidebarGroup[], { closedGroups, ...input }: RowInput): SidebarRow[] {
  return groups.flatMap((group): SidebarRow[] => {
    const isOpen = !closedGroups.has(group.key)
    const header: SidebarRow = { kind: 'group', key: group.key, group, isOpen }
    if (!isOpen) return [header]
    return [
      header,
      // Before the conversations, of which there may be hundreds.
      ...(group.kind === 'folder' ? listBranch(input.branches.get(group.folder.path), group.key, false) : []),
      ...group.projects.flatMap((project) => listProjectRows(project, group.key, input)),
      ...group.sessions.map((session) => toSessionRow(session, group.key)),
    ]
  })
}

function listProjectRows(
  { project, sessions }: SidebarProject,
  parentKey: string,
  { contents, branches, selectedSessionId }: Omit<RowInput, 'closedGroups'>,
): SidebarRow[] {
  const projectId = project.id
  const key = projectKey(projectId)
  const content = contents.get(projectId)
  const header: SidebarRow = { kind: 'project', key, project, sessions, isOpen: content !== undefined, parentKey }
  // The open conversation stays in sight also in a closed project.
  const shown = content ? sessions : sessions.filter(({ id }) => id === selectedSessionId)
  const rows: SidebarRow[] = [header, ...shown.map((session) => toSessionRow(session, key, true))]
  if (!content) return rows
  return [
    ...rows,
    // A plan that an agent works on is beside its conversation, whose line stands for both.
    ...content.items
      .filter(({ kind, item: { id } }) => !sessions.some((session) => isShownBy({ kind, id }, session)))
      .map(({ kind, item }): SidebarRow => {
        return { kind: 'item', itemKind: kind, key: itemKey(kind, item.id), item, projectId, parentKey: key }
      }),
    ...listBranch(branches.get(projectId), key, true),
    ...(content.error
      ? [{ kind: 'failure' as const, key: `failure:${projectId}`, error: content.error, project, parentKey: key }]
      : []),
  ]
}

function listBranch(lines: readonly BranchedLine[] = [], top: string, isInProject: boolean): SidebarRow[] {
  return lines.map(({ line, branch }) => {
    const { key, isOpen, parentKey = top } = line
    return { kind: 'branch', key, parentKey, isInProject, line, branch, ...(isOpen !== undefined && { isOpen }) }
  })
}

const toSessionRow = (session: SessionSummary, parentKey: string, isInProject = false): SidebarRow => ({
  kind: 'session',
  key: session.id,
  session,
  isInProject,
  parentKey,
})

export const sectionKey = (sectionId: string): string => `section:${sectionId}`
export const folderKey = (path: string): string => `folder:${path}`
export const projectKey = (projectId: string): string => `project:${projectId}`
const itemKey = (kind: string, id: string): string => `${kind}:${id}`

const isShownBy = (item: Pick<ProjectItem, 'id' | 'kind'>, session: SessionSummary | null): boolean =>
  findTabOfItem(item, session) !== PROJECT_ITEM_TAB

/** The line of what is open beside a conversation. */
export function keyOfItem(item: ProjectItem, session: SessionSummary | null): string {
  return session && isShownBy(item, session) ? session.id : itemKey(item.kind, item.id)
}

/** Null when nothing changes. */
export function reorderKeys(
  keys: readonly string[],
  source: string,
  target: string,
  position: 'before' | 'after',
): string[] | null {
  if (source === target) return null
  const others = keys.filter((key) => key !== source)
  const index = others.indexOf(target)
  return index === -1 ? null : others.toSpliced(position === 'before' ? index : index + 1, 0, source)
}

/** Many sessions share a folder, whose search is long. */
function findOnce<Key, Found>(find: (key: Key) => Found): (key: Key) => Found {
  const known = new Map<Key, Found>()
  return (key) => {
    if (!known.has(key)) known.set(key, find(key))
    return known.get(key)!
  }
}
