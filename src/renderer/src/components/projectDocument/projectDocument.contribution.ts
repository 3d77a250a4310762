/*
 * Registers the panel for items of the kind "project", whose code is loaded only when needed.
 */
import { FolderKanban } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('projectDocument', {
  projectItems: {
    project: {
      label: 'project.name',
      icon: FolderKanban,
      Panel: lazyPiece(async () => (await import('./ProjectTab.tsx')).ProjectTab),
    },
  },
})
