import {
  type AgentTool,
  type EngineLogger,
  formatError,
  isRecord,
  leveledLog,
  LONGEST_DELAY_MS,
  raceWithAbort,
  type ScheduleTarget,
  type WorkflowLink,
} from '@loomdesk/engine-shared'
import {
  type AutomationRunContext,
  type AutomationRuntimeHandlers,
  AutomationStoppedError,
  AutomationUnreachedError,
  type AutomationWork,
} from './automationRuntime.ts'
import type { CronMaterializer } from './cronMaterializer.ts'
import type { CronRunRecord, CronSpecRecord } from './cronRecords.ts'
import type { CronClaim } from './cronRunStore.ts'
import { canRun, runToExecution } from './hubSchedule.ts'
import { ResourceLimiter } from './resourceLimiter.ts'
import { evaluateScheduledRunGuards, type ScheduledRunGuards } from './runGuards.ts'
import { type RunReportData, writeCronRunReport } from './runReport.ts'
import type { SchedulerTargetAdapter } from './schedulerTarget.ts'
import type { CronSpecsLocation } from './specFile.ts'
import { readScheduleOwner, readSchedulePermissions, readScheduleTarget, readWorkflowTarget } from './specMetadata.ts'
import type { SqliteCronStore } from './sqliteCronStore.ts'
import { buildStartRequest } from './startRequest.ts'

export interface CronRunnerOptions {
  store: SqliteCronStore
  /** Beside the files of automations lie the reports of runs. */
  specs: CronSpecsLocation
  materializer: CronMaterializer
  runtimeHandlers: AutomationRuntimeHandlers
  /** Works a version of a workflow off in a session, and answers its last words. */
  runWorkflow?: (workflow: WorkflowLink, sessionId: string, context: AutomationRunContext) => Promise<string>
  /** For automations that drive something else than an agent. */
  targets?: readonly SchedulerTargetAdapter[]
  guards?: ScheduledRunGuards
  /** Told of each run that has ended or waits again, also one that never began. */
  onRunEnded?: (scheduleId: string, run: CronRunRecord) => void
  /** Told of what people and other programs may wait for: runs that have done their work or have failed. */
  eventPublisher?: (eventType: string, payload: Record<string, unknown>) => void
  logger?: EngineLogger
  pollIntervalMs?: number
  claimLeaseSeconds?: number
  globalMaxConcurrency?: number
  /** Every agent has them, beside the tools of its automation. */
  extraTools?: readonly AgentTool[]
  ownerId?: string
  /** No other process runs automations while this one does, so what still counts as at work at its start was cut short. */
  isAlone?: boolean
  now?: () => number
}

interface ActiveRun {
  spec: CronSpecRecord
  claim: CronClaim
  groupKey: string
  startedAt: number
  stop: AbortController
  sessionId?: string
  work: AutomationWork
  /** Settles when nothing works for the run any more. */
  ended: Promise<void>
  /** Somebody has written down how it has ended, or has put it back. */
  isSettled: boolean
}

interface ConcurrencyGroup {
  key: string
  maxConcurrent: number
}

const DEFAULT_POLL_INTERVAL_MS = 2000
const DEFAULT_CLAIM_LEASE_SECONDS = 30

/** A laptop wakes before its network, so who has reached nobody tries again for ten minutes. */
const UNREACHED_RETRY_MS = 30_000
const UNREACHED_ATTEMPTS = 20

const SUPERSEDED_REASON = 'superseded: a newer fire of this automation took its place'
const STOPPED_REASON = 'runner stopped before completion'
const NOT_REPEATED = `${STOPPED_REASON}; non-idempotent target was not replayed`

/** Runs automations whose time has come, within their limits. */
export class CronRunner {
  readonly #options: CronRunnerOptions
  readonly #now: () => number
  readonly #limiter: ResourceLimiter
  readonly #ownerId: string
  readonly #leaseMs: number
  readonly #active = new Map<string, ActiveRun>()
  #timer: NodeJS.Timeout | undefined

  constructor(options: CronRunnerOptions) {
    const { now = Date.now, globalMaxConcurrency = 10, claimLeaseSeconds = DEFAULT_CLAIM_LEASE_SECONDS } = options
    this.#options = options
    this.#now = now
    this.#limiter = new ResourceLimiter(globalMaxConcurrency)
    this.#ownerId = options.ownerId?.trim() || `desktop:${process.pid}`
    this.#leaseMs = Math.max(5000, claimLeaseSeconds * 1000)
  }

