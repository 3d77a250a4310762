import {
  Archive,
  FolderKanban,
  FolderPlus,
  Maximize2,
  Minimize2,
  PanelLeft,
  PanelRight,
  Search,
  SquarePen,
} from 'lucide-react'
import { contribute } from '../contributions/index.ts'
import { AddFolderDialog } from './AddFolderDialog.tsx'
import { CreateProjectDialog } from './sidebar/CreateProjectDialog.tsx'
import { toggleDocumentFullscreen } from './focusMode.ts'
import { hasPanel } from './panelTabs.ts'
import { WorkspacePalette } from './WorkspacePalette.tsx'

contribute('workspace', {
  commands: {
    newSession: {
      label: 'command.newSession',
      icon: SquarePen,
      shortcut: 'Mod+N',
      order: -1,
      run: ({ openNewSession }) => openNewSession(),
    },
    commandPalette: {
      label: 'command.search',
      icon: Search,
      shortcut: 'Mod+K',
      run: ({ openDialog }) => openDialog(WorkspacePalette, {}),
    },
    addFolder: {
      label: 'command.addFolder',
      asks: true,
      icon: FolderPlus,
      run: ({ openDialog }) => openDialog(AddFolderDialog, {}),
    },
    newProject: {
      label: 'project.new',
      asks: true,
      icon: FolderKanban,
      permission: 'project:refine',
      when: ({ session }) => session !== null,
      run: ({ now, openDialog }) => openDialog(CreateProjectDialog, { folder: now().session!.projectPath }),
    },
    archived: {
      label: 'command.showArchived',
      icon: Archive,
      on: { when: ({ showsArchived }) => showsArchived, label: 'command.showActive' },
      run: ({ toggleArchived }) => toggleArchived(),
    },
    sidebar: {
      label: 'command.showSidebar',
      icon: PanelLeft,
      shortcut: 'Mod+B',
      when: ({ isSidebarReplaced }) => !isSidebarReplaced,
      on: { when: ({ isSidebarOpen }) => isSidebarOpen, label: 'command.hideSidebar' },
      run: ({ toggleSidebar }) => toggleSidebar(),
    },
    panel: {
      label: 'command.showPanel',
      icon: PanelRight,
      shortcut: 'Mod+J',
      when: hasPanel,
      on: { when: ({ isPanelOpen }) => isPanelOpen, label: 'command.hidePanel' },
      run: ({ togglePanel }) => togglePanel(),
    },
    focusMode: {
      label: 'command.focusMode',
      icon: Maximize2,
      shortcut: 'Mod+Shift+F',
      when: ({ isPhone }) => !isPhone && document.fullscreenEnabled,
      on: { when: ({ isFocusMode }) => isFocusMode, label: 'command.leaveFocusMode', icon: Minimize2 },
      run: () => toggleDocumentFullscreen(document),
    },
  },
})
