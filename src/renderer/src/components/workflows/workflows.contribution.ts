/*
 * Registers what workflows add to the application, all in one call that runs on import: a command,
 * a line at the composer, a row for news, a warning for the end of a session and the look of the
 * workflow_run tool.
 */
import { ListTodo } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { WorkflowNewsRow } from './WorkflowNewsRow.tsx'

contribute('workflows', {
  commands: {
    workflows: {
      label: 'workflows.title',
      icon: ListTodo,
      in: ['account'],
      run: ({ openView }) => openView('automations', { tab: 'workflows' }),
    },
  },
  // Above the line for agents at work, which says less.
  composerLines: [{ order: -1, Line: lazyPiece(async () => (await import('./WorkflowLine.tsx')).WorkflowLine) }],
  news: { workflow: { Row: WorkflowNewsRow } },
  // Gives a text only for a run with the status running; a paused one yields undefined.
  async endsWithSession({ id: sessionId }) {
    const run = (await invoke('workflow:run:list', { sessionId })).find(({ status }) => status === 'running')
    return run && i18n.t('workflows.endsToo', { name: run.name })
  },
  tools: {
    workflow: {
      names: /^workflow_run$/,
      icon: ListTodo,
      action: 'workflows.actionStart',
      question: 'workflows.question',
      done: 'workflows.started',
    },
  },
})
