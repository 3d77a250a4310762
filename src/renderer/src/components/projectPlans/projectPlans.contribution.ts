/*
 * Registers the plans of projects with the workbench: a tab beside a session, a news row for
 * failed pushes, a command that opens a session's plan, and the plan as an item of a project. Both
 * panels are imported dynamically, whereas the sidebar line and the news row come with this
 * module.
 */
import { ListChecks, ListTodo } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { createPlan } from '../plans/createPlan.ts'
import { plansOf } from '../projects/index.ts'
import { PlanLine } from './PlanLine.tsx'
import { PushFailureRow } from './PushFailureRow.tsx'

contribute('projectPlans', {
  panelTabs: [
    {
      id: 'plan',
      label: 'planPanel.tab',
      icon: ListChecks,
      outlivesPage: true,
      Panel: lazyPiece(async () => (await import('./PlanTab.tsx')).PlanTab),
    },
  ],
  news: {
    'push-failure': {
      recognizes: ({ unpublishedBranch }) => typeof unpublishedBranch === 'string',
      Row: PushFailureRow,
    },
  },
  // Only a deleted session that has a plan gets the sentence that the plan stays.
  endsWithSession: async ({ planId }, isDeleted) =>
    isDeleted && planId ? i18n.t('projectPlans.staysWithoutSession') : undefined,
  sessionCommands: {
    sessionPlan: {
      label: 'projectPlans.show',
      icon: ListChecks,
      // Both ids must be there, because `run` relies on it with its `!` assertions.
      when: (_, { projectId, planId }) => projectId !== undefined && planId !== undefined,
      run: ({ openProjectItem }, { projectId, planId }) =>
        openProjectItem({ kind: 'plan', projectId: projectId!, id: planId! }),
    },
  },
  projectItems: {
    plan: {
      label: 'projectPlans.tab',
      icon: ListTodo,
      Panel: lazyPiece(async () => (await import('./ProjectPlanPanel.tsx')).ProjectPlanPanel),
      // For a session that works on this very plan, answers with the id of the tab registered
      // above.
      findTab: (id, { planId }) => (planId === id ? 'plan' : undefined),
      list: {
        // The folder is written onto the plans at each call, with null turned into undefined,
        // before they are handed out.
        of({ id, repoPath }) {
          const plans = plansOf(id)
          plans.projectPath = repoPath ?? undefined
          return plans
        },
        Line: PlanLine,
        rename: (projectId, id, title) => plansOf(projectId).operations.update(id, { title }),
        count: 'project.planCount',
        create: { label: 'project.newPlan', icon: ListChecks, run: createPlan },
      },
    },
  },
})
