import { hasReachedSpendLimit, type SessionRecord } from '../sessions/index.ts'

export type WakeVerdict = { action: 'allow' } | { action: 'stop'; reason: string }

/** Whether a session may still be woken. One that is at work hears of a match after its turn. */
export function canReceiveMonitorWake(session: SessionRecord | undefined): WakeVerdict {
  if (!session || session.archived) return { action: 'stop', reason: 'session is unavailable or archived' }
  if (hasReachedSpendLimit(session)) return { action: 'stop', reason: 'session spend limit reached' }
  return { action: 'allow' }
}
