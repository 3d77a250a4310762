import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { FolderProperties, SidebarSection } from '@loomdesk/ipc/areas/workspace'
import { samePath } from '../../components/folders/index.ts'

/** A group of sessions: a folder, a section that the person made, or what is in neither. */
export type SidebarGroup = {
  /** Tells groups apart, also in the stored order. */
  key: string
  name: string
  color?: string
  sessions: readonly SessionSummary[]
} & ({ kind: 'folder'; folder: WorkspaceFolder } | { kind: 'section'; section: SidebarSection } | { kind: 'others' })

export type SidebarRow =
  | { kind: 'group'; key: string; group: SidebarGroup; isOpen: boolean; parentKey?: undefined }
  | { kind: 'session'; key: string; session: SessionSummary; parentKey: string; isOpen?: undefined }

interface GroupInput {
  folders: readonly WorkspaceFolder[]
  sessions: readonly SessionSummary[]
  sections: readonly SidebarSection[]
  /** The section of each session that is in one. */
  assigned: Readonly<Record<string, string>>
  /** The keys of groups as the person has put them. New groups come last. */
  order: readonly string[]
  folderProperties: Readonly<Record<string, FolderProperties>>
}

/** Each session is in exactly one group, newest first. */
export function groupSessions({ folders, sections, assigned, order, folderProperties, ...rest }: GroupInput) {
  const sessions = rest.sessions.toSorted((a, b) => b.updatedAt - a.updatedAt)
  const bySection = Map.groupBy(sessions, ({ id }) => sections.find((section) => section.id === assigned[id])?.id)
  const loose = bySection.get(undefined) ?? []
  const folderOf = new Map<string, WorkspaceFolder | undefined>()
  const byFolder = Map.groupBy(loose, ({ projectPath }) => {
    if (!folderOf.has(projectPath)) {
      folderOf.set(
        projectPath,
        folders.find(({ path }) => samePath(path, projectPath)),
      )
    }
    return folderOf.get(projectPath)
  })

  const groups: SidebarGroup[] = [
    ...sections.map((section) => ({
      kind: 'section' as const,
      key: `section:${section.id}`,
      name: section.name,
      color: section.color,
      section,
      sessions: bySection.get(section.id) ?? [],
    })),
    ...folders.map((folder) => ({
      kind: 'folder' as const,
      key: `folder:${folder.path}`,
      name: folderProperties[folder.path]?.name ?? folder.name,
      color: folderProperties[folder.path]?.color,
      folder,
      sessions: byFolder.get(folder) ?? [],
    })),
  ]
  const placeOf = ({ key }: SidebarGroup) => (order.includes(key) ? order.indexOf(key) : order.length)
  const ordered = groups.toSorted((a, b) => placeOf(a) - placeOf(b))

  // A session whose folder is not in the list must not vanish with it.
  const others = byFolder.get(undefined)
  return others ? [...ordered, { kind: 'others' as const, key: 'others', name: '', sessions: others }] : ordered
}

/** The lines of the sidebar, one below the other. */
export function listRows(groups: readonly SidebarGroup[], closed: ReadonlySet<string>): SidebarRow[] {
  return groups.flatMap((group): SidebarRow[] => {
    const isOpen = !closed.has(group.key)
    const header: SidebarRow = { kind: 'group', key: group.key, group, isOpen }
    if (!isOpen) return [header]
    const rows = group.sessions.map((session): SidebarRow => {
      return { kind: 'session', key: session.id, session, parentKey: group.key }
    })
    return [header, ...rows]
  })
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
