import { setImmediate as yieldToOthers } from 'node:timers/promises'
import { leveledLog, withoutUndefined } from '@loomdesk/engine-shared'
import type { WatchFolder } from '../workspace-index/watchedFolders.ts'
import type { AutomationEvent, AutomationEventCatalog } from './automationEvents.ts'
import { CronMaterializer } from './cronMaterializer.ts'
import { CronReconciler, type SpecChange } from './cronReconciler.ts'
import type { CronRunRecord } from './cronRecords.ts'
import { CronRunner, type CronRunnerOptions } from './cronRunner.ts'
import { CronWatcher } from './cronWatcher.ts'
import { deleteCronRunReport } from './runReport.ts'
import { ScheduleBook } from './scheduleBook.ts'
import { SqliteCronStore } from './sqliteCronStore.ts'

interface CronServiceOptions extends Omit<CronRunnerOptions, 'materializer' | 'store'> {
  /** ":memory:" for automations that are gone with the process. */
  dbPath: string
  /** Absent where nobody adds events to those of the engine. */
  eventCatalog?: AutomationEventCatalog
  /** How long runs that have ended are kept, with their reports. */
  retentionDays?: number
  /** Removes what else belongs to runs that are gone. */
  onRunsPurged?: (runs: readonly CronRunRecord[]) => Promise<void>
  /** Told of each automation that its file has made, changed or taken away. */
  onSpecChanged?: (change: SpecChange) => void
  /** Without it, changed files of automations count from the next start. */
  watchFolder?: WatchFolder
  watcherDebounceMs?: number
}

/** A run that is at work, with its session. Times are ISO text. */
interface ActiveExecution {
  executionId: string
  scheduleId: string
  sessionId: string
  startedAt: string
  /** Absent where the run may take any time. */
  timeoutAt?: string
}

const DEFAULT_RETENTION_DAYS = 30
const RETENTION_SWEEP_INTERVAL_MS = 60 * 60_000
/** Events that have set nothing off are only of interest to whoever wonders why. */
const UNMATCHED_EVENT_RETENTION_MS = 7 * 24 * 60 * 60_000

/**
 * The automations of a program: agents that work by the clock or on events. Several processes may open the same ones. Each run
 * belongs to one of those that have started.
 */
export class CronService extends ScheduleBook {
  readonly #options: CronServiceOptions
  readonly #now: () => number
  readonly #retentionMs: number
  readonly #reconciler: CronReconciler
  readonly #materializer: CronMaterializer
  readonly #runner: CronRunner
  readonly #watcher: CronWatcher | undefined
  #sweepTimer: NodeJS.Timeout | undefined
  #isStarted = false
  #isDisposed = false

  constructor(options: CronServiceOptions) {
    const { dbPath, retentionDays = DEFAULT_RETENTION_DAYS, now = Date.now, watchFolder, watcherDebounceMs } = options
    if (!Number.isFinite(retentionDays) || retentionDays <= 0) {
      throw new Error(`retentionDays must be a positive number of days, received ${String(retentionDays)}`)
    }
    const store = new SqliteCronStore({ dbPath, now })
    super(store, options)
    this.#options = options
    this.#now = now
    this.#retentionMs = retentionDays * 24 * 60 * 60_000
    this.#reconciler = new CronReconciler({ ...options, store, eventCatalog: this.eventCatalog })
    this.#materializer = new CronMaterializer({ store, now })
    this.#runner = new CronRunner({ ...options, store, materializer: this.#materializer })
    this.#watcher =
      watchFolder &&
      new CronWatcher({
        ...withoutUndefined({ debounceMs: watcherDebounceMs }),
        reconciler: this.#reconciler,
        watchFolder,
        onReconciled: () => this.#materializer.materializeAll(),
        onError: (error) => this.#logError('cron.watcher.failed', error),
      })
  }

  /** From now on, this process runs automations. */
  async start(): Promise<void> {
    if (this.#isDisposed) throw new Error('CronService disposed')
    if (this.#isStarted) return
    this.#isStarted = true
    try {
      await this.#reconciler.reconcileAll()
    } catch (error) {
      this.#isStarted = false
      throw error
    }
    // The service may have been stopped meanwhile.
    if (!this.#isStarted) return
    this.#watcher?.start()
    void this.sweepRetention()
    this.#sweepTimer = setInterval(() => void this.sweepRetention(), RETENTION_SWEEP_INTERVAL_MS).unref()
    this.#runner.start()
  }

  /** Resolves when nothing works for an automation any more. Another start is possible. */
  async stop(): Promise<void> {
    this.#isStarted = false
    clearInterval(this.#sweepTimer)
    this.#watcher?.stop()
    await this.#runner.stop()
    await this.#reconciler.waitUntilIdle()
  }

  async dispose(): Promise<void> {
    if (this.#isDisposed) return
    this.#isDisposed = true
    try {
      await this.stop()
    } finally {
      this.store.close()
    }
  }

  /** Takes the files of automations as they are now. */
  async reconcileNow(): Promise<void> {
    await this.#reconciler.reconcileAll()
    this.#materializer.materializeAll()
  }

  override triggerScheduleNowDetached(scheduleId: string) {
    const queued = super.triggerScheduleNowDetached(scheduleId)
    if (queued) this.#runner.wake()
    return queued
  }

  override ingestEvent(event: AutomationEvent) {
    const ingested = super.ingestEvent(event)
    if (ingested.queuedRuns.length > 0) this.#runner.wake()
    return ingested
  }

  /** The runs that this process has at work, as far as they have a session. */
  getActiveExecutions(): ActiveExecution[] {
    return this.#runner.getActiveRuns().flatMap((run) => {
      const { runId, specId, sessionId, startedAt = new Date(this.#now()).toISOString() } = run
      if (sessionId === undefined) return []
      const timeoutSeconds = this.store.getSpec(specId)?.timeoutSeconds
      const timeoutAt = timeoutSeconds && new Date(Date.parse(startedAt) + timeoutSeconds * 1000).toISOString()
      const execution = { executionId: runId, scheduleId: this.scheduleIdForRun(run), sessionId, startedAt }
      return { ...execution, ...(timeoutAt && { timeoutAt }) }
    })
  }

  /** Never fails: the next one tries again. */
  async sweepRetention(): Promise<void> {
    try {
      await this.cleanupRetention()
    } catch (error) {
      if (!this.#isDisposed) this.#logError('cron.retention.failed', error)
    }
  }

  /** Deletes runs whose time is over, with all that belongs to them, and events that have set nothing off. */
  async cleanupRetention(nowMs = this.#now()) {
    const { specs, onRunsPurged } = this.#options
    // A run without a report is no riddle, and a report without a run would stay for ever.
    const runs = this.store.cleanupTerminalRuns({ beforeIso: new Date(nowMs - this.#retentionMs).toISOString() })
    let reportsDeleted = 0
    for (const { runId } of runs) if (await deleteCronRunReport(runId, specs)) reportsDeleted += 1
    if (runs.length > 0) await onRunsPurged?.(runs)

    const beforeIso = new Date(nowMs - UNMATCHED_EVENT_RETENTION_MS).toISOString()
    let eventsDeleted = 0
    for (let deleted = -1; deleted !== 0 && !this.#isDisposed; eventsDeleted += deleted) {
      await yieldToOthers()
      deleted = this.store.cleanupEventLog({ beforeIso })
    }
    return { runsDeleted: runs.length, reportsDeleted, eventsDeleted }
  }

  #logError(message: string, error: unknown): void {
    leveledLog(this.#options.logger, 'error', message, { error })
  }
}
