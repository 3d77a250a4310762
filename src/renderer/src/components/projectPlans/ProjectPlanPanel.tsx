/*
 * Shows one shared plan, with its header on top and the plan panel filling the rest. The plan is
 * picked by id from the project's list; once found, the session that works on it is looked up, and
 * its id goes along to the reading of the tasks and to the panel.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { useTranslation } from '../../i18n/index.ts'
import { PlanPanel } from '../plans/PlanPanel.tsx'
import { useSessionPlan } from '../plans/useSessionPlan.ts'
import { ReadingProblem, useProjectPlans } from '../projects/index.ts'
import { EmptyState, Skeleton } from '../ui/index.ts'
import { usePlanSession } from './planStatus.ts'
import { SharedPlanHeader } from './SharedPlanHeader.tsx'

/** A plan that the people of a project share, with its tasks and the way to the agent that works through them. */
export function ProjectPlanPanel({ projectId, id }: { projectId: string; id: string }) {
  const { t } = useTranslation()
  const { plans, loading, error, reload } = useProjectPlans(projectId)
  // Undefined while the list loads as well as when the plan is no longer in it, so `loading`
  // decides between the skeleton and the message that it is gone. After an error neither shows,
  // because a list that could not be read does not prove the plan is gone.
  const plan = plans.find((one) => one.id === id)
  return (
    <div className="flex h-full flex-col">
      {error !== null && <ReadingProblem error={error} onRetry={reload} className="border-b border-border p-3" />}
      {plan && <OpenPlan projectId={projectId} plan={plan} />}
      {error === null &&
        !plan &&
        (loading ? <Skeleton className="m-3 h-24" /> : <EmptyState title={t('projectPlans.gone')} />)}
    </div>
  )
}

function OpenPlan({ projectId, plan }: { projectId: string; plan: ProjectPlan }) {
  const session = usePlanSession(plan.id)
  const { plan: tasks } = useSessionPlan(plan.id, projectId, session?.id)
  return (
    <>
      <SharedPlanHeader projectId={projectId} plan={plan} session={session} tasks={tasks} />
      <div className="min-h-0 flex-1">
        <PlanPanel sessionId={plan.id} projectId={projectId} executionSessionId={session?.id} />
      </div>
    </>
  )
}
