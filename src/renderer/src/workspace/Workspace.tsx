/*
 * Draws the window from the frame that useFrame computes: a left column, the current page in the
 * middle and, while a tab is open, a side panel. Window provides two contexts and so cannot read
 * them itself; its hooks take the workbench as an argument, while the components below read
 * session, project item and workbench from the contexts. The side panel goes beside the page where
 * there is room, otherwise into a sheet. Tab changes and closing go back through the workbench.
 */
import { Suspense, useContext, type ReactNode } from 'react'
import { Button, NoticeLine, RenderErrorBoundary, Sheet, usePromptModal } from '../components/ui/index.ts'
import { CircumstancesContext, useWorkbench, WorkbenchContext, type ProjectItem } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { useProject } from '../components/projects/index.ts'
import { CommandIconButton } from '../contributions/CommandControls.tsx'
import { useSessionCommands, useWindowCommands } from '../contributions/commands.ts'
import { useHasRoomForPanel } from '../contributions/useIsPhone.ts'
import { AppShell } from './AppShell.tsx'
import { CenterPage } from './CenterPage.tsx'
import { ConversationLast } from './ConversationLast.tsx'
import { PanelCard } from './PanelCard.tsx'
import { findItemKind, findTabOfItem, PROJECT_ITEM_TAB, usePanelEvents, usePanelTabs } from './panelTabs.ts'
import { SessionSidebar } from './sidebar/SessionSidebar.tsx'
import { SidePanel } from './SidePanel.tsx'
import { useFrame } from './useFrame.ts'
import { panelToggleId, sidebarToggleId, useToggleFocus } from './useToggleFocus.ts'
import { useRescuedFocus } from './useRescuedFocus.ts'
import { useSessionLinks } from './useSessionLinks.ts'
import { useShortcuts } from './useShortcuts.ts'
import { WayBack, WindowTitle } from './WayBack.tsx'

/** The whole window: the sidebar beside one view at a time. Everything in it is contributed. */
export function Workspace() {
  return (
    <ConversationLast>
      <Window />
    </ConversationLast>
  )
}

function Window() {
  // The frame puts its questions through ask, and they can show because modal is drawn at the end
  // of the tree below.
  const { ask, modal } = usePromptModal(null)
  const frame = useFrame(ask)
  const hasRoom = useHasRoomForPanel()
  const { workbench, now, view, openTab, selected, hasSidebar, dialog } = frame
  const { isPhone, session } = now
  const area = useRescuedFocus(view?.name ?? 'session')
  useToggleFocus(now.isPanelOpen, panelToggleId)
  useToggleFocus(now.isSidebarOpen, sidebarToggleId)
  usePanelEvents(workbench, frame.rememberPanel, openTab)
  useSessionLinks(workbench)

  // One element for two places: the card in the left column, or the sheet on a phone. The
  // conditions on isPhone exclude each other, so the two do not show at once.
  const sidebar = <SessionSidebar />
  const sidebarPanel = hasSidebar && (
    <PanelCard
      header={
        <>
          <h2 className="min-w-0 flex-1 truncate px-2 font-semibold">LoomDesk</h2>
          <CommandIconButton command="sidebar" id={sidebarToggleId} />
        </>
      }
    >
      {sidebar}
    </PanelCard>
  )
  const wayBack = !hasSidebar && <WayBack />
  const sidePanel = openTab !== undefined && <OpenPanel openTab={openTab} hasRoom={hasRoom} />
  // A view may bring its own column, which takes the place of the sidebar. Without one this is
  // undefined, and ?? below falls through to sidebarPanel.
  const column = view?.Column && <view.Column {...view.params} />

  // The key of the error boundary changes with the page, or with the selected id where the view
  // has no Page, so an error caught for one is dropped when the next opens. The key on the dialog
  // likewise gives each opened dialog fresh state, even when the same component follows itself.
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
          <div data-panel className="contents">
            {sidebar}
          </div>
        </Sheet>
        {!hasRoom && sidePanel && (
          <PanelSheet title={openTab === PROJECT_ITEM_TAB ? undefined : session?.title}>{sidePanel}</PanelSheet>
        )}
        {dialog && <dialog.Dialog key={dialog.id} {...dialog.props} />}
        {modal}
      </WorkbenchContext>
    </CircumstancesContext>
  )
}

