import type { ProjectFailure, ProjectSummary } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { ParseKeys } from 'i18next'
import type { LucideIcon } from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'
import type { Workbench } from './workbench.ts'

/** What people open of a project. */
export interface ProjectItem {
  /** The name under which the kind was contributed. */
  kind: string
  projectId: string
  /** For the project itself, its own. */
  id: string
}

export interface ProjectItemKind {
  label: ParseKeys
  icon: LucideIcon
  Panel: ComponentType<Omit<ProjectItem, 'kind'>>
  /** The tab of a session that shows this one already. Then the two are one line of the sidebar. */
  findTab?(id: string, session: SessionSummary): string | undefined
  /** For a kind of which a project has several: they stand below it in the sidebar. */
  list?: ProjectItemList
}

export interface ListedItem {
  id: string
  title: string
}

interface ProjectItemList {
  /** Kinds with a lower one stand higher. 0 unless given. */
  order?: number
  /** Followed while its project is open there. */
  of(project: ProjectSummary): ProjectItemReading
  /** Draws a `ProjectItemLine`. */
  Line(props: ProjectItemLineState<ListedItem>): ReactNode
  rename(projectId: string, id: string, title: string): Promise<unknown>
  /** Says how many go with a deleted project. */
  count: ParseKeys
  /** Makes a new one and opens it, from the project's menu. */
  create: { label: ParseKeys; icon: LucideIcon; run(workbench: Workbench, projectId: string): Promise<unknown> }
}

interface ProjectItemReading {
  readonly current: readonly ListedItem[] | undefined
  /** Why there is nothing to show. */
  readonly failure: ProjectFailure | null
  subscribe(listener: () => void): () => void
  reload(): Promise<unknown>
}

export interface ProjectItemLineState<Item extends ListedItem> {
  projectId: string
  item: Item
  rowKey: string
  isSelected: boolean
  isTabStop: boolean
  /** The same functions as long as the sidebar is there. */
  actions: ProjectItemActions
}

export interface ProjectItemActions {
  open(projectId: string, id: string): void
  rename(projectId: string, id: string, title: string): Promise<void>
  /** Asks for the title first. */
  askTitle(projectId: string, item: ListedItem): Promise<void>
}
