import type { ComponentType } from 'react'

/** What stands in the centre of the workspace, below the strip with the title. Each view fills its height and scrolls by itself. */
export interface WorkspaceViews {
  Session: ComponentType<SessionViewProps>
  /** What the menu of the open session offers besides what can be done with any. */
  SessionMenuItems: ComponentType
  Draft: ComponentType<DraftViewProps>
  /** The page of one section of the settings. */
  Settings: ComponentType<SettingsViewProps>
  /** Stands in the place of the sidebar while the settings are open; on a phone it is their first page. */
  SettingsSidebar: ComponentType<SettingsSidebarProps>
}

export interface SessionViewProps {
  sessionId: string
  /** Begins a new session, in the same folder when one is given. */
  onNewSession(folder?: string): void
  onOpenSettings(section?: string): void
}

export interface DraftViewProps {
  /** The folder from whose row the person began. */
  folder?: string
  /** The session exists. It takes the place of the draft. */
  onCreated(sessionId: string): void
  onOpenSettings(section?: string): void
}

export interface SettingsViewProps {
  section: string
  onSectionChange(section: string): void
}

export interface SettingsSidebarProps extends Pick<SettingsViewProps, 'onSectionChange'> {
  /** Absent on a phone, where none is open yet. */
  section: string | undefined
  onBack(): void
}
