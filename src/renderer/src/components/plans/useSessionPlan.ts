import type { PlanAuto } from '@loomdesk/ipc/areas/plan'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { useEffect, useMemo } from 'react'
import { useStore } from '../../store/index.ts'
import { readRepeatedly } from '../projects/projectReading.ts'
import { noAuto } from './noAuto.ts'
import { planCache, type CachedPlan } from './planCache.ts'
import { createPlanEdits, type PlanEdits } from './planEdits.ts'

export interface SessionPlan {
  /** Undefined until it has been read once. */
  plan: CachedPlan | undefined
  /** How the session goes on with it by itself. */
  auto: PlanAuto
  /** Who does which task, where several agents share them. */
  assignments: readonly PlanAssignment[]
  /** How much has ended in the background and waits until the session goes on. */
  heldNotices: number
  /** What is shown may be outdated. */
  isLoading: boolean
  /** Why it could not be read. What was known before stays. */
  error: string | null
  /** The file of the plan is damaged, so the plan can only be begun anew. */
  isDamaged: boolean
  edits: PlanEdits
}

/** A plan that has been read. */
export interface KnownPlan extends SessionPlan {
  plan: CachedPlan
}

const noAssignments: readonly PlanAssignment[] = []

/**
 * A plan, kept up to date, with all that a person can do to it. For a plan of a project, `sessionId` is the plan's own id, and
 * `executionSessionId` a session that works on it.
 */
export function useSessionPlan(sessionId: string, projectId?: string, executionSessionId?: string): SessionPlan {
  useEffect(() => {
    const load = () => planCache.load({ sessionId, projectId, executionSessionId })
    load()
    return projectId === undefined ? undefined : readRepeatedly(load)
  }, [sessionId, projectId, executionSessionId])
  const plan = useStore(planCache, () => planCache.find(sessionId))
  const run = useStore(planCache, ({ runs }) => runs[executionSessionId ?? sessionId] ?? runs[sessionId])
  const reading = useStore(planCache, ({ readings }) => readings[sessionId])
  const edits = useMemo(
    () => createPlanEdits({ sessionId, projectId, executionSessionId }),
    [sessionId, projectId, executionSessionId],
  )
  return {
    plan,
    auto: run?.auto ?? noAuto,
    assignments: run?.assignments ?? noAssignments,
    heldNotices: run?.backgroundNoticesPaused ? run.backgroundNotices.length : 0,
    isLoading: reading?.isLoading ?? true,
    error: reading?.error ?? null,
    isDamaged: reading?.isDamaged ?? false,
    edits,
  }
}
