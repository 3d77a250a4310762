/*
 * Reads automations from the ScheduleBook and presents them, and carries out changes to them. A
 * change that a caller requests first goes through #authorize, then to the book with the revision
 * the caller has seen, and is then told to all through notify; setAllEnabled alone skips the
 * question. Nothing is cached here: the service is asked for again at each use, and an automation
 * is read anew after a change, so that answers and messages carry its new revision. Tasks live
 * apart from the automations, and are released only after the change that gave them up is stored.
 */
import {
  type CronSpecsLocation,
  readCronRunReport,
  type ScheduleBook,
  ScheduleRevisionConflict,
} from '@loomdesk/engine-core/automations'
import { findRootSession, formatError, withoutUndefined } from '@loomdesk/engine-shared'
import { type ChannelAnswer, type ChannelRequest, type EventEnvelope, localizedError } from '@loomdesk/ipc'
import type {
  Automation,
  AutomationCreateInput,
  AutomationDetails,
  AutomationEventEntry,
  AutomationEventType,
  AutomationRun,
  AutomationStats,
  AutomationTask,
  AutomationUpdateInput,
  SchedulerNotification,
  WorkflowLink,
} from '@loomdesk/ipc/areas/scheduler'
import type { ApprovalGate } from '../approvals/index.ts'
import type { Logger } from '../platform/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { AutomationTasks } from './automationTasks.ts'
import { schedulerMetadata, toScheduleInput } from './scheduleInput.ts'
import {
  formatMoment,
  presentEventType,
  presentSchedulerExecution,
  presentSchedulerSchedule,
  presentSchedulerStats,
  publicStatus,
} from './schedulerPresenter.ts'

/**
 * Also makes up the tool name of the approval, such as scheduler_pause for pause.
 */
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
  tasks: AutomationTasks
  sessions: { store: Pick<SessionManager['store'], 'requireRecord'> }
  log: Pick<Logger, 'warn'>
  /** Follows each change of the automations. */
  onSchedulesChanged(): void
}

/** The caller of a change, whose person is asked about it. */
interface Caller {
  /** Where the person is asked. */
  approvalSessionId: string
  /** Takes the question back. */
  signal?: AbortSignal | undefined
}

/** How many runs are shown when somebody opens an automation. */
const DEFAULT_EXECUTIONS_LIMIT = 50

/** The change conflicts with a newer revision of the automation. */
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

  /**
   * An undefined reason gives the default sentence, which #authorize relies on when the person
   * refuses.
   */
  constructor(action: ScheduleAction, reason = `Scheduler ${action} was denied.`) {
    super(reason)
    this.action = action
  }
}

/** The one door to automations, for interfaces and agents: who changes one here is asked first, and all others hear of it. */
export class SchedulerControl {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The newest first. All of them, unless the caller wants only so many. */
  list({ enabled, limit = Number.MAX_SAFE_INTEGER }: ChannelRequest<'scheduler:list'> = {}): Automation[] {
    const service = this.#needs.getService()
    // Read once for the whole list, by schedule id, so that no record needs a query of its own.
    const lastExecutions = service.getLastExecutions()
    const locale = this.#needs.getLocale()
    return service.store
      .listSchedules({ ...(enabled !== undefined && { enabled }), limit })
      .map((record) => presentSchedulerSchedule(record, lastExecutions.get(record.externalId), locale))
  }

  /**
   * Null when there is no such automation. The tasks are left out when it has no workflow or when
   * they cannot be found.
   */
  inspect(scheduleId: string): AutomationDetails | null {
    const automation = this.#present(scheduleId)
    if (!automation) return null
    const tasks = automation.workflow && this.#needs.readTasks(automation.workflow)
    const { prompt = '' } = this.#needs.getService().getScheduleSpec(scheduleId) ?? {}
    return { ...automation, prompt, ...(tasks && { tasks }) }
  }

  findName(scheduleId: string): string | undefined {
    return this.#needs.getService().getScheduleSpec(scheduleId)?.title
  }

  /** The name of an automation that runs this version. Any may be in use while the automations cannot be read. */
  findWorkflowUser(workflowId: string, version: number): string | undefined {
    try {
      return this.#findUser({ workflowId, version })?.name
    } catch (error) {
      this.#needs.log.warn({ err: error }, 'The automations cannot be read')
      // Stands in for the name of an automation: an undefined here would mean that nobody uses the
      // version.
      return 'automations.db'
    }
  }

  /** Throws when there is no such automation. */
  require(scheduleId: string): Automation {
    const automation = this.#present(scheduleId)
    if (!automation) throw notFound(scheduleId)
    return automation
  }

