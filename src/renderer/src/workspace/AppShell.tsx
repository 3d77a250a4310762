import { useRef, type ReactNode } from 'react'
import { Group, Panel, Separator, useDefaultLayout } from 'react-resizable-panels'
import { useTranslation } from '../i18n/index.ts'
import { layoutStorage, readPersistedLayout, writePersistedLayout } from './layoutStorage.ts'

interface AppShellProps {
  /** Absent while it is hidden. */
  sidebar?: ReactNode
  children: ReactNode
  /** Absent while it is closed. */
  rightPanel?: ReactNode
  /** As a length of CSS. */
  rightPanelMinSize?: string
}

/** The panels of the window side by side, as wide as the person has made them. */
export function AppShell({ sidebar, children, rightPanel, rightPanelMinSize = '110px' }: AppShellProps) {
  const { t } = useTranslation()
  const group = useRef<HTMLDivElement>(null)
  const { sidebarWidth } = readPersistedLayout()
  return (
    <Group
      id="workspace"
      elementRef={group}
      // In pixels: a share of the window would be another width when the sidebar comes back in a smaller or larger one.
      onLayoutChanged={({ sidebar: share }, { isUserInteraction }) => {
        if (!isUserInteraction || share === undefined || !group.current) return
        writePersistedLayout({ sidebarWidth: (group.current.offsetWidth * share) / 100 })
      }}
    >
      {sidebar && (
        <>
          <Panel
            id="sidebar"
            defaultSize={typeof sidebarWidth === 'number' ? sidebarWidth : 264}
            minSize="208px"
            maxSize="440px"
            groupResizeBehavior="preserve-pixel-size"
            className="bg-sunken"
          >
            {sidebar}
          </Panel>
          <ResizeSeparator label={t('workspace.resize')} />
        </>
      )}
      <Panel id="main" minSize="320px">
        {/* A group of its own, so that the sidebar keeps its width when the panel comes and goes. */}
        <RememberedGroup id="session" isWhole={Boolean(rightPanel)} panelIds={['center', 'right-panel']}>
          <Panel id="center" minSize="320px">
            {children}
          </Panel>
          {rightPanel && (
            <>
              <ResizeSeparator label={t('workspace.resizePanel')} />
              <Panel id="right-panel" defaultSize="45%" minSize={rightPanelMinSize}>
                {rightPanel}
              </Panel>
            </>
          )}
        </RememberedGroup>
      </Panel>
    </Group>
  )
}

interface RememberedGroupProps {
  id: string
  panelIds: string[]
  /** All panels are there. With fewer there are no widths to remember. */
  isWhole: boolean
  children: ReactNode
}

function RememberedGroup({ id, panelIds, isWhole, children }: RememberedGroupProps) {
  const { defaultLayout, onLayoutChanged } = useDefaultLayout({ id, panelIds, storage: layoutStorage })
  return (
    <Group
      id={id}
      defaultLayout={isWhole ? defaultLayout : undefined}
      onLayoutChanged={(layout, meta) => {
        if (isWhole) onLayoutChanged(layout, meta)
      }}
    >
      {children}
    </Group>
  )
}

/** The line between two panels, which a pointer also finds beside it. The arrow keys move it too. */
function ResizeSeparator({ label }: { label: string }) {
  return (
    <Separator
      aria-label={label}
      // Panels are told apart by their places, so it must not reach over one that has no width yet.
      className="focus-ring relative z-10 w-px bg-border transition-colors data-[separator=active]:bg-accent data-[separator=hover]:bg-accent"
    />
  )
}
