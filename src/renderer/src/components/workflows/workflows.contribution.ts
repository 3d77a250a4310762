import { ListTodo } from 'lucide-react'
import { contribute, lazyPiece, lazyView } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import type { AutomationsPageProps } from '../automations/AutomationsPage.tsx'
import { WorkflowNewsRow } from './WorkflowNewsRow.tsx'

declare module '../../contributions/views.ts' {
  interface Views {
    automations: AutomationsPageProps
  }
}

contribute('workflows', {
  views: {
    automations: {
      title: () => 'workflows.title',
      Page: lazyView(async () => (await import('./WorkflowsPage.tsx')).WorkflowsPage),
    },
  },
  commands: {
    workflows: {
      label: 'workflows.title',
      icon: ListTodo,
      in: ['account'],
      run: ({ openView }) => openView('automations', {}),
    },
  },
  // It says more than that agents are at work.
  composerLines: [{ order: -1, Line: lazyPiece(async () => (await import('./WorkflowLine.tsx')).WorkflowLine) }],
  news: { workflow: { Row: WorkflowNewsRow } },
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
