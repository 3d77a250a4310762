import { hasReachedSpendLimit, type SessionRecord } from '../sessions/index.ts'

export type WakeVerdict = { action: 'allow' } | { action: 'stop'; reason: string }

/** Whether a session may still be woken. One that is at work hears of a match after its turn. */
export function canReceiveMonitorWake(session: SessionRecord | undefined, isPlanDone: () => boolean): WakeVerdict {
  if (!session || session.archived) return { action: 'stop', reason: 'session is unavailable or archived' }
  if (hasReachedSpendLimit(session)) return { action: 'stop', reason: 'session spend limit reached' }
  if (isPlanDone()) return { action: 'stop', reason: 'session Plan is complete' }
  return { action: 'allow' }
}
