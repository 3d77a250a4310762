/*
 * Builds tables of commands, one for the window and one for a single session. Each entry joins a
 * translated label and an icon with a call into the host that does the work. No state is kept
 * here: labels, icons and the values to switch to are worked out from what is passed in, so a
 * table has to be built again when that changes.
 */
import {
  Archive,
  ArchiveRestore,
  FolderPlus,
  Languages,
  LogOut,
  Maximize2,
  Minimize2,
  Moon,
  PanelLeft,
  Pencil,
  Search,
  Settings,
  SquarePen,
  Sun,
  Trash2,
  type LucideIcon,
} from 'lucide-react'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { TFunction } from 'i18next'
import type { Theme } from '../components/ui/index.ts'
import type { Language } from '../i18n/index.ts'
import { isMac } from '../ipc/index.ts'
import { formatKeybinding, type WorkspaceKeybindingId, type WorkspaceKeybindings } from './keybindings.ts'

/** Something that a person can have done. Menus, buttons, shortcuts and the palette all show the same one. */
export interface Command {
  label: string
  icon: LucideIcon
  /** As people write it. */
  shortcut?: string
  /** It takes something away for good. */
  danger?: boolean
  /**
   * Takes no arguments: whatever it acts on is bound when the table is built.
   */
  run(): void
}

/** What the commands of the window know and do. */
export interface CommandHost {
  /**
   * On a phone there is no focusMode command, whatever the browser allows.
   */
  isPhone: boolean
  isSidebarOpen: boolean
  isFocusMode: boolean
  showsArchived: boolean
  theme: Theme
  language: Language
  /** The account belongs to a service outside. */
  canSignOut: boolean
  openNewSession(): void
  openPalette(): void
  openSettings(): void
  addFolder(): void
  toggleSidebar(): void
  toggleFocusMode(): void
  toggleArchived(): void
  setTheme(theme: Theme): void
  setLanguage(language: Language): void
  signOut(): void
}

/**
 * Derived from the function, so the keys are exact and only focusMode and signOut have to be
 * checked for undefined before use.
 */
export type Commands = ReturnType<typeof describeCommands>

/** The commands of the window. One that cannot be used now is undefined. */
export function describeCommands(host: CommandHost, keybindings: WorkspaceKeybindings, t: TFunction) {
  // An empty text becomes undefined, so a command without keys has no shortcut instead of a blank
  // one.
  const shortcutOf = (id: WorkspaceKeybindingId) => formatKeybinding(keybindings[id], isMac) || undefined
  const { isPhone, isSidebarOpen, isFocusMode, showsArchived, theme, language } = host
  // Several host functions are handed over as they are, detached from the host, so they must not
  // rely on `this`. Labels of switches name what a run does next: with the sidebar open, the label
  // is the one for hiding it.
  return {
    newSession: { label: t('command.newSession'), icon: SquarePen, run: host.openNewSession },
    commandPalette: {
      label: t('command.search'),
      icon: Search,
      shortcut: shortcutOf('commandPalette'),
      run: host.openPalette,
    },
    settings: {
      label: t('command.settings'),
      icon: Settings,
      shortcut: shortcutOf('settings'),
      run: host.openSettings,
    },
    addFolder: { label: t('command.addFolder'), icon: FolderPlus, run: host.addFolder },
    archived: {
      label: showsArchived ? t('command.showActive') : t('command.showArchived'),
      icon: Archive,
      run: host.toggleArchived,
    },
    sidebar: {
      label: isSidebarOpen ? t('command.hideSidebar') : t('command.showSidebar'),
      icon: PanelLeft,
      run: host.toggleSidebar,
    },
    focusMode:
      !isPhone && document.fullscreenEnabled
        ? {
            label: isFocusMode ? t('command.leaveFocusMode') : t('command.focusMode'),
            icon: isFocusMode ? Minimize2 : Maximize2,
            shortcut: shortcutOf('focusMode'),
            run: host.toggleFocusMode,
          }
        : undefined,
    theme: {
      label: theme === 'dark' ? t('command.lightTheme') : t('command.darkTheme'),
      icon: theme === 'dark' ? Sun : Moon,
      // The target is fixed when the table is built. A table built under the dark theme sets
      // light, even if it is run twice.
      run: () => host.setTheme(theme === 'dark' ? 'light' : 'dark'),
    },
    language: {
      label: t('command.otherLanguage'),
      icon: Languages,
      // Goes back and forth between two languages: "en" leads to "es", and "es" leads to "en".
      run: () => host.setLanguage(language === 'en' ? 'es' : 'en'),
    },
    signOut: host.canSignOut ? { label: t('command.signOut'), icon: LogOut, run: host.signOut } : undefined,
  } satisfies Record<string, Command | undefined>
}

/** What the commands of a session do. */
export interface SessionCommandHost {
  rename(session: SessionSummary): void
  /**
   * `archived` is the state wanted, not the present one: restoring an archived session passes
   * false.
   */
  setArchived(session: SessionSummary, archived: boolean): void
  remove(session: SessionSummary): void
}

/**
 * Every entry is present here, unlike in the window's table. The session is captured as given, so
 * a table built from an older summary would also switch from its older `archived` value.
 */
export function describeSessionCommands(host: SessionCommandHost, session: SessionSummary, t: TFunction) {
  const { archived } = session
  return {
    rename: { label: t('command.renameSession'), icon: Pencil, run: () => host.rename(session) },
    archive: {
      label: archived ? t('command.restoreSession') : t('command.archiveSession'),
      icon: archived ? ArchiveRestore : Archive,
      run: () => host.setArchived(session, !archived),
    },
    remove: { label: t('command.deleteSession'), icon: Trash2, danger: true, run: () => host.remove(session) },
  } satisfies Record<string, Command>
}
