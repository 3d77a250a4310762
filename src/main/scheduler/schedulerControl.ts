import {
  type CronSpecsLocation,
  readCronRunReport,
  type ScheduleBook,
  ScheduleRevisionConflict,
} from '@loomdesk/engine-core'
import type { ChannelAnswer, ChannelRequest, EventEnvelope } from '@loomdesk/ipc'
import type {
  Automation,
  AutomationDetails,
  AutomationEventEntry,
  AutomationRun,
  AutomationStats,
  AutomationTask,
  SchedulerNotification,
  WorkflowLink,
} from '@loomdesk/ipc/areas/scheduler'
import type { ApprovalGate } from '../approvals/index.ts'
import {
  presentSchedulerExecution,
  presentSchedulerSchedule,
  presentSchedulerStats,
  publicStatus,
} from './schedulerPresenter.ts'

export type ScheduleAction = 'create' | 'update' | 'pause' | 'resume' | 'delete' | 'run'

interface Needs {
  /** Asked for at each use, so that the automations are opened no sooner than somebody needs them. */
  getService(): ScheduleBook
  specs: CronSpecsLocation
  approvals: Pick<ApprovalGate, 'confirm'>
  broadcast(event: EventEnvelope): void
  getLocale(): string
  /** The tasks of a workflow that an automation runs. */
  readTasks(workflow: WorkflowLink): AutomationTask[] | undefined
}

/** How many runs are shown when somebody opens an automation. */
const DEFAULT_EXECUTIONS_LIMIT = 50

/** Somebody has changed the automation since the caller has seen it. */
class SchedulerRevisionConflictError extends Error {
  readonly code = 'SCHEDULER_REVISION_CONFLICT'
  readonly scheduleId: string
  readonly currentRevision: number

  constructor(scheduleId: string, currentRevision: number) {
    // Devices from afar get the message alone, and recognise a conflict by its words.
    super(`Schedule ${scheduleId} changed; reload before retrying (revision ${currentRevision}).`)
    this.scheduleId = scheduleId
    this.currentRevision = currentRevision
  }
}

/** The person has said no, which is no failure of the automations. */
class SchedulerApprovalDeniedError extends Error {
  readonly code = 'SCHEDULER_APPROVAL_DENIED'
  readonly action: ScheduleAction

  constructor(action: ScheduleAction) {
    super(`Scheduler ${action} was denied.`)
    this.action = action
  }
}

/** The one door to automations, for interfaces and agents: who changes one here is asked first, and all others hear of it. */
export class SchedulerControl {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The newest first. */
  list({ enabled, limit }: ChannelRequest<'scheduler:list'> = {}): Automation[] {
    const service = this.#needs.getService()
    const lastExecutions = service.getLastExecutions()
    const locale = this.#needs.getLocale()
    return service.store
      .listSchedules({ ...(enabled !== undefined && { enabled }), ...(limit !== undefined && { limit }) })
      .map((record) => presentSchedulerSchedule(record, lastExecutions.get(record.externalId), locale))
  }

  inspect(scheduleId: string): AutomationDetails | null {
    const automation = this.#present(scheduleId)
    if (!automation) return null
    const tasks = automation.workflow && this.#needs.readTasks(automation.workflow)
    const { prompt = '' } = this.#needs.getService().getScheduleSpec(scheduleId) ?? {}
    return { ...automation, prompt, ...(tasks && { tasks }) }
  }

