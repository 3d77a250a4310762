import type { EventEnvelope } from '@loomdesk/ipc'

/** An automation may fail every minute, and one notice says it all. */
const SCHEDULER_DEDUPE_WINDOW_MS = 15 * 60_000

interface Needs {
  /** `undefined` for an automation that was deleted. */
  scheduleName(scheduleId: string): string | undefined
  now(): number
}

interface AutomationNotice {
  /** The conversation that tells why. */
  sessionId?: string | undefined
  /** Says neither what the automation does nor what went wrong: others may see the screen. */
  name: string
}

/** Tells which ends of runs a person has to hear of: those that have failed, and each automation only now and then. */
export function createSchedulerNotifier({ scheduleName, now }: Needs) {
  const toldAt = new Map<string, number>()
  return ({ kind, payload }: EventEnvelope): AutomationNotice | undefined => {
    if (kind !== 'scheduler-notification' || payload.status !== 'failed' || !('runId' in payload)) return undefined
    const { scheduleId, sessionId } = payload
    if (now() - (toldAt.get(scheduleId) ?? -Infinity) < SCHEDULER_DEDUPE_WINDOW_MS) return undefined
    toldAt.set(scheduleId, now())
    return { sessionId, name: scheduleName(scheduleId) ?? scheduleId }
  }
}
