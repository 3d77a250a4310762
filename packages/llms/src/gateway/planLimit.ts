import { isRecord } from '@loomdesk/engine-shared'

/** What a service answers when a person has used all that their plan gives them for now. */
export const PLAN_LIMIT = 'usage_limit_reached'

interface PlanLimit {
  /** Until the plan goes on. */
  retryAfterMs?: number
}

/** Reads the refusal of a request, or the event that ends an answer. Nothing when it is about something else. */
export function readPlanLimit(failure: unknown): PlanLimit | undefined {
  if (!isRecord(failure)) return undefined
  const { response, error = isRecord(response) ? response.error : failure } = failure
  if (!isRecord(error) || ![error.type, error.code].includes(PLAN_LIMIT)) return undefined
  const { resets_at: resetsAt, resets_in_seconds: seconds } = error
  if (typeof resetsAt === 'number') return { retryAfterMs: Math.max(0, resetsAt * 1000 - Date.now()) }
  return typeof seconds === 'number' ? { retryAfterMs: seconds * 1000 } : {}
}
