import type {
  Automation,
  AutomationDetails,
  AutomationEventEntry,
  AutomationEventType,
  AutomationRun,
  AutomationStats,
  SchedulerHealth,
} from '@loomdesk/ipc/areas/scheduler'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'

/** So many of the automations that were opened stay in memory. */
const KEPT_AUTOMATIONS = 10

const HEALTH_MS = 10_000

export const automationList = new SharedReading<readonly Automation[]>({
  read: () => invoke('scheduler:list', {}),
  follow: (onChange) => followAutomations(() => onChange()),
})

/** Whether anybody is there to start them on time. */
export const schedulerHealth = new SharedReading<SchedulerHealth>({
  read: () => invoke('scheduler:health'),
  follow(onChange) {
    const stop = followAutomations(() => onChange())
    // Polled, as no event tells when another process takes over the automations.
    const timer = setInterval(onChange, HEALTH_MS)
    return () => {
      stop()
      clearInterval(timer)
    }
  },
})

/** Null for one that is gone. */
export const automationOf = readingPerAutomation<AutomationDetails | null>((scheduleId) =>
  invoke('scheduler:inspect', { scheduleId }),
)

/** The newest first. */
export const runsOf = readingPerAutomation<readonly AutomationRun[]>((scheduleId) =>
  invoke('scheduler:executions', { scheduleId }),
)

export const statsOf = readingPerAutomation<AutomationStats | null>((scheduleId) =>
  invoke('scheduler:stats', { scheduleId }),
)

function readingPerAutomation<Value>(read: (scheduleId: string) => Promise<Value>) {
  return storePerKey(
    (scheduleId) =>
      new SharedReading<Value>({
        read: () => read(scheduleId),
        follow: (onChange) =>
          followAutomations((changedId = scheduleId) => {
            if (changedId === scheduleId) onChange()
          }),
      }),
    KEPT_AUTOMATIONS,
  )
}

/** Calls back with the automation that has changed or run, or without one when it may be any. */
function followAutomations(onChange: (scheduleId?: string) => void): () => void {
  return onEvent(({ kind, payload }) => {
    if (kind === 'scheduler-notification') onChange(payload.scheduleId)
    else if (kind === 'remote-tombstone') onChange(payload.id)
    // Times and labels come in the person's language.
    else if (kind === 'config-changed' && payload.keys.includes('language')) onChange()
  })
}

/** What an automation can wait for in place of a time. */
export const eventTypes = new SharedReading<readonly AutomationEventType[]>({
  read: () => invoke('scheduler:eventTypes'),
})

/** The newest first. */
export const eventLog = new SharedReading<readonly AutomationEventEntry[]>({
  read: () => invoke('scheduler:eventLog'),
  follow: (onChange) => followAutomations(() => onChange()),
})
