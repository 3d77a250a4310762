import { ListTodo } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('projectPlans', {
  projectItems: {
    plan: {
      label: 'projectPlans.tab',
      icon: ListTodo,
      Panel: lazyPiece(async () => (await import('./ProjectPlanPanel.tsx')).ProjectPlanPanel),
    },
  },
})
