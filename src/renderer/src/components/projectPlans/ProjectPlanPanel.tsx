import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { useTranslation } from '../../i18n/index.ts'
import { PlanPanel } from '../plans/PlanPanel.tsx'
import { useSessionPlan } from '../plans/useSessionPlan.ts'
import { useProjectPlans } from '../projects/index.ts'
import { Button, EmptyState, InlineError, Skeleton } from '../ui/index.ts'
import { LaunchButton } from './LaunchButton.tsx'
import { PlanMenu } from './PlanMenu.tsx'
import { PlanStatusTitle } from './PlanStatusTitle.tsx'
import { usePlanSession } from './planStatus.ts'

/** A plan that the people of a project share, with its tasks and the way to the agent that works through them. */
export function ProjectPlanPanel({ projectId, planId }: { projectId: string; planId: string }) {
  const { t } = useTranslation()
  const { plans, loading, error, reload } = useProjectPlans(projectId)
  const plan = plans.find(({ id }) => id === planId)
  return (
    <div className="flex h-full flex-col">
      {error !== null && (
        <InlineError
          className="border-b border-border p-3"
          action={
            <Button size="sm" variant="secondary" onClick={() => void reload()}>
              {t('common.retry')}
            </Button>
          }
        >
          {t(`project.error.${error}`)}
        </InlineError>
      )}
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
      <header className="border-b border-border py-2 pr-2 pl-3">
        <div className="flex items-center gap-2">
          <h2 className="min-w-0 flex-1 font-semibold">
            <PlanStatusTitle plan={plan} session={session} />
          </h2>
          {tasks && (
            <LaunchButton projectId={projectId} plan={plan} session={session} hasTasks={tasks.items.length > 0} />
          )}
          <PlanMenu projectId={projectId} plan={plan} session={session} />
        </div>
        {plan.description && <p className="mt-1 pr-1 text-pretty text-muted">{plan.description}</p>}
      </header>
      <div className="min-h-0 flex-1">
        <PlanPanel sessionId={plan.id} projectId={projectId} executionSessionId={session?.id} />
      </div>
    </>
  )
}
