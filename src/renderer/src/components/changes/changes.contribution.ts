/*
 * Registers what this folder adds to the workbench: a panel tab, commands, workspace settings and
 * pieces at the composer. Importing it runs `contribute` at once, so it exports nothing. The
 * larger views are imported when they are first needed, while the dialogs and the bar load
 * together with this module.
 */
import { Code, FileDiff, GitCommitHorizontal, Undo2 } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { CommitDialog } from './CommitDialog.tsx'
import { DiscardDialog } from './DiscardDialog.tsx'
import { RepositoryBar } from './RepositoryBar.tsx'
import { showChanges } from './showChanges.ts'

contribute('changes', {
  panelTabs: [
    {
      id: 'code',
      label: 'files.code',
      icon: Code,
      outlivesPage: true,
      Panel: lazyPiece(async () => (await import('./CodePanel.tsx')).CodePanel),
    },
  ],
  commands: {
    changes: {
      label: 'changes.command',
      icon: FileDiff,
      shortcut: 'Mod+Shift+G',
      // This condition is what makes the `session!` in `run` hold. The other two commands rely on
      // the same pair.
      when: ({ session }) => session !== null,
      run: (workbench) => showChanges(workbench, workbench.now().session!.id),
    },
    commit: {
      label: 'changes.commitCommand',
      asks: true,
      icon: GitCommitHorizontal,
      permission: 'project:launch',
      when: ({ session }) => session !== null,
      run: ({ now, openDialog }) => openDialog(CommitDialog, { sessionId: now().session!.id }),
    },
    discard: {
      label: 'changes.discardCommand',
      icon: Undo2,
      permission: 'project:launch',
      when: ({ session }) => session !== null,
      // Can also be opened with nothing changed; the dialog then says so and disables its
      // confirming button.
      run: ({ now, openDialog }) => openDialog(DiscardDialog, { sessionId: now().session!.id }),
    },
  },
  composerLinks: [{ Link: RepositoryBar }],
  settings: [
    { section: 'workspace', order: -2, Card: lazyPiece(async () => (await import('./GitSection.tsx')).GitSection) },
    {
      section: 'workspace',
      order: -1,
      Card: lazyPiece(async () => (await import('./CommitSettings.tsx')).CommitSettings),
    },
  ],
  composerLines: [{ order: 1, Line: lazyPiece(async () => (await import('./CommentsLine.tsx')).CommentsLine) }],
})
