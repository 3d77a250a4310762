import type { ReactNode } from 'react'
import type { Store } from '../store/index.ts'
import type { Workbench } from './workbench.ts'

/** What a branch can stand below: a folder of the sidebar, or a project. */
export type BranchPlace = { folder: string; projectId?: undefined } | { projectId: string; folder?: undefined }

/** Lines of a subject's own below folders and projects, such as the documents there. */
export interface SidebarBranch {
  /** From top to bottom, as the person has opened them. Followed while the folder or the project is open. */
  of(place: BranchPlace): Pick<Store<readonly BranchLine[]>, 'getState' | 'subscribe'>
  Line(props: BranchLineState<BranchLine>): ReactNode
}

/** The keys of the keyboard do the same with it as with the sidebar's other lines. */
export interface BranchLine {
  /** Tells it from all others of the sidebar. */
  key: string
  /** The key of what it lies in, unless it is at the top of the branch. */
  parentKey?: string
  /** For one that holds others. */
  isOpen?: boolean
  toggle?(): void
  /** Asks for another name. */
  rename?(workbench: Workbench): void
}

export interface BranchLineState<Line extends BranchLine> {
  line: Line
  /** The line belongs to a project, where it stands deeper. */
  isInProject: boolean
  isTabStop: boolean
}
