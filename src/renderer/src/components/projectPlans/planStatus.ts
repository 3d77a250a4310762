import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useHolder } from '../projects/index.ts'
import { useSessions } from '../sessions/index.ts'

export type ProjectPlanStatus = 'reserved' | 'stopped' | 'working' | 'finished' | 'unstarted'

/** How the work on a project's plan stands, with or without a session that does it on this computer. */
export function useProjectPlanStatus(plan: ProjectPlan, session: SessionSummary | undefined): ProjectPlanStatus {
  return describePlanStatus(plan, session, useHolder(plan) !== undefined)
}

export function describePlanStatus(
  { phase, flags }: Pick<ProjectPlan, 'flags' | 'phase'>,
  session: Pick<SessionSummary, 'pendingApproval' | 'recovery' | 'state'> | undefined,
  /** Somebody else has reserved the plan. */
  isReserved: boolean,
): ProjectPlanStatus {
  const { state, pendingApproval, recovery } = session ?? {}
  if (phase === 'terminado') return 'finished'
  const isWaiting = pendingApproval || state === 'waiting_approval' || recovery?.status === 'paused'
  if (isWaiting) return 'stopped'
  if (state === 'running' || recovery?.status === 'resuming') return 'working'
  if (flags.includes('pausado')) return 'stopped'
  if (state !== undefined && state !== 'idle') return 'stopped'
  if (phase === 'desarrollando' && (session || !isReserved)) return 'stopped'
  return isReserved ? 'reserved' : 'unstarted'
}

/** The session on this computer that works on the plan. */
export function usePlanSession(planId: string): SessionSummary | undefined {
  return useSessions()
    .filter((session) => session.planId === planId && !session.archived)
    .toSorted((a, b) => b.updatedAt - a.updatedAt)[0]
}