  /** The newest first. */
  executions({
    scheduleId,
    limit = DEFAULT_EXECUTIONS_LIMIT,
  }: ChannelRequest<'scheduler:executions'>): AutomationRun[] {
    const service = this.#needs.getService()
    const record = service.getScheduleSpec(scheduleId)
    // An unknown automation has an empty list of runs, whereas inspect, stats and report answer
    // null.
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

  /**
   * Null means that the automation is unknown or that the run has no report. A run of another
   * automation is an error instead.
   */
  async report({ scheduleId, runId }: ChannelRequest<'scheduler:report'>): Promise<ChannelAnswer<'scheduler:report'>> {
    const service = this.#needs.getService()
    const record = service.getScheduleSpec(scheduleId)
    if (!record) return null
    const run = service.getRun(runId)
    // A run points to its automation by specId, not by the scheduleId that the caller has, which
    // is why the record is loaded first.
    if (run && run.specId !== record.specId) {
      throw new Error(`Run ${runId} does not belong to schedule ${scheduleId}`)
    }
    const markdown = await readCronRunReport(runId, this.#needs.specs)
    return markdown === undefined ? null : { runId, markdown }
  }

  /**
   * Picks the fields by name, so that the rest of an entry, such as the payload of the event,
   * stays behind.
   */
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

  eventTypes(): AutomationEventType[] {
    const { getLocale, getService } = this.#needs
    return getService()
      .eventCatalog.list()
      .map((type) => presentEventType(type, getLocale()))
  }

  /** Asks the person before anything is stored. */
  async create(input: AutomationCreateInput & Caller): Promise<Automation> {
    // The fields taken out here are no part of the schedule itself: owner and target go into the
    // metadata, tasks are published apart, and the session and signal serve the approval.
    const { approvalSessionId, signal: _, owner, target, tasks, ...fields } = input
    const { name, prompt = '' } = fields
    // A prompt of blanks alone counts as none.
    if (!tasks && prompt.trim() === '') {
      throw localizedError('Say what the automation is to do.', 'automationFailures.nothing-to-do')
    }
    // The automation takes its environment from the root of the asking session, even when a
    // session below that root asks.
    const { environmentId } = this.#needs.sessions.store.requireRecord(findRootSession(approvalSessionId))
    // The empty prompt comes last in the spread, so that it wins over a prompt given along with
    // tasks.
    const schedule = { ...toScheduleInput(fields), name, environmentId, ...(tasks && { prompt: '' }) }
    // Comes before the approval, because the person is shown the next run that it works out.
    const nextRunAt = this.#needs.getService().checkSchedule(schedule)
    // An empty model id becomes undefined and so drops out of the question.
    const modelId = input.modelId || undefined
    await this.#authorize('create', input, this.#describeChange({ ...input, modelId }, nextRunAt))

    // Handed to publish when there are tasks, which calls it with the link to the stored workflow;
    // without tasks it is called directly and stores no link.
    const save = (workflow?: WorkflowLink) =>
      this.#needs.getService().createSchedule({ ...schedule, metadata: schedulerMetadata({ owner, target, workflow }) })
    const { scheduleId } = tasks ? await this.#needs.tasks.publish({ name, owner }, tasks, save) : save()
    return this.#tellChanged('create', scheduleId)
  }

  /** Fields that are absent stay as they are. A prompt takes the place of tasks, and the other way round. */
  async update(input: AutomationUpdateInput & Caller): Promise<Automation> {
    const { scheduleId, expectedRevision, approvalSessionId: _, signal: __, owner, target, tasks, ...fields } = input
    const { prompt = '' } = fields
    const changes = { ...toScheduleInput(fields), ...(tasks && { prompt: '' }) }
    // Throws for an unknown automation before the person is bothered. The stored timezone serves
    // the question when the input names none.
    const { timezone } = this.require(scheduleId)
    const service = this.#needs.getService()
    // The stored spec goes along, since the changes may hold only a few of the fields.
    const nextRunAt = service.checkSchedule(changes, service.getScheduleSpec(scheduleId))
    await this.#authorize('update', input, this.#describeChange({ timezone, ...input }, nextRunAt))

    // Read again, because the automation may have changed or gone while the person was deciding.
    // This state also names the tasks to release at the end.
    const before = this.require(scheduleId)
    // A link replaces the tasks, null removes them, and undefined keeps the stored ones.
    const save = (workflow?: WorkflowLink | null) => {
      const service = this.#needs.getService()
      // Starts from the metadata stored at this moment, so that what the input leaves out is kept.
      const metadata = schedulerMetadata({ owner, target, workflow }, service.getSchedule(scheduleId)?.metadata)
      // The revision is the one the caller saw, so a change made while the question was open ends
      // in a conflict and is not overwritten.
      const changed = refuseConflicts(scheduleId, () =>
        service.updateSchedule(scheduleId, { ...changes, metadata }, { expectedRevision }),
      )
      if (!changed) throw notFound(scheduleId)
    }
    // A new owner must already count when the tasks are published, though the automation still has
    // the old one.
    if (tasks) await this.#needs.tasks.publish({ ...before, ...(owner && { owner }) }, tasks, save)
    else save(prompt.trim() === '' ? undefined : null)
    const changed = this.#tellChanged('update', scheduleId)
    // Without a workflow now, the automation may have left tasks behind, as when the prompt "Check
    // the build" replaced them. A change of the name alone keeps the link, and nothing is
    // released.
    if (!changed.workflow) await this.#releaseTasks(before)
    return changed
  }

  /**
   * The revision is compared only after the person has answered, so a newer change made meanwhile
   * is refused as a conflict. The same holds for resume.
   */
  async pause(input: ChannelRequest<'scheduler:pause'> & Caller): Promise<Automation> {
    await this.#authorize('pause', input)
    return this.#setEnabled('pause', input)
  }

  async resume(input: ChannelRequest<'scheduler:resume'> & Caller): Promise<Automation> {
    await this.#authorize('resume', input)
    return this.#setEnabled('resume', input)
  }

  /** How many could run by themselves, and how many of them are paused. */
  readStatus(): { total: number; paused: number } {
    // An automation with a problem counts in neither number: of three, one active, one paused and
    // one broken, the total is 2 and paused is 1.
    const usable = this.list().filter(({ problem }) => problem === undefined)
    return { total: usable.length, paused: usable.filter(({ enabled }) => !enabled).length }
  }

  /**
   * Pauses or resumes all automations without an approval, for the person's own click outside of the window. It throws
   * after it has tried them all.
   */
  setAllEnabled(isOn: boolean): void {
    const failures: unknown[] = []
    for (const { scheduleId, revision, enabled, problem } of this.list()) {
      // One that is already in the wanted state gets no write and no message.
      if (enabled === isOn || problem !== undefined) continue
      try {
        // Uses the revision from the list, so an automation changed since then fails with a
        // conflict, and the loop still goes on to the others.
        this.#setEnabled(isOn ? 'resume' : 'pause', { scheduleId, expectedRevision: revision })
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length > 0) throw new Error(failures.map(formatError).join('\n'))
  }

  /** Deletes an automation with its tasks, unless another automation runs them. */
  async delete(input: ChannelRequest<'scheduler:delete'> & Caller): Promise<void> {
    const { scheduleId: id, expectedRevision: revision } = input
    await this.#authorize('delete', input)
    const service = this.#needs.getService()
    // Read before it is deleted, because its link to the tasks is needed afterwards and can no
    // longer be read then.
    const deleted = this.require(id)
    const isDeleted = refuseConflicts(id, () => service.deleteSchedule(id, { expectedRevision: revision }))
    if (!isDeleted) throw notFound(id)
    // Comes after the deletion, or the automation itself would still count as a user of its tasks.
    await this.#releaseTasks(deleted)
    // The automation cannot be presented any more, so the revision told is the one the caller
    // expected, which the deletion has just confirmed.
    this.notify({ status: 'accepted', scheduleId: id, operation: 'delete', revision })
    this.#needs.broadcast({ kind: 'remote-tombstone', payload: { resource: 'schedule', id, revision } })
  }

  /** Answers as soon as the run waits for its turn. */
  async run(input: ChannelRequest<'scheduler:run'> & Caller): Promise<ChannelAnswer<'scheduler:run'>> {
    const { scheduleId } = input
    await this.#authorize('run', input)
    const queued = this.#needs.getService().triggerScheduleNowDetached(scheduleId)
    if (!queued) {
      const error = 'schedule unavailable or paused'
      // Told to all as well as thrown, so that interfaces other than the caller learn that no run
      // has started.
      this.notify({ status: 'failed', scheduleId, operation: 'run', error })
      throw new Error(`Schedule ${scheduleId} is unavailable or paused`)
    }
    const { executionId } = queued
    const status = publicStatus(queued.status)
    // A queued run is no change of the automation, so notify does not call onSchedulesChanged for
    // it.
    this.notify({ status: 'queued', scheduleId, executionId, executionStatus: status })
    return { executionId, status }
  }

  notify(payload: SchedulerNotification): void {
    this.#needs.broadcast({ kind: 'scheduler-notification', payload })
    // Only accepted stands for a stored change; queued and failed messages are merely passed on.
    if (payload.status === 'accepted') this.#needs.onSchedulesChanged()
  }

  /** Has the person approve a change, in every mode. */
  async #authorize(
    action: ScheduleAction,
    { scheduleId, approvalSessionId: sessionId, signal }: Caller & { scheduleId?: string },
    { name: newName, ...details }: { name?: string | undefined } = {},
  ): Promise<void> {
    // An existing automation is asked about under its stored name, and a new one under the name it
    // is to get.
    const title = scheduleId === undefined ? newName : this.findName(scheduleId)
    // Renaming "Backup" to "Nightly" shows both, as name and newName. If the name stays the same,
    // or the automation is new, newName is dropped.
    const input = withoutUndefined({
      scheduleId,
      name: title,
      newName: newName === title ? undefined : newName,
      ...details,
    })
    const toolName = `scheduler_${action}`
    const answer = await this.#needs.approvals.confirm({ sessionId, toolName, input, ...(signal && { signal }) })
    // When the person refused, the reason is left undefined and the error uses its own sentence;
    // otherwise the reason from the approval is passed on.
    if (!answer.approved)
      throw new SchedulerApprovalDeniedError(action, answer.refusedByPerson ? undefined : answer.reason)
  }

  /** What the person reads before they say yes: when, where, with which tools, and what. */
  #describeChange(
    input: Partial<AutomationCreateInput | AutomationUpdateInput> & { timezone: string },
    nextRunAt: string | undefined,
  ): { name?: string | undefined } {
    const { name, scheduleLabel, cronPattern, eventType, timezone, endsAt, workspaceRoot, cwd, tools } = input
    const { description, enabled, mode, modelId, prompt, tasks, webhookEnabled } = input
    const event = this.eventTypes().find((known) => known.eventType === eventType?.trim())
    // The first that is not empty wins: the label, the cron pattern, the description of the event,
    // its bare type. With only "0 8 * * *" given, the person reads the pattern itself.
    const schedule = scheduleLabel || cronPattern || event?.description || eventType
    // Times are told in the timezone of the automation, which may differ from the person's own.
    const tell = (time: string) => formatMoment(Date.parse(time), timezone, this.#needs.getLocale())
    // Only what the input holds is shown. An update of the prompt alone has no schedule, so
    // timezone and next run drop out; an event shows no timezone either.
    return withoutUndefined({
      name,
      description,
      enabled,
      webhookEnabled,
      schedule,
      timezone: schedule && !eventType ? timezone : undefined,
      nextRun: schedule && nextRunAt && tell(nextRunAt),
      until: endsAt && tell(endsAt),
      folder: cwd ?? workspaceRoot,
      tools,
      mode,
      model: modelId,
      prompt,
      tasks: tasks?.map(({ objective }) => objective),
    })
  }

  #findUser({ workflowId, version }: WorkflowLink): Automation | undefined {
    // Searches paused automations too, as they need their tasks once resumed. Both id and version
    // must match, so another version of the same workflow is no use of this one.
    return this.list().find(({ workflow }) => workflow?.workflowId === workflowId && workflow.version === version)
  }

  #tellChanged(operation: 'create' | 'update' | 'pause' | 'resume', scheduleId: string): Automation {
    // Read after the write, so that the message and the answer carry the new revision.
    const automation = this.#present(scheduleId)
    if (!automation) throw new Error(`Schedule ${scheduleId} disappeared after update`)
    this.notify({ status: 'accepted', scheduleId, operation, revision: automation.revision })
    return automation
  }