  start(): void {
    if (this.#timer) return
    if (this.#options.isAlone) this.#takeUpDeadRuns(true)
    const interval = Math.max(2000, this.#options.pollIntervalMs ?? DEFAULT_POLL_INTERVAL_MS)
    this.#timer = setInterval(() => this.tick(), interval).unref()
    this.tick()
  }

  /** Ends what is at work. A run that may begin again is put back, and any other one counts as cut short. */
  async stop(): Promise<void> {
    clearInterval(this.#timer)
    this.#timer = undefined
    const active = [...this.#active.values()]
    const cutShort = active.filter(({ isSettled }) => !isSettled)
    for (const one of active) {
      this.#settle(one, () => this.#putBack(one))
      one.stop.abort(new Error(STOPPED_REASON))
    }
    await Promise.all(active.map(({ ended }) => ended))
    for (const one of cutShort) this.#recordLateWork(one)
  }

  /** Begins what is due, and does not wait for its end. */
  tick(): void {
    try {
      this.#options.materializer.materializeAll()
      // After a laptop's sleep, their leases are as old as those of dead processes.
      for (const one of this.#active.values()) this.#renewLease(one)
      this.#takeUpDeadRuns()
      this.#admitDueRuns()
    } catch (error) {
      this.#log('error', 'cron.runner.tick.failed', { error })
    }
  }

  /** Looks soon for what has just been queued, unless it is stopped. */
  wake(): void {
    setImmediate(() => this.#timer && this.tick())
  }

  /** As stored, with the session of each as soon as there is one. */
  getActiveRuns(): CronRunRecord[] {
    return [...this.#active.values()].flatMap(({ claim, sessionId }) => {
      const run = this.#options.store.getRun(claim.run.runId)
      return run ? { ...run, claimToken: claim.claimToken, ...(sessionId !== undefined && { sessionId }) } : []
    })
  }

  /** Ends or requeues the runs of dead processes, and reports their ends. */
  #takeUpDeadRuns(isAlone = false): void {
    const { store } = this.#options
    const others = store.listRuns({ status: 'running' }).filter(({ runId }) => !this.#active.has(runId))
    if (others.length === 0 || store.reconcileExpiredLeases({ isAlone }).failed === 0) return
    for (const { runId, specId } of others) {
      const run = store.getRun(runId)
      const spec = store.getSpec(specId)
      if (run?.status !== 'failed' || !spec) continue
      this.#writeReport(spec, run, { error: run.error })
      this.#tellEnd(spec, runId)
      this.#publish('schedule.execution.failed', spec, runId)
    }
  }

  #admitDueRuns(): void {
    const { store } = this.#options
    const nowIso = new Date(this.#now()).toISOString()
    const busy = new Set<string>()
    for (;;) {
      // Each round ends runs, begins them, or leaves their automations out of the next.
      const [run] = store.peekDueRuns({ nowIso, exceptSpecIds: [...busy], limit: 1 })
      if (!run) return
      const spec = store.getSpec(run.specId)
      const refusal = spec && findRefusal(spec, run)
      if (!spec || refusal !== undefined) {
        this.#cancel(run, refusal ?? 'the automation no longer exists')
        continue
      }
      const answer = this.#admit(spec, run, nowIso)
      if (answer === 'global-limit') return
      if (answer === 'wait') busy.add(run.specId)
    }
  }

  #admit(spec: CronSpecRecord, due: CronRunRecord, nowIso: string): 'done' | 'global-limit' | 'wait' {
    const { store } = this.#options
    const { specId, overlapPolicy: overlap } = spec
    const run = overlap === 'replace' ? this.#dropReplacedFires(due, nowIso) : due
    if (overlap === 'replace' && this.#supersede(specId)) return 'wait'
    const { runId } = run
    const group = concurrencyGroup(spec)
    const maxConcurrent = overlap === 'allow' ? 'unlimited' : group.maxConcurrent
    const answer = this.#limiter.acquire({ groupKey: group.key, executionId: runId, maxConcurrent })
    if (answer === 'global-limit') return answer
    if (answer === 'group-limit') {
      if (overlap !== 'skip') {
        this.#log('debug', 'cron.runner.deferred.group-limit', { runId, specId, overlap })
        return 'wait'
      }
      const count = this.#limiter.getGroupActiveCount(group.key)
      this.#cancel(run, `skipped: ${count} run(s) of this automation are already in flight (overlap=skip)`)
      return 'done'
    }
    const claim = store.claimRun({ runId, nowIso, leaseMs: this.#leaseMs, ownerId: this.#ownerId })
    if (claim) this.#begin(spec, claim, group.key)
    else this.#limiter.release(group.key, runId)
    return 'done'
  }

  /** Of several fires that are due, the newest counts. */
  #dropReplacedFires({ specId }: CronRunRecord, nowIso: string): CronRunRecord {
    const { store } = this.#options
    const due = store.peekDueRuns({ nowIso, limit: Number.MAX_SAFE_INTEGER }).filter((run) => run.specId === specId)
    const newest = due.at(-1)!
    for (const run of due.slice(0, -1)) this.#cancel(run, SUPERSEDED_REASON)
    return newest
  }

  /** Cancels a run that has not begun. */
  #cancel({ runId, specId }: CronRunRecord, error: string): void {
    const { store } = this.#options
    store.completeRun(runId, { status: 'cancelled', error })
    const spec = store.getSpec(specId)
    if (spec) this.#tellEnd(spec, runId)
  }

  /** The newer fire waits until the work of the others has ended: two agents would edit the same files. */
  #supersede(specId: string): boolean {
    const others = [...this.#active.values()].filter(({ spec }) => spec.specId === specId)
    for (const { stop } of others) stop.abort(new SupersededError(SUPERSEDED_REASON))
    return others.length > 0
  }

  #begin(spec: CronSpecRecord, claim: CronClaim, groupKey: string): void {
    const { runId } = claim.run
    const active: ActiveRun = {
      spec,
      claim,
      groupKey,
      startedAt: this.#now(),
      stop: new AbortController(),
      work: {},
      ended: Promise.resolve(),
      isSettled: false,
    }
    this.#active.set(runId, active)
    const heartbeat = setInterval(() => this.#renewLease(active), Math.max(1000, Math.floor(this.#leaseMs / 2))).unref()
    active.ended = this.#work(active)
      .catch((error: unknown) => this.#log('error', 'cron.runner.run.failed', { runId, error }))
      .finally(() => {
        clearInterval(heartbeat)
        this.#limiter.release(groupKey, runId)
        this.#active.delete(runId)
        // Other runs may have waited for this one to end.
        this.wake()
      })
  }

  async #work(active: ActiveRun): Promise<void> {
    const { spec, claim, stop } = active
    const { store } = this.#options
    const triggerEvent =
      claim.run.triggerEventId === undefined ? undefined : store.getEventLog(claim.run.triggerEventId)
    const context: AutomationRunContext = { run: claim.run, spec, triggerEvent, signal: stop.signal }
    const timer = startTimeLimit(spec, stop)
    try {
      const target = readScheduleTarget(spec.metadata)
      const verdict = await evaluateScheduledRunGuards({
        sessionId: findTargetSession(target),
        permissions: readSchedulePermissions(spec.metadata),
        guards: this.#options.guards,
      })
      if (verdict.allowed) {
        const finalText = await this.#execute(active, target, context)
        stop.signal.throwIfAborted()
        this.#finish(active, 'done', { finalText, triggerEvent })
      } else {
        this.#finish(active, verdict.status, { error: verdict.reason, triggerEvent })
      }
    } catch (error) {
      // Whatever the work says of its end, this is why it has ended.
      this.#fail(active, stop.signal.aborted ? stop.signal.reason : error, triggerEvent)
    } finally {
      clearTimeout(timer)
    }
  }

  async #execute(
    active: ActiveRun,
    target: ScheduleTarget | undefined,
    context: AutomationRunContext,
  ): Promise<string | undefined> {
    const { runtimeHandlers, runWorkflow, targets = [], extraTools } = this.#options
    const { spec } = active
    const workflow = readWorkflowTarget(spec.metadata)
    if (!workflow && target && target.type !== 'model-session') {
      const adapter = targets.find(({ type }) => type === target.type)
      if (!adapter) throw new Error(`This process cannot run automations of the type "${target.type}".`)
      const owner = readScheduleOwner(spec.metadata)
      // An adapter may ignore the signal, so an aborted run does not wait for it.
      const work = adapter.execute({ run: context.run, owner, config: target.config })
      const result = await raceWithAbort(work, context.signal)
      this.#options.eventPublisher?.('schedule.target.result', {
        scheduleId: spec.externalId,
        executionId: context.run.runId,
        runId: context.run.runId,
        targetType: target.type,
        targetId: target.id,
        status: result.status,
        message: result.message,
        resourceId: result.resourceId,
      })
      return result.message ?? describeData(result.data)
    }
    if (workflow && !runWorkflow) throw new Error('This process cannot run workflows.')
    const request = await buildStartRequest(spec, extraTools)
    context.signal.throwIfAborted()
    const sessionId = await runtimeHandlers.startSession(request, context)
    active.sessionId = sessionId
    this.#options.store.setRunSession(context.run.runId, active.claim.claimToken, sessionId)
    try {
      context.signal.throwIfAborted()
      return workflow && runWorkflow
        ? await runWorkflow(workflow, sessionId, context)
        : await runtimeHandlers.runPrompt(sessionId, spec.prompt ?? '', context)
    } finally {
      await this.#endSession(active, sessionId, context)
    }
  }

  /** Ends the session of a run. A failure is only logged, since the outcome of the run is known by then. */
  async #endSession(active: ActiveRun, sessionId: string, context: AutomationRunContext): Promise<void> {
    try {
      active.work = await this.#options.runtimeHandlers.endSession(sessionId, context)
    } catch (error) {
      this.#log('error', 'cron.runner.session.failed', { runId: context.run.runId, sessionId, error })
    }
  }

  #fail(active: ActiveRun, reason: unknown, triggerEvent: RunReportData['triggerEvent']): void {
    const error = formatError(reason)
    if (reason instanceof SupersededError || reason instanceof AutomationStoppedError) {
      this.#finish(active, 'cancelled', { error, triggerEvent })
      return
    }
    if (active.isSettled) return
    if (this.#willRetry(active, reason, error)) this.#tellEnd(active.spec, active.claim.run.runId)
    else this.#finish(active, 'failed', { error, triggerEvent })
  }

  #willRetry({ claim: { run, claimToken } }: ActiveRun, reason: unknown, error: string): boolean {
    const { store } = this.#options
    if (!(reason instanceof AutomationUnreachedError)) {
      return store.scheduleRetry(run.runId, { error, nowMs: this.#now() })
    }
    const retryAt = new Date(this.#now() + UNREACHED_RETRY_MS).toISOString()
    return run.attempt < UNREACHED_ATTEMPTS && store.requeueRun({ runId: run.runId, claimToken, error, retryAt })
  }

  /** A run that somebody else has ended or taken over stays as they have left it. */
  #finish(active: ActiveRun, status: 'cancelled' | 'done' | 'failed', data: RunReportData): void {
    this.#settle(active, () => {
      const { spec, claim, sessionId, startedAt, work } = active
      const { store } = this.#options
      const { runId } = claim.run
      const completedAt = new Date(this.#now()).toISOString()
      const ended: CronRunRecord = { ...claim.run, status, completedAt, ...(sessionId !== undefined && { sessionId }) }
      const reportPath = this.#writeReport(spec, ended, { ...data, ...work, durationMs: this.#now() - startedAt })
      const isOurs = store.completeRun(runId, {
        status,
        completedAtIso: completedAt,
        claimToken: claim.claimToken,
        ...(sessionId !== undefined && { sessionId }),
        ...(reportPath !== undefined && { reportPath }),
        ...(data.error !== undefined && { error: data.error }),
        ...readRunMetrics(work),
      })
      if (!isOurs) return
      this.#tellEnd(spec, runId)
      if (status === 'done') store.updateSpecLastRunAt(spec.specId, completedAt)
      if (status !== 'cancelled') {
        this.#publish(`schedule.execution.${status === 'done' ? 'completed' : 'failed'}`, spec, runId)
      }
    })
  }

  /** Stores the end of a run, once. A failure is only logged, so that the ends of other runs are stored as well. */
  #settle(active: ActiveRun, write: () => void): void {
    if (active.isSettled) return
    active.isSettled = true
    try {
      write()
    } catch (error) {
      this.#log('error', 'cron.runner.end.failed', { runId: active.claim.run.runId, error })
    }
  }

  #putBack({ spec, claim: { run, claimToken }, sessionId }: ActiveRun): void {
    const { store } = this.#options
    const { runId, targetIdempotent } = run
    if (targetIdempotent) {
      store.requeueRun({ runId, claimToken, error: STOPPED_REASON })
      return
    }
    // Starting the run again would repeat what it has done.
    const session = sessionId === undefined ? {} : { sessionId }
    const reportPath = this.#writeReport(spec, { ...run, ...session, status: 'failed' }, { error: NOT_REPEATED })
    const report = reportPath === undefined ? {} : { reportPath }
    store.completeRun(runId, { status: 'failed', error: NOT_REPEATED, claimToken, ...session, ...report })
  }

