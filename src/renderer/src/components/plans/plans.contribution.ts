/*
 * Hooks the plan features into the workbench: a command that sets a goal, additions to the
 * composer and the effort menu, and the wording for four plan tools. It takes effect on import,
 * since the call stands at the top level. The line for a stopped plan is imported lazily, the
 * other pieces at once.
 */
import { ListChecks } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { PlanLink } from './PlanLink.tsx'
import { setGoal } from './setGoal.ts'
import { UltraSwitches } from './UltraSwitches.tsx'

// The tool patterns are anchored at both ends, so a longer name that merely contains plan_get does
// not match.
contribute('plans', {
  slashCommands: {
    goal: {
      description: 'composer.commands.goal',
      takesText: true,
      run: (workbench, id, words) => setGoal(workbench, { id, title: '' }, words),
    },
  },
  composerLines: [{ order: -1, Line: lazyPiece(async () => (await import('./StoppedPlanLine.tsx')).StoppedPlanLine) }],
  effortMenu: [{ Entry: UltraSwitches }],
  composerLinks: [{ order: 1, Link: PlanLink }],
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
