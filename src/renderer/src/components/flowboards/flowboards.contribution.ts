import { Workflow } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { FlowboardLine } from './FlowboardLine.tsx'
import { createFlowboard, flowboardsOf } from './projectFlowboards.ts'

contribute('flowboards', {
  tools: {
    flowboardRead: {
      names: /^flowboard_(?:list|read)$/,
      icon: Workflow,
      action: 'flowboard.actionRead',
      done: 'flowboard.read',
    },
    flowboardChange: {
      names: /^flowboard_/,
      icon: Workflow,
      action: 'flowboard.actionChange',
      question: 'flowboard.questionChange',
      done: 'flowboard.changed',
    },
  },
  projectItems: {
    flowboard: {
      label: 'flowboard.name',
      icon: Workflow,
      Panel: lazyPiece(async () => (await import('./FlowboardPanel.tsx')).FlowboardPanel),
      list: {
        order: 2,
        of: ({ id }) => flowboardsOf(id),
        Line: FlowboardLine,
        rename: (projectId, id, title) => flowboardsOf(projectId).rename(id, title),
        count: 'flowboard.count',
        create: { label: 'flowboard.create', icon: Workflow, run: createFlowboard },
      },
    },
  },
})
