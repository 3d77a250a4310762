import { Undo2 } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('checkpoints', {
  sessionCommands: {
    checkpoints: {
      label: 'checkpoints.command',
      icon: Undo2,
      run({ openSession, openView }, { id }) {
        openSession(id)
        openView('settings', { section: 'memory' })
      },
    },
  },
  settings: [
    {
      section: 'memory',
      order: -1,
      Card: lazyPiece(async () => (await import('./CheckpointsSection.tsx')).CheckpointsSection),
    },
  ],
})
