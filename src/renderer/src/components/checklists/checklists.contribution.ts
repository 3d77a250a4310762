import { SquareCheckBig } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('checklists', {
  projectItems: {
    checklist: {
      label: 'project.checklist',
      icon: SquareCheckBig,
      Panel: lazyPiece(async () => (await import('./ChecklistTab.tsx')).ChecklistTab),
    },
  },
})
