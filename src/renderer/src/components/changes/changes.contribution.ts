import { FileDiff, GitCommitHorizontal, Undo2 } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { showCodeSide } from '../files/codeSide.ts'
import { CommitDialog } from './CommitDialog.tsx'
import { DiscardDialog } from './DiscardDialog.tsx'

contribute('changes', {
  commands: {
    changes: {
      label: 'changes.command',
      icon: FileDiff,
      when: ({ session }) => session !== null,
      run({ now, openPanel }) {
        showCodeSide(now().session!.id, 'changes')
        openPanel('code')
      },
    },
    commit: {
      label: 'changes.commitCommand',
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
      run: ({ now, openDialog }) => openDialog(DiscardDialog, { sessionId: now().session!.id }),
    },
  },
  composerLines: [{ order: 1, Line: lazyPiece(async () => (await import('./CommentsLine.tsx')).CommentsLine) }],
})
