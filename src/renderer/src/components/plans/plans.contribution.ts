import { ListChecks } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'

contribute('plans', {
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
