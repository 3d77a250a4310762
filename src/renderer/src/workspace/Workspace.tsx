import { ArrowLeft } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { IconButton, Sheet, Spinner, usePromptModal, useTheme } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'
import {
  useAppActions,
  useAuth,
  useFolders,
  useLanguage,
  useSelectedSession,
  useSessionsError,
  useSessionsLoaded,
} from '../store/index.ts'
import { AppShell } from './AppShell.tsx'
import { CommandIconButton } from './CommandControls.tsx'
import { describeCommands, type Commands } from './commands.ts'
import { FolderBrowser } from './FolderBrowser.tsx'
import { toggleDocumentFullscreen, useIsFocusMode } from './focusMode.ts'
import { readPersistedLayout, writePersistedLayout } from './layoutStorage.ts'
import { PanelCard } from './PanelCard.tsx'
import { RenderErrorBoundary } from './RenderErrorBoundary.tsx'
import { SessionHeader } from './SessionHeader.tsx'
import { SessionSidebar } from './sidebar/SessionSidebar.tsx'
import { useIsPhone } from './useIsPhone.ts'
import { useRescuedFocus } from './useRescuedFocus.ts'
import { AskContext } from './useSessionCommands.ts'
import { useShortcuts } from './useShortcuts.ts'
import { useStableHandlers } from './useStableHandlers.ts'
import { useWorkspaceKeybindings } from './useWorkspaceKeybindings.ts'
import type { WorkspaceViews } from './views.ts'
import { WorkspacePalette } from './WorkspacePalette.tsx'

/** What the person sees in the centre. Without a selected session, "session" is the place where the first one begins. */
type Center = { kind: 'session' } | { kind: 'draft'; folder?: string; openedAt: number }

/** Shown when the settings are opened without a wish. */
const firstSettingsSection = 'providers'

