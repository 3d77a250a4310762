import { FolderKanban } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('projects', {
  projectItems: {
    project: {
      label: 'project.name',
      icon: FolderKanban,
      Panel: lazyPiece(async () => (await import('./document/ProjectTab.tsx')).ProjectTab),
    },
  },
})
