import { FolderKanban } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('projects', {
  settings: [
    {
      section: 'workspace',
      Card: lazyPiece(async () => (await import('./ArchivedProjects.tsx')).ArchivedProjects),
    },
  ],
  projectItems: {
    project: {
      label: 'project.name',
      icon: FolderKanban,
      Panel: lazyPiece(async () => (await import('./document/ProjectTab.tsx')).ProjectTab),
    },
  },
})