  /**
   * Adds the usage of a run that was cut short. It is known once the work has ended, too late for a process that is killed.
   */
  #recordLateWork({ spec, claim: { run }, work }: ActiveRun): void {
    const { store } = this.#options
    try {
      const stored = store.getRun(run.runId)
      if (stored?.status !== 'failed' || stored.error !== NOT_REPEATED || !work.usage) return
      const { status, error, completedAt } = stored
      this.#writeReport(spec, stored, { error, ...work })
      store.completeRun(run.runId, { status, error, completedAtIso: completedAt, ...readRunMetrics(work) })
    } catch (error) {
      this.#log('error', 'cron.runner.end.failed', { runId: run.runId, error })
    }
  }

  /**
   * Renews the lease of a run, and stops its work when another process has taken it over. After an error, the next renewal
   * tries again.
   */
  #renewLease(active: ActiveRun): void {
    const { run, claimToken } = active.claim
    const until = new Date(this.#now() + this.#leaseMs).toISOString()
    try {
      if (active.isSettled || this.#options.store.renewClaim(run.runId, claimToken, until, this.#ownerId)) return
      active.isSettled = true
      active.stop.abort(new Error('Another process has taken the run over.'))
    } catch (error) {
      this.#log('error', 'cron.runner.renewal.failed', { runId: run.runId, error })
    }
  }

  /** Writes the report of a run. A failure is only logged: a full disk does not change how the run has ended. */
  #writeReport(spec: CronSpecRecord, run: CronRunRecord, data: RunReportData): string | undefined {
    try {
      return writeCronRunReport({ specs: this.#options.specs, run, spec, data })
    } catch (error) {
      this.#log('error', 'cron.runner.report.failed', { runId: run.runId, error })
      return undefined
    }
  }

  #tellEnd({ externalId }: CronSpecRecord, runId: string): void {
    const run = this.#options.store.getRun(runId)
    if (run) this.#options.onRunEnded?.(externalId, run)
  }

  #publish(eventType: string, spec: CronSpecRecord, runId: string): void {
    const { eventPublisher, store } = this.#options
    const run = store.getRun(runId)
    if (!eventPublisher || !run) return
    const { triggeredAt, startedAt, endedAt, status, errorMessage, sessionId } = runToExecution(run, spec.externalId)
    eventPublisher(eventType, {
      scheduleId: spec.externalId,
      executionId: runId,
      runId,
      sessionId,
      triggeredAt,
      startedAt,
      endedAt,
      status,
      errorMessage,
    })
  }

  #log(level: 'debug' | 'error', message: string, facts: Record<string, unknown>): void {
    leveledLog(this.#options.logger, level, message, facts)
  }
}