  /** The change itself has been made, so nothing that fails here undoes it. */
  async #releaseTasks(automation: Automation): Promise<void> {
    try {
      // The callback looks at the automations as they are after the change, so tasks shared with
      // another automation are found to be in use.
      await this.#needs.tasks.release(automation, (workflow) => this.#findUser(workflow) !== undefined)
    } catch (error) {
      const { scheduleId } = automation
      this.#needs.log.warn({ err: error, scheduleId }, 'The tasks of an automation could not be removed')
    }
  }

  /**
   * Asks nobody: pause and resume have the approval before they come here, and setAllEnabled needs
   * none.
   */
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
    return this.#tellChanged(operation, scheduleId)
  }

  #present(scheduleId: string): Automation | undefined {
    const service = this.#needs.getService()
    const record = service.getScheduleSpec(scheduleId)
    // Runs come newest first, so a limit of 1 gives the last one. An automation that never ran has
    // none.
    const [last] = record ? service.listScheduleExecutions({ scheduleId, limit: 1 }) : []
    return record && presentSchedulerSchedule(record, last, this.#needs.getLocale())
  }
}

/**
 * Turns the engine's conflict into the error with a code of its own and lets all other errors
 * through. The change must be synchronous, since a rejected promise would slip past this catch.
 */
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