  /** The newest first. */
  executions({
    scheduleId,
    limit = DEFAULT_EXECUTIONS_LIMIT,
  }: ChannelRequest<'scheduler:executions'>): AutomationRun[] {
    const service = this.#needs.getService()
    const record = service.getScheduleSpec(scheduleId)
    if (!record) return []
    const context = { timezone: record.timezone, locale: this.#needs.getLocale() }
    return service
      .listScheduleExecutions({ scheduleId, limit })
      .map((execution) => presentSchedulerExecution(execution, context))
  }

  stats(scheduleId: string): AutomationStats | null {
    const service = this.#needs.getService()
    if (!service.getScheduleSpec(scheduleId)) return null
    return presentSchedulerStats(service.getScheduleStats(scheduleId))
  }

  async report({ scheduleId, runId }: ChannelRequest<'scheduler:report'>): Promise<ChannelAnswer<'scheduler:report'>> {
    const service = this.#needs.getService()
    const record = service.getScheduleSpec(scheduleId)
    if (!record) return null
    const run = service.getRun(runId)
    if (run && run.specId !== record.specId) {
      throw new Error(`Run ${runId} does not belong to schedule ${scheduleId}`)
    }
    const markdown = await readCronRunReport(runId, this.#needs.specs)
    return markdown === undefined ? null : { runId, markdown }
  }

  eventLog(options: { limit?: number } = {}): AutomationEventEntry[] {
    return this.#needs
      .getService()
      .listEventLogs(options)
      .map(({ processingStatus, error, ...event }) => ({
        eventId: event.eventId,
        eventType: event.eventType,
        source: event.source,
        receivedAt: event.receivedAt,
        status: processingStatus as AutomationEventEntry['status'],
        matchedSpecCount: event.matchedSpecCount,
        queuedRunCount: event.queuedRunCount,
        ...(error !== undefined && { error }),
      }))
  }

  async pause(input: ChannelRequest<'scheduler:pause'>): Promise<Automation> {
    await this.#authorize('pause', input)
    return this.#setEnabled('pause', input)
  }

  async resume(input: ChannelRequest<'scheduler:resume'>): Promise<Automation> {
    await this.#authorize('resume', input)
    return this.#setEnabled('resume', input)
  }

  async delete(input: ChannelRequest<'scheduler:delete'>): Promise<void> {
    const { scheduleId: id, expectedRevision: revision } = input
    await this.#authorize('delete', input)
    const service = this.#needs.getService()
    const isDeleted = refuseConflicts(id, () => service.deleteSchedule(id, { expectedRevision: revision }))
    if (!isDeleted) throw notFound(id)
    this.notify({ status: 'accepted', scheduleId: id, operation: 'delete', revision })
    this.#needs.broadcast({ kind: 'remote-tombstone', payload: { resource: 'schedule', id, revision } })
  }

  /** Answers as soon as the run waits for its turn. */
  async run(input: ChannelRequest<'scheduler:run'>): Promise<ChannelAnswer<'scheduler:run'>> {
    const { scheduleId } = input
    await this.#authorize('run', input)
    const queued = this.#needs.getService().triggerScheduleNowDetached(scheduleId)
    if (!queued) {
      const error = 'schedule unavailable or paused'
      this.notify({ status: 'failed', scheduleId, operation: 'run', error })
      throw new Error(`Schedule ${scheduleId} is unavailable or paused`)
    }
    const { executionId } = queued
    const status = publicStatus(queued.status)
    this.notify({ status: 'queued', scheduleId, executionId, executionStatus: status })
    return { executionId, status }
  }

  notify(payload: SchedulerNotification): void {
    this.#needs.broadcast({ kind: 'scheduler-notification', payload })
  }

  /** One card for each change, in every mode. */
  async #authorize(
    action: ScheduleAction,
    { scheduleId, approvalSessionId: sessionId }: { scheduleId: string; approvalSessionId: string },
  ): Promise<void> {
    const { title } = this.#needs.getService().getScheduleSpec(scheduleId) ?? {}
    const input = { scheduleId, ...(title !== undefined && { name: title }) }
    const { approved } = await this.#needs.approvals.confirm({ sessionId, toolName: `scheduler_${action}`, input })
    if (!approved) throw new SchedulerApprovalDeniedError(action)
  }

  #setEnabled(
    operation: 'pause' | 'resume',
    { scheduleId, expectedRevision }: { scheduleId: string; expectedRevision: number },
  ): Automation {
    const service = this.#needs.getService()
    const changed = refuseConflicts(scheduleId, () =>
      operation === 'pause'
        ? service.pauseSchedule(scheduleId, { expectedRevision })
        : service.resumeSchedule(scheduleId, { expectedRevision }),
    )
    if (!changed) throw notFound(scheduleId)
    const automation = this.#present(scheduleId)
    if (!automation) throw new Error(`Schedule ${scheduleId} disappeared after update`)
    this.notify({ status: 'accepted', scheduleId, operation, revision: automation.revision })
    return automation
  }

  #present(scheduleId: string): Automation | undefined {
    const service = this.#needs.getService()
    const record = service.getScheduleSpec(scheduleId)
    const [last] = record ? service.listScheduleExecutions({ scheduleId, limit: 1 }) : []
    return record && presentSchedulerSchedule(record, last, this.#needs.getLocale())
  }
}

function refuseConflicts<T>(scheduleId: string, change: () => T): T {
  try {
    return change()
  } catch (error) {
    if (error instanceof ScheduleRevisionConflict) {
      throw new SchedulerRevisionConflictError(scheduleId, error.currentRevision)
    }
    throw error
  }
}

function notFound(scheduleId: string): Error {
  return new Error(`Schedule ${scheduleId} not found`)
}
