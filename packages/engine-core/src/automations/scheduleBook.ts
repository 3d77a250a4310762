import { withoutUndefined } from '@loomdesk/engine-shared'
import { type AutomationEvent, AutomationEventCatalog } from './automationEvents.ts'
import { CronEventIngress, type IngestedEvent } from './cronEventIngress.ts'
import { validateCronPattern } from './cronPattern.ts'
import type { CronEventLogRecord, CronRunRecord, CronRunStatus, CronSpecRecord } from './cronRecords.ts'
import {
  type ExecutionStatus,
  type HubScheduleInput,
  runToExecution,
  type Schedule,
  type ScheduleExecution,
  specToSchedule,
} from './hubSchedule.ts'
import type { SqliteCronStore } from './sqliteCronStore.ts'

/** A change is refused when the automation is no longer the one that the caller has seen. */
interface ChangeOptions {
  expectedRevision?: number
}

interface ExecutionFilter {
  scheduleId?: string
  status?: ExecutionStatus
  limit?: number
}

export interface ScheduleStats {
  scheduleId: string
  totalRuns: number
  /** From 0 to 1, of the runs that have ended. */
  successRate: number
  avgDurationMs?: number
  /** The newest that failed or was cut short. */
  lastFailure?: ScheduleExecution
  tokensUsed?: number
  /** In US dollars. */
  costUsd?: number
}

export interface UpcomingRun {
  scheduleId: string
  name: string
  /** ISO text. */
  nextRunAt: string
}

/** What the statistics look at. */
const STATS_SCAN_LIMIT = 1000

/** The run status for each status of an execution. One that is missing here stands for no run. */
const RUN_STATUS: Partial<Record<ExecutionStatus, CronRunStatus>> = {
  pending: 'queued',
  running: 'running',
  success: 'done',
  failed: 'failed',
  aborted: 'cancelled',
}

/** What people and programs do with automations, and what they read of them. All of it returns at once. */
export class ScheduleBook {
  readonly store: SqliteCronStore
  readonly eventCatalog: AutomationEventCatalog
  readonly #ingress: CronEventIngress

  constructor(store: SqliteCronStore, { eventCatalog = new AutomationEventCatalog() } = {}) {
    this.store = store
    this.eventCatalog = eventCatalog
    this.#ingress = new CronEventIngress({ store })
  }

  /** Answers when such an automation would run next, or one that is stored with these changes. Throws what is wrong. */
  checkSchedule(input: Partial<HubScheduleInput>, stored?: CronSpecRecord): string | undefined {
    this.#requireKnownEvent(input, stored)
    return this.store.checkHubSchedule(input, stored)
  }

  createSchedule(input: HubScheduleInput): Schedule {
    if (Boolean(input.cronPattern?.trim()) === Boolean(input.eventType?.trim())) {
      throw new Error('exactly one of cronPattern or eventType is required to create a schedule')
    }
    if (input.cronPattern) validateCronPattern(input.cronPattern)
    this.#requireKnownEvent(input)
    if (!input.workspaceRoot?.trim()) throw new Error('workspaceRoot is required for schedules')
    return specToSchedule(this.store.createHubSchedule(input))
  }

  /** Nothing when there is no such automation. */
  updateSchedule(
    scheduleId: string,
    updates: Partial<HubScheduleInput>,
    { expectedRevision }: ChangeOptions = {},
  ): Schedule | undefined {
    if (typeof updates.cronPattern === 'string') validateCronPattern(updates.cronPattern)
    const stored = this.store.getSchedule(scheduleId)
    if (!stored) return undefined
    this.#requireKnownEvent(updates, stored)
    const workspaceRoot = updates.workspaceRoot === undefined ? stored.workspaceRoot : updates.workspaceRoot?.trim()
    if ((updates.enabled ?? stored.enabled) && !workspaceRoot) {
      throw new Error('workspaceRoot is required for enabled schedules')
    }
    const record = this.store.updateHubSchedule(scheduleId, updates, expectedRevision)
    return record && specToSchedule(record)
  }

  pauseSchedule(scheduleId: string, options?: ChangeOptions): Schedule | undefined {
    return this.updateSchedule(scheduleId, { enabled: false }, options)
  }

  resumeSchedule(scheduleId: string, options?: ChangeOptions): Schedule | undefined {
    return this.updateSchedule(scheduleId, { enabled: true }, options)
  }

  deleteSchedule(scheduleId: string, { expectedRevision }: ChangeOptions = {}): boolean {
    return this.store.deleteHubSchedule(scheduleId, expectedRevision)
  }

  getSchedule(scheduleId: string): Schedule | undefined {
    const record = this.store.getSchedule(scheduleId)
    return record && specToSchedule(record)
  }

  getScheduleSpec(scheduleId: string): CronSpecRecord | undefined {
    return this.store.getSchedule(scheduleId)
  }

