import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useEffect, useMemo, useState } from 'react'
import { useAuth, useOrganizationId } from '../components/account/index.ts'
import { useFolders } from '../components/folders/index.ts'
import { RenderErrorBoundary, Sheet, usePromptModal } from '../components/ui/index.ts'
import { CircumstancesContext } from '../contributions/index.ts'
import { AppShell } from './AppShell.tsx'
import { CenterPage, SettingsCenter } from './CenterPage.tsx'
import { CommandIconButton } from './CommandControls.tsx'
import { DeleteSessionModal } from './DeleteSessionModal.tsx'
import { FolderBrowser } from './FolderBrowser.tsx'
import { PanelCard } from './PanelCard.tsx'
import { SessionSidebar } from './sidebar/SessionSidebar.tsx'
import { useCommands } from './useCommands.ts'
import { useNavigation } from './useNavigation.ts'
import { useRescuedFocus } from './useRescuedFocus.ts'
import { AskContext, DeleteContext } from './useSessionCommands.ts'
import type { WorkspaceViews } from './views.ts'
import { WorkspacePalette } from './WorkspacePalette.tsx'

/** The whole window: the sidebar beside one view at a time. */
export function Workspace({ views }: { views: WorkspaceViews }) {
  const navigation = useNavigation()
  const { commands, isPhone, isFocusMode, hasSidebar, showsArchived, dialog, closeDialog } = useCommands(navigation)
  const { session, settings, openSession } = navigation
  const folders = useFolders()
  const { status } = useAuth()
  const { role } = useOrganizationId()
  const circumstances = useMemo(() => ({ role, hasAccountService: status?.local !== true }), [role, status?.local])
  const { ask, modal } = usePromptModal(null)
  const [sessionToDelete, setSessionToDelete] = useState<SessionSummary>()
  const area = useRescuedFocus(settings ? 'settings' : 'sessions')
  useEffect(() => {
    document.title = session ? `${session.title} – LoomDesk` : 'LoomDesk'
  }, [session])

  const sidebar = (
    <SessionSidebar
      commands={commands}
      showsArchived={showsArchived}
      isSessionOpen={session !== null}
      onSelectSession={openSession}
      onNewSession={navigation.openNewSession}
    />
  )
  const sidebarPanel = hasSidebar && (
    <PanelCard
      header={
        <>
          <h2 className="min-w-0 flex-1 truncate px-2 font-semibold">LoomDesk</h2>
          <CommandIconButton command={commands.sidebar} />
        </>
      }
    >
      {sidebar}
    </PanelCard>
  )
  const wayBack = !hasSidebar && (
    <>
      <CommandIconButton command={(isFocusMode && commands.focusMode) || commands.sidebar} />
      <CommandIconButton command={commands.newSession} />
    </>
  )

  const section = settings?.section ?? 'providers'
  const settingsSidebar = settings && (
    <views.SettingsSidebar
      section={isPhone ? undefined : section}
      onSectionChange={navigation.openSettings}
      onBack={navigation.closeSettings}
    />
  )
  const settingsPage = settings && (
    <SettingsCenter {...{ views, navigation, commands, section }} hasBackButton={isPhone} />
  )

  return (
    <CircumstancesContext value={circumstances}>
      <AskContext value={ask}>
        <DeleteContext value={setSessionToDelete}>
          <div ref={area} className="h-dvh">
            <AppShell sidebar={!isPhone && (settingsSidebar ?? sidebarPanel)}>
              <main className="h-full">
                {/* A view that cannot be drawn leaves the way to the others. */}
                <RenderErrorBoundary key={settings ? 'settings' : (session?.id ?? 'draft')}>
                  {isPhone && settings && !settings.section
                    ? settingsSidebar
                    : (settingsPage ?? <CenterPage {...{ views, navigation, commands, wayBack }} />)}
                </RenderErrorBoundary>
              </main>
            </AppShell>
          </div>
          <Sheet
            open={isPhone && navigation.isSheetOpen}
            onOpenChange={navigation.setSheetOpen}
            title="LoomDesk"
            side="left"
          >
            {sidebar}
          </Sheet>
          <WorkspacePalette
            open={dialog === 'palette'}
            onOpenChange={closeDialog}
            commands={commands}
            openedSession={session}
            onSelectSession={openSession}
          />
          <FolderBrowser open={dialog === 'addFolder'} onOpenChange={closeDialog} onSelect={folders.add} />
          {modal}
          {sessionToDelete && (
            <DeleteSessionModal session={sessionToDelete} onClose={() => setSessionToDelete(undefined)} />
          )}
        </DeleteContext>
      </AskContext>
    </CircumstancesContext>
  )
}
