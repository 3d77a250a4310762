/*
 * Brings navigation, panel, sidebar and dialog together into one picture of the window and one
 * workbench that acts on it. Each drawing first derives what is visible from the navigation and
 * the panel, then gathers it in `now`, on which the workbench's actions rely. The ways of the
 * navigation are passed on as they are, while actions that touch several parts at once, such as
 * panel and sidebar, are defined here.
 */
import { useMemo, useState, type ComponentType } from 'react'
import type { PromptOptions } from '../components/ui/index.ts'
import { contributed, type Circumstances, type DialogProps, type View, type Workbench } from '../contributions/index.ts'
import { useAuth, usePermissions } from '../components/account/index.ts'
import { useAppActions } from '../components/sessions/index.ts'
import { newId } from '../store/index.ts'
import { hasRoomForPanel, useIsPhone } from '../contributions/useIsPhone.ts'
import { toggleDocumentFullscreen, useIsFocusMode } from './focusMode.ts'
import { readPersistedLayout, writePersistedLayout } from './layoutStorage.ts'
import { findItemKind, findTabOfItem, PROJECT_ITEM_TAB, usePanel } from './panelTabs.ts'
import { useNavigation, type Draft } from './useNavigation.ts'
import { useStableHandlers } from './useStableHandlers.ts'

/** A dialog on screen, with its properties. */
interface OpenDialog {
  /** Different each time, so that a dialog begins anew when it is opened again. */
  id: string
  Dialog: ComponentType<DialogProps>
  props: DialogProps
}

/** What the window shows, and all that can be done with it. */
export function useFrame(ask: (options: PromptOptions) => Promise<string | null>) {
  const isPhone = useIsPhone()
  const isFocusMode = useIsFocusMode()
  const { status } = useAuth()
  const permissions = usePermissions()
  const navigation = useNavigation()
  const [isSidebarHidden, setSidebarHidden] = useState(readPersistedLayout().isSidebarHidden === true)
  const [showsArchived, setShowsArchived] = useState(false)
  const { getState } = useAppActions()
  // Looks the session up in the list as it is at the time of the call, so the window need not
  // follow the whole list.
  const panel = usePanel((sessionId) => getState().sessions.some(({ id }) => id === sessionId))
  const [dialog, setDialog] = useState<OpenDialog>()

  const {
    selected,
    draft,
    view: openView,
    projectItem: openItem,
    changeProjectItem,
    isSheetOpen,
    setSheetOpen,
    ...ways
  } = navigation
  const view = openView && { ...openView, ...viewOf(openView.name) }
  // A view with a page takes the place of session and project item alike. One with only a column
  // leaves both and replaces just the sidebar.
  const session = view?.Page ? null : selected
  const hasSidebar = !isPhone && !isSidebarHidden && !isFocusMode
  const isSidebarOpen = hasSidebar || isSheetOpen
  const isSidebarReplaced = !isPhone && view?.Column !== undefined
  // An item whose kind nobody contributes counts as not there, so nothing below has to deal with
  // an unknown kind.
  const projectItem = !view?.Page && openItem && findItemKind(openItem.item) ? openItem.item : null
  const isItemInFront = projectItem !== null && openItem!.isInFront
  const sessionTab = session ? panel.openTabOf(session.id) : undefined
  const itemTab = projectItem && !openItem!.isHidden ? findTabOfItem(projectItem, session) : undefined
  // The item in front decides alone. If it is hidden, `itemTab` is undefined and the panel counts
  // as closed, even when the session has an open tab.
  const openTab = isItemInFront ? itemTab : sessionTab
  const isPanelOpen = openTab !== undefined
  const isProjectItemInFront = isItemInFront && isPanelOpen
  const hasAccountService = status?.local !== true

  // Remains the same object until one of these values changes. A new field has to be added to the
  // list of dependencies as well, or it goes stale.
  const now = useMemo(
    (): Circumstances => ({
      permissions,
      hasAccountService,
      isPhone,
      isFocusMode,
      isSidebarOpen,
      isSidebarReplaced,
      showsArchived,
      isPanelOpen,
      session,
      projectItem,
      isProjectItemInFront,
    }),
    [
      permissions,
      hasAccountService,
      isPhone,
      isFocusMode,
      isSidebarOpen,
      isSidebarReplaced,
      showsArchived,
      isPanelOpen,
      session,
      projectItem,
      isProjectItemInFront,
    ],
  )
  const togglePanel = () => {
    setSheetOpen(false)
    // An item in front is only marked as hidden, so the next call brings it back. With neither
    // item nor session, just the sheet closes.
    if (isItemInFront) changeProjectItem({ isHidden: !openItem!.isHidden })
    else if (session) panel.toggle(session, now)
  }
  const workbench = useStableHandlers<Workbench>({
    ...ways,
    now: () => now,
    ask,
    openDialog(Dialog, props) {
      const id = newId()
      // The dialog may call this after the person has closed it and opened another one.
      const onClose = () => setDialog((open) => (open?.id === id ? undefined : open))
      // `onClose` comes last, so it wins over one in the given properties.
      setDialog({ id, Dialog: Dialog as ComponentType<DialogProps>, props: { ...props, onClose } })
    },
    openPanel(tab) {
      // The panel of a phone would lie over the sidebar.
      setSheetOpen(false)
      // Another tab puts the item behind it without closing it. With no item shown, this changes
      // nothing.
      changeProjectItem({ isInFront: tab === PROJECT_ITEM_TAB, isHidden: false })
      if (session && tab !== PROJECT_ITEM_TAB) panel.open(session.id, tab)
    },
    togglePanel,
    toggleSidebar() {
      if (isPhone) {
        setSheetOpen(!isSheetOpen)
      } else {
        // The sidebar has no place there.
        if (isFocusMode) void toggleDocumentFullscreen(document)
        // Nobody sees it below the panel of a narrow window.
        const isCovered = isPanelOpen && !hasRoomForPanel()
        if (isCovered) togglePanel()
        // With the sidebar on but covered by the panel, `hasSidebar` and `isCovered` are both
        // true, so this is false: the panel closes and the sidebar stays. Uncovered, the same
        // sidebar gives true and is hidden.
        const isHidden = hasSidebar && !isCovered
        setSidebarHidden(isHidden)
        writePersistedLayout({ isSidebarHidden: isHidden })
      }
    },
    toggleArchived: () => setShowsArchived(!showsArchived),
  })
  const { remember: rememberPanel } = useStableHandlers({ remember: panel.remember })
  return {
    workbench,
    rememberPanel,
    now,
    view,
    openTab,
    Session: viewOf('session').Page as View<{ sessionId: string }>['Page'],
    NewSession: viewOf('newSession').Page as View<Partial<Draft>>['Page'],
    draft,
    /** Null where a new one begins. */
    selected,
    hasSidebar,
    isSheetOpen,
    setSheetOpen,
    dialog,
  }
}

export type Frame = ReturnType<typeof useFrame>

/** A contributed view. Empty when its subject is not there. */
function viewOf(name: string): View<object> {
  // The first contribution with a view of this name wins. If there is none, this is undefined in
  // spite of the type, hence the `?.` below.
  const found = contributed().find(({ views }) => views && name in views)?.views as Record<string, View<object>>
  return found?.[name] ?? {}
}
