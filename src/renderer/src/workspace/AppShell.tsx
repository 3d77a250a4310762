import type { ReactNode } from 'react'
import { Group, Panel, Separator, useDefaultLayout } from 'react-resizable-panels'
import { useTranslation } from '../i18n/index.ts'
import { layoutStorage } from './layoutStorage.ts'

interface AppShellProps {
  /** Absent while it is hidden. */
  sidebar?: ReactNode
  children: ReactNode
}

const groupId = 'workspace'
const panelIds = ['sidebar', 'main']

/** The panels of the window side by side, as wide as the person has made them. */
export function AppShell({ sidebar, children }: AppShellProps) {
  const { defaultLayout, onLayoutChanged } = useDefaultLayout({ id: groupId, panelIds, storage: layoutStorage })
  return (
    <Group
      id={groupId}
      defaultLayout={sidebar ? defaultLayout : undefined}
      onLayoutChanged={(layout, meta) => {
        // Without its sidebar the window has no widths to remember.
        if (sidebar) onLayoutChanged(layout, meta)
      }}
    >
      {sidebar && (
        <>
          <Panel
            id="sidebar"
            defaultSize="264px"
            minSize="208px"
            maxSize="440px"
            groupResizeBehavior="preserve-pixel-size"
            className="border-r border-border bg-sunken"
          >
            {sidebar}
          </Panel>
          <ResizeSeparator />
        </>
      )}
      <Panel id="main" minSize="320px">
        {children}
      </Panel>
    </Group>
  )
}

/** Lies over the border of two panels. The arrow keys move it too. */
function ResizeSeparator() {
  const { t } = useTranslation()
  return (
    <Separator
      aria-label={t('workspace.resize')}
      className="focus-ring relative z-10 -mx-[3px] w-1.5 after:absolute after:inset-y-0 after:left-0.5 after:w-px after:transition-colors hover:after:bg-accent data-[separator=active]:after:bg-accent"
    />
  )
}
