import type { PermissionCode } from '@loomdesk/access'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { createContext, useContext, type ComponentType } from 'react'
import type { PromptOptions } from '../components/ui/index.ts'
import type { ProjectItem } from './projectItems.ts'
import type { ViewName, Views } from './views.ts'

/** What contributed code can do with the window. The functions stay the same as long as the window lives. */
export interface Workbench {
  now(): Circumstances
  openSession(sessionId: string): void
  /** In that folder, for that project and with the conversation of that session, when they are given. */
  openNewSession(folder?: string, projectId?: string, continues?: string): void
  /** Shows the session that has come of a draft in its place. False when the person has left the draft for something else. */
  replaceDraft(sessionId: string, openedAt: number | undefined): boolean
  /** Lies over the session, which is there again when the view is closed. */
  openView<Name extends ViewName>(name: Name, params: Views[Name]): void
  closeView(): void
  /**
   * Shows it beside the last conversation of its project, or where the first one begins. A plan stands beside the one that
   * works on it.
   */
  openProjectItem(item: ProjectItem): void
  closeProjectItem(): void
  /** Shows a dialog of the window, which stays whatever closes meanwhile. */
  openDialog<Props extends object>(Dialog: ComponentType<Props & DialogProps>, props: Props): void
  /** Asks the person for a text. Null when they cancel. */
  ask(options: PromptOptions): Promise<string | null>
  /** Shows a tab beside the session on screen. The focus stays where it is. */
  openPanel(tab: string): void
  /** Opens it with the tab that it had for the session. */
  togglePanel(): void
  toggleSidebar(): void
  toggleArchived(): void
}

/** What a dialog gets besides its own properties. */
export interface DialogProps {
  onClose(): void
}

/** What holds right now: who the person is, and what the window shows. */
export interface Circumstances {
  /** What the person's role in the active organisation allows. Empty until it is known. */
  permissions: readonly PermissionCode[]
  /** The account is one of a service outside, not the application's own. */
  hasAccountService: boolean
  isPhone: boolean
  /** Only the work is on the screen. */
  isFocusMode: boolean
  isSidebarOpen: boolean
  /** Another column has the place of the sidebar, such as that of the settings. */
  isSidebarReplaced: boolean
  /** The sidebar lists the archived sessions. */
  showsArchived: boolean
  /** The session on screen has a panel beside it. */
  isPanelOpen: boolean
  /** The session that the person sees. */
  session: SessionSummary | null
  /** What is open of the session's project. */
  projectItem: ProjectItem | null
  /** The panel shows it, and not another tab. */
  isProjectItemInFront: boolean
}

const noCircumstances: Circumstances = {
  permissions: [],
  hasAccountService: false,
  isPhone: false,
  isFocusMode: false,
  isSidebarOpen: true,
  isSidebarReplaced: false,
  showsArchived: false,
  isPanelOpen: false,
  session: null,
  projectItem: null,
  isProjectItemInFront: false,
}

export const CircumstancesContext = createContext(noCircumstances)
export const WorkbenchContext = createContext<Workbench | null>(null)

export function useWorkbench(): Workbench {
  const workbench = useContext(WorkbenchContext)
  if (!workbench) throw new Error('useWorkbench must be used inside the workspace')
  return workbench
}
