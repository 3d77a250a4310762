/*
 * Registers, on import, a session command that opens the undo dialog and a card in the memory
 * settings, and loads the code of both on demand.
 */
import { Undo2 } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('checkpoints', {
  sessionCommands: {
    checkpoints: {
      label: 'checkpoints.command',
      asks: true,
      icon: Undo2,
      async run({ openSession, openDialog }, { id: sessionId }) {
        // Comes first, so that the dialog lies over the conversation it is about.
        openSession(sessionId)
        const { UndoDialog } = await import('./UndoDialog.tsx')
        openDialog(UndoDialog, { sessionId })
      },
    },
  },
  settings: [
    {
      section: 'memory',
      order: 1,
      Card: lazyPiece(async () => (await import('./CheckpointsSection.tsx')).CheckpointsSection),
    },
  ],
})
