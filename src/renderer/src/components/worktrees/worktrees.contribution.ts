import { FolderInput } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { ChangeFolderDialog } from './ChangeFolderDialog.tsx'

contribute('worktrees', {
  sessionCommands: {
    changeFolder: {
      label: 'folderChange.command',
      icon: FolderInput,
      permission: 'project:launch',
      windowOnly: true,
      // One in a copy stays there.
      when: (_, { archived, worktreePath }) => !archived && worktreePath === undefined,
      run: ({ openDialog }, session) => openDialog(ChangeFolderDialog, { session }),
    },
  },
  settings: [
    {
      section: 'workspace',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./CopiesSettings.tsx')).CopiesSettings),
    },
  ],
})
