/*
 * Puts the header of a shared plan above the plan panel of a session. Only a session with both a
 * project and a plan id gets the header; any other shows the panel alone.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { PlanPanel } from '../plans/PlanPanel.tsx'
import { useSessionPlan } from '../plans/useSessionPlan.ts'
import { useProjectPlans } from '../projects/index.ts'
import { useSession } from '../sessions/index.ts'
import { SharedPlanHeader } from './SharedPlanHeader.tsx'

/** The plan of a session beside its conversation, whether it is the session's own or one of its project. */
export function PlanTab({ sessionId }: { sessionId: string }) {
  const session = useSession(sessionId)
  return (
    <div className="flex h-full flex-col">
      {session?.projectId && session.planId && <HeaderOfSession projectId={session.projectId} session={session} />}
      <div className="min-h-0 flex-1">
        <PlanPanel sessionId={sessionId} />
      </div>
    </div>
  )
}

/**
 * A component of its own, because its hooks need a project id and hooks cannot be called
 * conditionally in `PlanTab`.
 */
function HeaderOfSession({ projectId, session }: { projectId: string; session: SessionSummary }) {
  const { plan: tasks } = useSessionPlan(session.id)
  const plan = useProjectPlans(projectId).plans.find(({ id }) => id === session.planId)
  if (!plan) return null
  // If plan and session are both called “Receipts”, the header shows the state in place of a
  // repeated title.
  const isNamedAbove = plan.title === session.title
  return <SharedPlanHeader {...{ projectId, plan, session, tasks, isNamedAbove }} />
}
