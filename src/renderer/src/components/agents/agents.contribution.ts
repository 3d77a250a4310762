import { Bot } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { sessionTasks } from './sessionTasks.ts'

contribute('agents', {
  follows: [sessionTasks.store],
  panelTabs: [
    {
      id: 'tasks',
      label: 'agents.tab',
      icon: Bot,
      when: (_, { id }) => sessionTasks.of(id).length > 0,
      Panel: lazyPiece(async () => (await import('./AgentsPanel.tsx')).AgentsPanel),
    },
  ],
  composerLines: [{ Line: lazyPiece(async () => (await import('./AgentsLine.tsx')).AgentsLine) }],
})
