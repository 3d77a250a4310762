import type { SchedulePermissions } from './specMetadata.ts'

/** What the host knows of sessions and permissions. Without it, a run that depends on it does not begin. */
export interface ScheduledRunGuards {
  sessions?: {
    /** Nothing for an unknown session. */
    get(sessionId: string): Promise<{ status: string; ownerKind: string } | undefined>
  }
  approvals?: {
    /** Whether unattended work on the session waits for an answer. */
    hasUnattendedPending(sessionId: string): Promise<boolean>
  }
  permissions?: {
    /** Whether what was allowed when the automation was made still is. */
    revalidate(snapshot: SchedulePermissions): Promise<boolean>
  }
}

interface GuardInput {
  /** On which the automation works, if there is one already. */
  sessionId?: string | undefined
  permissions?: SchedulePermissions | undefined
  guards?: ScheduledRunGuards | undefined
}

type GuardVerdict = { allowed: true } | { allowed: false; status: 'cancelled' | 'failed'; reason: string }

/** Decides, right before a run begins, whether it still may. */
export async function evaluateScheduledRunGuards(input: GuardInput): Promise<GuardVerdict> {
  const { sessionId, permissions, guards = {} } = input
  const refusal =
    (sessionId !== undefined && (await refuseSession(sessionId, guards))) ||
    (permissions && (await refusePermissions(permissions, guards)))
  return refusal || { allowed: true }
}

async function refuseSession(
  sessionId: string,
  { sessions, approvals }: ScheduledRunGuards,
): Promise<GuardVerdict | undefined> {
  if (!sessions) {
    return refuse('failed', `this automation works on session ${sessionId} and this process cannot check its state`)
  }
  const session = await sessions.get(sessionId)
  if (!session || session.status === 'missing') return refuse('cancelled', `session ${sessionId} no longer exists`)
  if (session.status === 'archived') return refuse('cancelled', 'a scheduled run never wakes an archived session')
  if (session.ownerKind === 'person') {
    return refuse('cancelled', "a scheduled run never assigns work to a person's session")
  }
  if (!(await approvals?.hasUnattendedPending(sessionId))) return undefined
  return refuse('cancelled', 'paused until the unattended approval on this session is resolved')
}

async function refusePermissions(
  snapshot: SchedulePermissions,
  { permissions }: ScheduledRunGuards,
): Promise<GuardVerdict | undefined> {
  if (!permissions) {
    return refuse('failed', 'this automation recorded a permission snapshot and this process cannot revalidate it')
  }
  if (await permissions.revalidate(snapshot)) return undefined
  return refuse('failed', 'permissions changed since this automation was scheduled')
}

function refuse(status: 'cancelled' | 'failed', reason: string): GuardVerdict {
  return { allowed: false, status, reason }
}
