import type { ScheduleOwner, ScheduleTargetType } from '@loomdesk/engine-shared'
import type { CronRunRecord } from './cronRecords.ts'

/** What an automation drives that is no agent. */
export interface SchedulerTargetAdapter {
  type: ScheduleTargetType
  execute(context: SchedulerTargetContext): Promise<SchedulerTargetResult>
}

export interface SchedulerTargetContext {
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

type SchedulerTargetErrorCode =
  | 'duplicate-maintenance-service'
  | 'invalid-maintenance-service'
  | 'invalid-target-config'
  | 'unknown-maintenance-service'

export class SchedulerTargetError extends Error {
  readonly code: SchedulerTargetErrorCode

  constructor(code: SchedulerTargetErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

export function isHeadless({ headless, appState }: SchedulerTargetContext): boolean {
  return headless === true || appState === 'closed'
}