/** The panel where there is no room for it beside the conversation. Without a title, it has that of the project. */
function PanelSheet({ title, children }: { title: string | undefined; children: ReactNode }) {
  const { t } = useTranslation()
  // The title is missing for the project item's tab and also when there is no session. In both
  // cases projectItem has to be set, as its projectId is read without a check.
  const { projectItem, session } = useContext(CircumstancesContext)
  const { togglePanel } = useWorkbench()
  return (
    <Sheet
      open
      onOpenChange={togglePanel}
      title={title ?? <ProjectTitle projectId={projectItem!.projectId} />}
      className="w-screen max-w-140 bg-canvas"
    >
      <div data-panel className="flex h-full flex-col">
        {/* The conversation, where the agent asks, lies below. */}
        {session?.pendingApproval && (
          <div className="px-3 pb-1">
            <NoticeLine
              tone="warning"
              action={
                <Button size="sm" variant="secondary" onClick={togglePanel}>
                  {t('workspace.showOpened')}
                </Button>
              }
            >
              {t('chat.waitingForYou')}
            </NoticeLine>
          </div>
        )}
        <div className="min-h-0 flex-1">{children}</div>
      </div>
    </Sheet>
  )
}

function ProjectTitle({ projectId }: { projectId: string }) {
  const { t } = useTranslation()
  return useProject(projectId).project?.title ?? t('project.name')
}

/** What belongs to the session on screen, and what is open of its project. */
function OpenPanel({ openTab, hasRoom }: { openTab: string; hasRoom: boolean }) {
  const { session, projectItem } = useContext(CircumstancesContext)
  const { openPanel } = useWorkbench()
  // The assertion on session sits inside the callback, so it holds as long as usePanelTabs gives
  // no tabs without a session.
  const tabs = usePanelTabs(session, openTab).map(({ Panel, ...tab }) => ({
    ...tab,
    contentKey: session!.id,
    content: <Panel sessionId={session!.id} />,
  }))
  // An item may belong in one of the session's tabs and then gets none of its own. Otherwise its
  // tab is added after those of the session.
  const hasOwnTab = projectItem && findTabOfItem(projectItem, session) === PROJECT_ITEM_TAB
  const itemTab = hasOwnTab && describeItemTab(projectItem)
  return (
    <SidePanel
      tabs={itemTab ? [...tabs, itemTab] : tabs}
      openTab={openTab}
      onTabChange={openPanel}
      toggle={hasRoom && <CommandIconButton command="panel" id={panelToggleId} />}
    />
  )
}

/**
 * Joining both ids in contentKey keeps items with equal ids in two projects apart: item 7 of
 * project p1 gives 'p1 7'. The kind must be a known one, or the destructuring throws.
 */
function describeItemTab(projectItem: ProjectItem) {
  const { label, icon, Panel } = findItemKind(projectItem)!
  const { projectId, id } = projectItem
  const content = <Panel projectId={projectId} id={id} />
  return { label, icon, id: PROJECT_ITEM_TAB, contentKey: `${projectId} ${id}`, content }
}

/**
 * Draws nothing. It is a component so that its hooks run below the providers; the same useContext
 * call in Window would miss the values that Window provides.
 */
function Shortcuts() {
  const { session } = useContext(CircumstancesContext)
  const windowCommands = useWindowCommands()
  const sessionCommands = useSessionCommands(session)
  useShortcuts([...windowCommands, ...sessionCommands])
  return null
}
