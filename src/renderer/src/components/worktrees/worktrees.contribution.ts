/*
 * Registers what this area adds to the workbench, as a side effect of being imported: a session
 * command that opens the folder dialog, the icons and wording for tools matched by name, and a
 * settings card. Wording is given as translation keys, not as finished text. The card's module is
 * imported inside a function, so loading this file does not load it.
 */
import { FolderGit2, FolderInput } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { ChangeFolderDialog } from './ChangeFolderDialog.tsx'

// The tool patterns are anchored at both ends, so `review_worktree` matches `copyLook`, but a
// longer name such as `review_worktree_all` does not.
contribute('worktrees', {
  sessionCommands: {
    changeFolder: {
      label: 'folderChange.command',
      asks: true,
      icon: FolderInput,
      permission: 'project:launch',
      windowOnly: true,
      // A session that works in a worktree cannot move.
      when: (_, { archived, worktreePath }) => !archived && worktreePath === undefined,
      run: ({ openDialog }, session) => openDialog(ChangeFolderDialog, { session }),
    },
  },
  tools: {
    copySession: {
      names: /^create_worktree_session$/,
      icon: FolderGit2,
      action: 'copy.actionCreate',
      question: 'copy.questionCreate',
      done: 'copy.created',
    },
    copyMerge: {
      names: /^integrate_worktree$/,
      icon: FolderGit2,
      action: 'copy.actionMerge',
      question: 'copy.questionMerge',
      done: 'copy.merged',
    },
    copyLook: {
      names: /^(?:list_worktrees|review_worktree)$/,
      icon: FolderGit2,
      action: 'copy.actionLook',
      question: 'copy.questionLook',
      done: 'copy.looked',
    },
    sessionFolder: {
      names: /^change_session_folder$/,
      icon: FolderInput,
      action: 'folderChange.action',
      question: 'folderChange.question',
      done: 'folderChange.changed',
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
