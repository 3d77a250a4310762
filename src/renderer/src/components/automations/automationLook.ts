import type { Automation, AutomationRunStatus, SchedulerHealth } from '@loomdesk/ipc/areas/scheduler'
import type { ParseKeys } from 'i18next'
import { formatDateTime } from '../../i18n/format.ts'
import { i18n } from '../../i18n/index.ts'
import type { Tone } from '../ui/index.ts'

const filters = {
  all: () => true,
  active: ({ enabled }) => enabled,
  paused: ({ enabled }) => !enabled,
  failing: ({ lastResult }) => lastResult === 'failed',
} satisfies Record<string, (automation: Automation) => boolean>

export type AutomationFilter = keyof typeof filters
export const AUTOMATION_FILTERS = Object.keys(filters) as AutomationFilter[]

export function matchesAutomationFilter(automation: Automation, filter: AutomationFilter): boolean {
  return filters[filter](automation)
}

/** What happens next stands first, and what has no time last. */
export function compareNextRuns(a: Automation, b: Automation): number {
  const [timeA, timeB] = [a, b].map(({ nextExecution }) => (nextExecution ? Date.parse(nextExecution.at) : Infinity))
  return timeA === timeB ? a.name.localeCompare(b.name) : timeA! - timeB!
}

const eventNames: Partial<Record<string, ParseKeys>> = {
  'automation.run.finished': 'automations.eventRunFinished',
  'git.head.changed': 'automations.eventHeadChanged',
  'workspace.files.changed': 'automations.eventFilesChanged',
}

/** Names a kind of event. Those of plug-ins are shown by their ids, since they have no other name. */
export function nameEvent(eventType: string): string {
  const name = eventNames[eventType]
  return name === undefined ? eventType : i18n.t(name)
}

/** Never the pattern, which few people can read. */
export function describeWhen({ eventType, scheduleLabel, description }: Automation): string {
  if (eventType) return i18n.t('automations.byEvent', { eventType: nameEvent(eventType) })
  return scheduleLabel || description || '–'
}

/** Only good and bad have a colour. */
export const runLooks: Record<AutomationRunStatus, { tone: Tone; label: ParseKeys }> = {
  success: { tone: 'success', label: 'automations.resultSuccess' },
  failed: { tone: 'error', label: 'automations.resultFailed' },
  running: { tone: 'neutral', label: 'automations.resultRunning' },
  pending: { tone: 'neutral', label: 'automations.resultPending' },
  aborted: { tone: 'neutral', label: 'automations.resultAborted' },
}

/** Why automations may not run as they should. */
export function listHealthProblems({ running, standby, missedSinceLastStart: count }: SchedulerHealth): string[] {
  if (standby) return [i18n.t('automations.healthStandby')]
  if (!running) return [i18n.t('automations.healthPaused')]
  return count > 0 ? [i18n.t('automations.healthMissed', { count })] : []
}

/** What is no time stays as it is. */
export function formatIsoTime(text: string): string {
  const time = Date.parse(text)
  return Number.isNaN(time) ? text : formatDateTime(time)
}
