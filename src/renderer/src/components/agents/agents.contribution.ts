/*
 * Registers what agents add to a session: a tab in its panel, a row for the news that an agent has
 * ended, a warning before the session ends and a line at the composer. The panel and the composer
 * line are imported only when needed.
 */
import { Bot } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { AgentNewsRow } from './AgentNewsRow.tsx'
import { isAtWork, sessionTasks } from './sessionTasks.ts'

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
  news: {
    'agent-end': {
      recognizes: ({ agent, taskId }) => typeof agent === 'string' && typeof taskId === 'string',
      Row: AgentNewsRow,
    },
  },
  async endsWithSession({ id: sessionId }) {
    const names = (await invoke('task:list', { sessionId })).filter(isAtWork).map(({ title }) => title)
    // With no agent at work the result is undefined, and not a sentence without names.
    return names.length > 0 ? i18n.t('agents.endWithSession', { names: names.join(', ') }) : undefined
  },
  composerLines: [{ Line: lazyPiece(async () => (await import('./AgentsLine.tsx')).AgentsLine) }],
})
