/*
 * Lists the plans of a project as blocks, each with a header and its tasks. A block finds the
 * session that works on its plan and reads the tasks by itself, so one that fails or is still
 * loading does not hold up the others.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { useTranslation } from '../../i18n/index.ts'
import { PlanTasks } from '../plans/PlanTasks.tsx'
import { useSessionPlan } from '../plans/useSessionPlan.ts'
import { ReadingProblem, useProjectPlans } from '../projects/index.ts'
import { EmptyState, InlineError, Skeleton } from '../ui/index.ts'
import { usePlanSession } from './planStatus.ts'
import { SharedPlanHeader } from './SharedPlanHeader.tsx'

/** All plans of a project with their tasks, one below the other. */
export function ProjectPlanList({ projectId }: { projectId: string }) {
  const { t } = useTranslation()
  // An error shows above the plans that are there and does not hide them. The empty state needs
  // all three: no plans, no error and no loading.
  const { plans, loading, error, reload } = useProjectPlans(projectId)
  return (
    <div className="mx-auto max-w-180 pt-1 pb-12">
      {error !== null && <ReadingProblem error={error} onRetry={reload} className="p-3" />}
      {plans.length === 0 &&
        error === null &&
        (loading ? <Skeleton className="m-3 h-24" /> : <EmptyState title={t('projectPlans.none')} />)}
      {plans.map((plan) => (
        <PlanBlock key={plan.id} projectId={projectId} plan={plan} />
      ))}
    </div>
  )
}

function PlanBlock({ projectId, plan }: { projectId: string; plan: ProjectPlan }) {
  const { t } = useTranslation()
  const session = usePlanSession(plan.id)
  // The plan's own id stands in for the session id, since its tasks are read under it. The session
  // that does the work goes along separately and may be undefined.
  const place = { sessionId: plan.id, projectId, executionSessionId: session?.id }
  const { plan: tasks, assignments, error, edits } = useSessionPlan(plan.id, projectId, session?.id)
  return (
    <section aria-label={plan.title} className="mb-4">
      <SharedPlanHeader projectId={projectId} plan={plan} session={session} tasks={tasks} />
      {error !== null && <InlineError className="p-3">{t('planPanel.unreadable', { error })}</InlineError>}
      {!tasks && error === null && <Skeleton className="m-3 h-12" />}
      {tasks && <PlanTasks place={place} plan={tasks} edits={edits} assignments={assignments} isInList />}
    </section>
  )
}