class SupersededError extends Error {}

/** Why the run of an automation that has changed meanwhile must not begin. */
function findRefusal(spec: CronSpecRecord, { triggerKind }: CronRunRecord): string | undefined {
  if (spec.removed) return 'the automation was deleted'
  if (canRun(spec)) return undefined
  return spec.problem ?? (triggerKind === 'manual' ? 'the automation was paused' : 'skipped: the automation is paused')
}

/** The group within which the runs of an automation are limited. */
function concurrencyGroup({ specId, concurrencyScope, maxConcurrent, metadata }: CronSpecRecord): ConcurrencyGroup {
  const owner = concurrencyScope === 'owner' ? readScheduleOwner(metadata) : undefined
  return { key: owner ? `owner:${owner.scope}:${owner.id}` : `spec:${specId}`, maxConcurrent }
}

/** The existing session on which the automation works, if it starts none of its own. */
function findTargetSession(target: ScheduleTarget | undefined): string | undefined {
  const { sessionId } = (target?.config ?? {}) as { sessionId?: unknown }
  return typeof sessionId === 'string' ? sessionId : undefined
}

/** Lists the data of a target that answers no message, such as how much was removed. */
function describeData(data: unknown): string | undefined {
  if (!isRecord(data)) return undefined
  return Object.entries(data)
    .map(([name, value]) => `- ${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`)
    .join('\n')
}

function startTimeLimit({ timeoutSeconds = 0 }: CronSpecRecord, stop: AbortController): NodeJS.Timeout | undefined {
  if (timeoutSeconds <= 0) return undefined
  const end = () => stop.abort(new Error('cron run timed out'))
  return setTimeout(end, Math.min(timeoutSeconds * 1000, LONGEST_DELAY_MS))
}

function readRunMetrics({ usage, iterations }: AutomationWork) {
  const { inputTokens, outputTokens, totalCost } = usage ?? {}
  const isKnown = inputTokens !== undefined || outputTokens !== undefined
  return {
    ...(isKnown && { tokensUsed: Math.max(0, Math.round((inputTokens ?? 0) + (outputTokens ?? 0))) }),
    ...(totalCost !== undefined && { costUsd: totalCost }),
    ...(iterations !== undefined && { iterations }),
  }
}
