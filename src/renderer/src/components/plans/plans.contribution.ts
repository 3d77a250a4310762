import { ListChecks } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('plans', {
  panelTabs: [
    {
      id: 'plan',
      label: 'planPanel.tab',
      icon: ListChecks,
      outlivesPage: true,
      Panel: lazyPiece(async () => (await import('../projectPlans/PlanTab.tsx')).PlanTab),
    },
  ],
  tools: {
    planRead: {
      names: /^plan_get$/,
      icon: ListChecks,
      action: 'plans.actionRead',
      done: 'plans.read',
    },
    planUpdate: {
      names: /^plan_update$/,
      icon: ListChecks,
      action: 'plans.actionUpdate',
      done: 'plans.updated',
    },
    planMode: {
      names: /^enter_plan_mode$/,
      icon: ListChecks,
      action: 'plans.actionBegin',
      question: 'plans.askBegin',
      done: 'plans.begun',
    },
    planEnd: {
      names: /^exit_plan_mode$/,
      icon: ListChecks,
      action: 'plans.actionEnd',
      done: 'plans.ended',
    },
  },
})
