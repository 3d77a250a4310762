import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useCallback, useSyncExternalStore } from 'react'
import { useAuth } from '../account/index.ts'
import { useSessions } from '../sessions/index.ts'

export type ProjectPlanStatus = 'reserved' | 'stopped' | 'working' | 'finished' | 'unstarted'

/** The longest delay that a timer takes. */
const LONGEST_MS = 2 ** 31 - 1

/** How the work on a project's plan stands, with or without a session that does it on this computer. */
export function useProjectPlanStatus(plan: ProjectPlan, session: SessionSummary | undefined): ProjectPlanStatus {
  return describePlanStatus(plan, session, useIsReserved(plan))
}

export function describePlanStatus(
  { phase, flags }: Pick<ProjectPlan, 'flags' | 'phase'>,
  session: Pick<SessionSummary, 'pendingApproval' | 'recovery' | 'state'> | undefined,
  isReserved: boolean,
): ProjectPlanStatus {
  const { state, pendingApproval, recovery } = session ?? {}
  if (phase === 'terminado') return 'finished'
  const isWaiting = pendingApproval || state === 'waiting_approval' || recovery?.status === 'paused'
  if (flags.includes('pausado') || isWaiting) return 'stopped'
  if (state === 'running' || recovery?.status === 'resuming') return 'working'
  if (state !== undefined && state !== 'idle') return 'stopped'
  if (phase === 'desarrollando' && (session || !isReserved)) return 'stopped'
  return isReserved ? 'reserved' : 'unstarted'
}

/** Whether somebody has the plan. It changes by itself when their time is over. */
export function useIsReserved({ reservedBy, reservedUntil }: ProjectPlan): boolean {
  const end = reservedBy ? Date.parse(reservedUntil ?? '') : NaN
  return useSyncExternalStore(
    useCallback((onChange) => waitFor(end, onChange), [end]),
    () => end > Date.now(),
  )
}

/** The same for a reservation of another account. */
export function useIsHeldByOther(plan: ProjectPlan): boolean {
  const { status } = useAuth()
  return useIsReserved(plan) && plan.reservedBy !== status?.user?.id
}

/** The session on this computer that works on the plan. */
export function usePlanSession(planId: string): SessionSummary | undefined {
  return useSessions()
    .filter((session) => session.planId === planId && !session.archived)
    .toSorted((a, b) => b.updatedAt - a.updatedAt)[0]
}

function waitFor(end: number, onChange: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const wait = () => {
    const left = end - Date.now()
    if (left > 0) timer = setTimeout(() => (onChange(), wait()), Math.min(left + 1, LONGEST_MS))
  }
  wait()
  return () => clearTimeout(timer)
}
