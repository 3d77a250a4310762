import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('projects', {
  settings: [
    {
      section: 'workspace',
      Card: lazyPiece(async () => (await import('./ArchivedProjects.tsx')).ArchivedProjects),
    },
  ],
})
