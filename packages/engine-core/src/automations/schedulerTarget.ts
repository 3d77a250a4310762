import type { ScheduleOwner, ScheduleTargetType } from '@loomdesk/engine-shared'
import type { CronRunRecord } from './cronRecords.ts'

/** What an automation drives that is no agent. */
export interface SchedulerTargetAdapter {
  type: ScheduleTargetType
  execute(context: SchedulerTargetContext): Promise<SchedulerTargetResult>
}

interface SchedulerTargetContext {
  run: CronRunRecord
  owner?: ScheduleOwner | undefined
  /** Of the automation's target. */
  config?: unknown
  /** Nobody is in front of the application. */
  headless?: boolean
  appState?: 'closed' | 'open'
}

interface SchedulerTargetResult {
  /** "queued" when the work goes on after the run. */
  status: 'completed' | 'queued'
  /** What it has made or touched. */
  resourceId?: string
  message?: string
  data?: unknown
}
