/*
 * Adds the storage card to the advanced settings, behind a dynamic import, and a command that
 * opens the section where it stands.
 */
import { HardDrive } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('storage', {
  commands: {
    storage: {
      label: 'storage.command',
      icon: HardDrive,
      run: ({ openView }) => openView('settings', { section: 'advanced' }),
    },
  },
  settings: [
    {
      section: 'advanced',
      order: -1,
      Card: lazyPiece(async () => (await import('./StorageSection.tsx')).StorageSection),
    },
  ],
})