/** The whole window: the sidebar beside one view at a time. */
export function Workspace({ views }: { views: WorkspaceViews }) {
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  const isFocusMode = useIsFocusMode()
  const { theme, setAppearance } = useTheme()
  const [language, setLanguage] = useLanguage()
  const { keybindings } = useWorkspaceKeybindings()
  const { status, signOut } = useAuth()
  const { select } = useAppActions()
  const folders = useFolders()
  const session = useSelectedSession()
  const { ask, modal } = usePromptModal(null)

  const [center, setCenter] = useState<Center>({ kind: 'session' })
  /** Lies over the centre, which is there again afterwards. Without a section, a phone shows the list of them. */
  const [settings, setSettings] = useState<{ section?: string }>()
  const [isSheetOpen, setSheetOpen] = useState(false)
  const [isSidebarHidden, setSidebarHidden] = useState(readPersistedLayout().isSidebarHidden === true)
  const [showsArchived, setShowsArchived] = useState(false)
  const [isPaletteOpen, setPaletteOpen] = useState(false)
  const [isAddingFolder, setAddingFolder] = useState(false)

  const show = (next: Center) => {
    setCenter(next)
    setSettings(undefined)
    setSheetOpen(false)
  }
  const { openSession, openNewSession, openSettings } = useStableHandlers({
    openSession(sessionId: string) {
      select(sessionId)
      show({ kind: 'session' })
    },
    openNewSession(folder?: string) {
      show({ kind: 'draft', folder, openedAt: performance.now() })
    },
    openSettings(section?: string) {
      setSettings({ section })
      setSheetOpen(false)
    },
  })

  const hasSidebar = !isPhone && !isSidebarHidden && !isFocusMode
  const commands = describeCommands(
    {
      isPhone,
      isSidebarOpen: hasSidebar || isSheetOpen,
      isFocusMode,
      showsArchived,
      theme,
      language,
      canSignOut: status?.local !== true,
      openNewSession: () => openNewSession(),
      openPalette: () => setPaletteOpen(true),
      openSettings: () => openSettings(),
      addFolder: () => setAddingFolder(true),
      toggleSidebar() {
        if (isPhone) {
          setSheetOpen(!isSheetOpen)
        } else {
          setSidebarHidden(hasSidebar)
          writePersistedLayout({ isSidebarHidden: hasSidebar })
        }
      },
      toggleFocusMode: () => void toggleDocumentFullscreen(document),
      toggleArchived: () => setShowsArchived(!showsArchived),
      setTheme: (theme) => setAppearance({ theme }),
      setLanguage,
      signOut: () => void signOut(),
    },
    keybindings,
    t,
  )
  useShortcuts(commands, keybindings)

  const isDraft = center.kind === 'draft' || !session
  const shownSession = settings || isDraft ? null : session
  useEffect(() => {
    document.title = shownSession ? `${shownSession.title} – LoomDesk` : 'LoomDesk'
  }, [shownSession])
  const area = useRescuedFocus(settings ? 'settings' : 'sessions')

  const sidebar = (
    <SessionSidebar
      commands={commands}
      showsArchived={showsArchived}
      isSessionOpen={shownSession !== null}
      onSelectSession={openSession}
      onNewSession={openNewSession}
    />
  )
  const settingsSidebar = settings && (
    <views.SettingsSidebar
      section={settings.section ?? firstSettingsSection}
      onSectionChange={(section) => setSettings({ section })}
      onBack={() => setSettings(undefined)}
    />
  )
  const wayBack = !hasSidebar && !settings && (
    <>
      <CommandIconButton command={(isFocusMode && commands.focusMode) || commands.sidebar} />
      <CommandIconButton command={commands.newSession} />
    </>
  )

  let page: ReactNode
  if (settings && isPhone && !settings.section) {
    page = settingsSidebar
  } else if (settings) {
    const section = settings.section ?? firstSettingsSection
    page = (
      <PanelCard
        header={
          <>
            {isPhone && <IconButton icon={ArrowLeft} label={t('common.back')} onClick={() => setSettings({})} />}
            <h1 className="truncate px-2 font-semibold">{commands.settings.label}</h1>
          </>
        }
      >
        <views.Settings section={section} onSectionChange={(next) => setSettings({ section: next })} />
      </PanelCard>
    )
  } else if (isDraft) {
    const draft = center.kind === 'draft' ? center : undefined
    page = (
      <PanelCard header={wayBack}>
        <FirstList>
          <views.Draft
            key={draft?.openedAt}
            folder={draft?.folder}
            onCreated={openSession}
            onOpenSettings={openSettings}
          />
        </FirstList>
      </PanelCard>
    )
  } else {
    page = (
      <PanelCard
        header={
          <>
            {wayBack}
            <SessionHeader session={session} settings={commands.settings} MenuItems={views.SessionMenuItems} />
          </>
        }
        className="[&>header]:border-b [&>header]:border-border"
      >
        <views.Session sessionId={session.id} onNewSession={openNewSession} onOpenSettings={openSettings} />
      </PanelCard>
    )
  }

  return (
    <AskContext value={ask}>
      <div ref={area} className="h-dvh">
        <AppShell
          sidebar={
            isPhone
              ? undefined
              : (settingsSidebar ?? (hasSidebar && <SidebarPanel commands={commands}>{sidebar}</SidebarPanel>))
          }
        >
          <main className="h-full">
            <RenderErrorBoundary key={settings ? 'settings' : (shownSession?.id ?? 'draft')}>
              {page}
            </RenderErrorBoundary>
          </main>
        </AppShell>
      </div>
      {isPhone && (
        <Sheet open={isSheetOpen} onOpenChange={setSheetOpen} title="LoomDesk" side="left">
          {sidebar}
        </Sheet>
      )}
      <WorkspacePalette
        open={isPaletteOpen}
        onOpenChange={setPaletteOpen}
        commands={commands}
        openedSession={shownSession}
        onSelectSession={openSession}
      />
      <FolderBrowser open={isAddingFolder} onOpenChange={setAddingFolder} onSelect={folders.add} />
      {modal}
    </AskContext>
  )
}

function SidebarPanel({ commands, children }: { commands: Commands; children: ReactNode }) {
  return (
    <PanelCard
      header={
        <>
          <h2 className="min-w-0 flex-1 truncate px-2 font-semibold">LoomDesk</h2>
          <CommandIconButton command={commands.sidebar} />
        </>
      }
    >
      {children}
    </PanelCard>
  )
}

/** Holds back what stands where there is no session, until it is known that there is none. */
function FirstList({ children }: { children: ReactNode }) {
  const isLoaded = useSessionsLoaded()
  const error = useSessionsError()
  if (isLoaded || error !== null) return children
  return (
    <div className="grid h-full place-items-center">
      <Spinner />
    </div>
  )
}
