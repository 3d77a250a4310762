import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { CachedPlan } from '../plans/planCache.ts'
import { cn } from '../ui/index.ts'
import { LaunchButton } from './LaunchButton.tsx'
import { PlanMenu } from './PlanMenu.tsx'
import { PlanStatusTitle } from './PlanStatusTitle.tsx'

interface SharedPlanHeaderProps {
  projectId: string
  plan: ProjectPlan
  /** The one that works on the plan. */
  session: SessionSummary | undefined
  /** Undefined until they have been read. */
  tasks: CachedPlan | undefined
  /** The title of the session says the same. */
  isNamedAbove?: boolean
}

/** How the work on a plan of a project stands, and what people do with it. */
export function SharedPlanHeader({ projectId, plan, session, tasks, isNamedAbove }: SharedPlanHeaderProps) {
  return (
    <header className="border-b border-border py-2 pr-2 pl-3">
      <div className="flex items-center gap-2">
        <h2 className={cn('min-w-0 flex-1', isNamedAbove ? 'font-medium' : 'text-title font-semibold')}>
          <PlanStatusTitle plan={plan} session={session} isWhole isNamedAbove={isNamedAbove} />
        </h2>
        {tasks && (
          <LaunchButton projectId={projectId} plan={plan} session={session} hasTasks={tasks.items.length > 0} />
        )}
        <PlanMenu projectId={projectId} plan={plan} session={session} />
      </div>
      {plan.description && <p className="mt-1 pr-1 text-pretty text-muted">{plan.description}</p>}
    </header>
  )
}
