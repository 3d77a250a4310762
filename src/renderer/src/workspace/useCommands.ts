/*
 * Gathers the state that the commands depend on, such as theme, language, sign-in and sidebar, and
 * describes the commands from it at each drawing. The same list goes to `useShortcuts` and back to
 * the caller, so keys and screen work with the same commands. The state that the commands switch
 * is returned beside them.
 */
import { useState } from 'react'
import { tellFailure, useTheme } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { useAuth } from '../components/account/index.ts'
import { useLanguage } from '../store/index.ts'
import { describeCommands } from './commands.ts'
import { toggleDocumentFullscreen, useIsFocusMode } from './focusMode.ts'
import { readPersistedLayout, writePersistedLayout } from './layoutStorage.ts'
import { useIsPhone } from './useIsPhone.ts'
import type { Navigation } from './useNavigation.ts'
import { useShortcuts } from './useShortcuts.ts'
import { useWorkspaceKeybindings } from './useWorkspaceKeybindings.ts'

/** The commands of the window with their shortcuts, and what they have switched on and off. */
export function useCommands(navigation: Navigation) {
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  const isFocusMode = useIsFocusMode()
  const { theme, setAppearance } = useTheme()
  const [language, setLanguage] = useLanguage()
  const { keybindings } = useWorkspaceKeybindings()
  const { status, signOut } = useAuth()
  const [isSidebarHidden, setSidebarHidden] = useState(readPersistedLayout().isSidebarHidden === true)
  const [showsArchived, setShowsArchived] = useState(false)
  // One state for both dialogs, so opening one replaces the other.
  const [dialog, setDialog] = useState<'palette' | 'addFolder' | null>(null)

  // The person's choice is only one of three conditions. A phone or focus mode takes the sidebar
  // away without changing that choice.
  const hasSidebar = !isPhone && !isSidebarHidden && !isFocusMode
  const toggleSidebar = () => {
    if (isPhone) {
      navigation.setSheetOpen(!navigation.isSheetOpen)
    } else {
      // What is on screen now becomes the new value of "hidden": a visible sidebar gives true. In
      // focus mode `hasSidebar` is false, so false is stored and the sidebar is there when that
      // mode ends.
      setSidebarHidden(hasSidebar)
      writePersistedLayout({ isSidebarHidden: hasSidebar })
    }
  }
  const commands = describeCommands(
    {
      isPhone,
      isSidebarOpen: hasSidebar || navigation.isSheetOpen,
      isFocusMode,
      showsArchived,
      theme,
      language,
      canSignOut: status?.local !== true,
      openNewSession: () => navigation.openNewSession(),
      openPalette: () => setDialog('palette'),
      // Named, the section stays when the window gets as narrow as a phone, with all that was typed in it.
      openSettings: () => navigation.openSettings(isPhone ? undefined : 'providers'),
      addFolder: () => setDialog('addFolder'),
      toggleSidebar,
      toggleFocusMode: () => void toggleDocumentFullscreen(document),
      // Unlike the sidebar, this is not written to the layout, so archived entries are hidden
      // again at the next start.
      toggleArchived: () => setShowsArchived(!showsArchived),
      setTheme: (theme) => setAppearance({ theme }),
      setLanguage,
      signOut: () => void tellFailure(signOut(), t('account.signOutFailed')),
    },
    keybindings,
    t,
  )
  useShortcuts(commands, keybindings)
  return { commands, isPhone, isFocusMode, hasSidebar, showsArchived, dialog, closeDialog: () => setDialog(null) }
}