  /** The newest first. */
  listSchedules(options?: Parameters<SqliteCronStore['listSchedules']>[0]): Schedule[] {
    return this.store.listSchedules(options).map(specToSchedule)
  }

  listSpecs(options?: Parameters<SqliteCronStore['listSpecs']>[0]): CronSpecRecord[] {
    return this.store.listSpecs(options)
  }

  /** Queues a run and does not wait for it. Nothing when the automation is paused, or cannot run. */
  triggerScheduleNowDetached(scheduleId: string): Pick<ScheduleExecution, 'executionId' | 'status'> | undefined {
    const run = this.store.enqueueHubScheduleRun(scheduleId)
    return run && { executionId: run.runId, status: runToExecution(run, scheduleId).status }
  }

  /** The newest first. */
  listScheduleExecutions({ scheduleId, status, limit }: ExecutionFilter = {}): ScheduleExecution[] {
    const runStatus = status && RUN_STATUS[status]
    if (status && !runStatus) return []
    const runs = this.store.listScheduleRuns(withoutUndefined({ scheduleId, status: runStatus, limit }))
    const idOf = this.#createIdReader()
    return runs.map((run) => runToExecution(run, scheduleId ?? idOf(run)))
  }

  getScheduleStats(scheduleId: string): ScheduleStats {
    const executions = this.listScheduleExecutions({ scheduleId, limit: STATS_SCAN_LIMIT })
    const successes = executions.filter(({ status }) => status === 'success')
    const failures = executions.filter(({ status }) => status === 'failed' || status === 'aborted')
    const ended = successes.length + failures.length
    const durations = executions.flatMap(({ durationMs }) => durationMs ?? [])
    return withoutUndefined<ScheduleStats>({
      scheduleId,
      totalRuns: executions.length,
      successRate: ended === 0 ? 0 : successes.length / ended,
      avgDurationMs: durations.length > 0 ? Math.round(sum(durations)! / durations.length) : undefined,
      lastFailure: failures[0],
      tokensUsed: sum(executions.flatMap(({ tokensUsed }) => tokensUsed ?? [])),
      costUsd: sum(executions.flatMap(({ costUsd }) => costUsd ?? [])),
    })
  }

  /** The newest run of each automation, by the automation's public id. */
  getLastExecutions(): Map<string, ScheduleExecution> {
    return new Map([...this.store.lastRunByScheduleId()].map(([id, run]) => [id, runToExecution(run, id)]))
  }

  /** The soonest first. */
  getUpcomingRuns(limit = 20): UpcomingRun[] {
    return this.store
      .listSpecs({ triggerKind: 'schedule', enabled: true })
      .flatMap(({ externalId, title, nextRunAt }) =>
        nextRunAt === undefined ? [] : { scheduleId: externalId, name: title, nextRunAt },
      )
      .toSorted((a, b) => (a.nextRunAt < b.nextRunAt ? -1 : 1))
      .slice(0, limit)
  }

  /** The runs that wait for their turn. */
  listUpcomingRuns(limit = 200): CronRunRecord[] {
    return this.store.listRuns({ status: 'queued', limit })
  }

  getRun(runId: string): CronRunRecord | undefined {
    return this.store.getRun(runId)
  }

  listRuns(options?: Parameters<SqliteCronStore['listRuns']>[0]): CronRunRecord[] {
    return this.store.listRuns(options)
  }

  /** Queues the runs of the automations that wait for such an event. Throws for a kind of event that nobody knows. */
  ingestEvent(event: AutomationEvent): IngestedEvent {
    this.eventCatalog.assertKnown(event.eventType)
    return this.#ingress.ingestEvent(event)
  }

  listEventLogs(options?: Parameters<SqliteCronStore['listEventLogs']>[0]): CronEventLogRecord[] {
    return this.store.listEventLogs(options)
  }

  getEventLog(eventId: string): CronEventLogRecord | undefined {
    return this.store.getEventLog(eventId)
  }

  #requireKnownEvent({ eventType }: Partial<HubScheduleInput>, stored?: CronSpecRecord): void {
    // The plug-in that brings the type of a stored one may be away for a while.
    if (eventType && eventType !== stored?.eventType) this.eventCatalog.assertKnown(eventType)
  }

  /** Looks each automation up once, however many runs it has. */
  #createIdReader(): (run: CronRunRecord) => string {
    const ids = new Map<string, string>()
    return (run) => {
      const id = ids.get(run.specId) ?? this.scheduleIdForRun(run)
      ids.set(run.specId, id)
      return id
    }
  }

  /** Throws for a damaged database. */
  protected scheduleIdForRun({ runId, specId }: CronRunRecord): string {
    const spec = this.store.getSpec(specId)
    if (!spec) throw new Error(`cron run ${runId} points to a missing spec ${specId}`)
    return spec.externalId
  }
}

/** Nothing without numbers: unknown is not zero. */
function sum(numbers: readonly number[]): number | undefined {
  return numbers.length === 0 ? undefined : numbers.reduce((total, number) => total + number, 0)
}
