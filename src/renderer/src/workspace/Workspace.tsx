import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { Suspense, useContext } from 'react'
import { RenderErrorBoundary, Sheet, usePromptModal } from '../components/ui/index.ts'
import { CircumstancesContext, useWorkbench, WorkbenchContext } from '../contributions/index.ts'
import { AppShell } from './AppShell.tsx'
import { CenterPage } from './CenterPage.tsx'
import { CommandIconButton } from './CommandControls.tsx'
import { useSessionCommands, useWindowCommands } from './commands.ts'
import { PanelCard } from './PanelCard.tsx'
import { usePanelTabs } from './panelTabs.ts'
import { SessionSidebar } from './sidebar/SessionSidebar.tsx'
import { SidePanel } from './SidePanel.tsx'
import { useFrame } from './useFrame.ts'
import { panelToggleId, usePanelToggleFocus } from './usePanelToggleFocus.ts'
import { useRescuedFocus } from './useRescuedFocus.ts'
import { useHasRoomForPanel } from './useIsPhone.ts'
import { useShortcuts } from './useShortcuts.ts'
import { WayBack, WindowTitle } from './WayBack.tsx'

/** The whole window: the sidebar beside one view at a time. Everything in it is contributed. */
export function Workspace() {
  const { ask, modal } = usePromptModal(null)
  const frame = useFrame(ask)
  const hasRoom = useHasRoomForPanel()
  const { workbench, now, view, openTab, selected, hasSidebar, dialog } = frame
  const { isPhone, session } = now
  const area = useRescuedFocus(view?.name ?? 'session')
  usePanelToggleFocus(now.isPanelOpen)

  const sidebar = <SessionSidebar />
  const sidebarPanel = hasSidebar && (
    <PanelCard
      header={
        <>
          <h2 className="min-w-0 flex-1 truncate px-2 font-semibold">LoomDesk</h2>
          <CommandIconButton command="sidebar" />
        </>
      }
    >
      {sidebar}
    </PanelCard>
  )
  const wayBack = !hasSidebar && <WayBack />
  const sidePanel = session && openTab !== undefined && (
    <SessionPanel session={session} openTab={openTab} hasRoom={hasRoom} />
  )
  const column = view?.Column && <view.Column {...view.params} />

  return (
    <CircumstancesContext value={now}>
      <WorkbenchContext value={workbench}>
        <Shortcuts />
        <WindowTitle />
        <div ref={area} className="h-dvh">
          <Suspense>
            <AppShell
              sidebar={!isPhone && (column ?? sidebarPanel)}
              rightPanel={hasRoom && sidePanel}
              rightPanelMinSize="320px"
            >
              <main className="h-full">
                {/* A view that cannot be drawn leaves the way to the others. */}
                <RenderErrorBoundary key={view?.Page ? view.name : (selected?.id ?? 'newSession')}>
                  <CenterPage frame={frame} wayBack={wayBack} />
                </RenderErrorBoundary>
              </main>
            </AppShell>
          </Suspense>
        </div>
        <Sheet open={isPhone && frame.isSheetOpen} onOpenChange={frame.setSheetOpen} title="LoomDesk" side="left">
          {sidebar}
        </Sheet>
        <Sheet
          open={!hasRoom && Boolean(sidePanel)}
          onOpenChange={workbench.togglePanel}
          title={session?.title ?? ''}
          className="w-screen max-w-140"
        >
          {sidePanel}
        </Sheet>
        <Suspense>{dialog && <dialog.Dialog {...dialog.props} onClose={frame.closeDialog} />}</Suspense>
        {modal}
      </WorkbenchContext>
    </CircumstancesContext>
  )
}

interface SessionPanelProps {
  session: SessionSummary
  openTab: string
  hasRoom: boolean
}

function SessionPanel({ session, openTab, hasRoom }: SessionPanelProps) {
  const tabs = usePanelTabs(session, openTab)
  const { openPanel } = useWorkbench()
  return (
    <SidePanel
      tabs={tabs}
      openTab={openTab}
      sessionId={session.id}
      onTabChange={openPanel}
      toggle={hasRoom && <CommandIconButton command="panel" id={panelToggleId} />}
    />
  )
}

function Shortcuts() {
  const { session } = useContext(CircumstancesContext)
  const windowCommands = useWindowCommands()
  const sessionCommands = useSessionCommands(session)
  useShortcuts([...windowCommands, ...sessionCommands])
  return null
}
