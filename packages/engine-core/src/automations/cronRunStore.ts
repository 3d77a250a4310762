import { randomUUID } from 'node:crypto'
import { withoutUndefined } from '@loomdesk/engine-shared'
import type { CronRunRecord, CronRunStatus, CronSpecRecord } from './cronRecords.ts'
import { CAN_RUN, CronSpecStore, IS_SCHEDULE, toLimit } from './cronSpecStore.ts'
import { fromRow, RUN_TABLE } from './cronTables.ts'

/** A fire of an automation that is to wait for its turn. */
export interface NewCronRun extends Pick<CronRunRecord, 'specId' | 'specRevision' | 'triggerKind'> {
  scheduledFor?: string
  triggerEventId?: string
  logicalFireKey?: string
  targetIdempotent?: boolean
  misfireAction?: string
  retryAt?: string
  /** Why it does not run at all. It only stands in the history then. */
  skipReason?: string
}

interface ScheduleAdvance extends Pick<CronSpecRecord, 'nextRunAt' | 'problem'> {
  fires: readonly NewCronRun[]
}

/** The right to work on a run, until its lease ends. */
export interface CronClaim {
  run: CronRunRecord
  claimToken: string
  claimUntilAt: string
}

interface RunResult extends Pick<
  CronRunRecord,
  'costUsd' | 'error' | 'iterations' | 'reportPath' | 'sessionId' | 'tokensUsed'
> {
  status: CronRunStatus
  completedAtIso?: string
  /** Of the claim, where there is one. */
  claimToken?: string
}

interface RequeueOptions extends Pick<CronRunRecord, 'error' | 'retryAt' | 'runId' | 'scheduledFor'> {
  claimToken: string
}

type StatusFilter = CronRunStatus | readonly CronRunStatus[]

/** What a run of whatever state loses when nobody works on it any more. */
const WITHOUT_CLAIM =
  'claim_token = NULL, lease_owner = NULL, claim_started_at = NULL, claim_until_at = NULL, lease_renewed_at = NULL'
const WITHOUT_RESULT = 'started_at = NULL, completed_at = NULL, session_id = NULL, report_path = NULL'
const IS_TERMINAL = "status IN ('done', 'failed', 'cancelled')"
const DUE_TIME = 'coalesce(scheduled_for, created_at)'

const MIN_LEASE_MS = 1000
const LAST_TIME = '9999'
const MAX_RETRY_ERROR = 1000

/** The queue of runs, and their history. A run belongs to the process that has claimed it, for as long as it renews the lease. */
export class CronRunStore extends CronSpecStore {
  enqueueRun({ skipReason, ...run }: NewCronRun): CronRunRecord {
    const now = this.toIso(this.now())
    const { specId, triggerKind, scheduledFor, targetIdempotent = false } = run
    const fireKey = run.logicalFireKey ?? `${specId}:${scheduledFor ?? now}:${triggerKind}`
    const record = withoutUndefined<CronRunRecord>({
      ...run,
      runId: `crun_${randomUUID()}`,
      ...(skipReason === undefined
        ? { status: 'queued' }
        : { status: 'cancelled', error: skipReason, completedAt: now }),
      targetIdempotent,
      logicalFireKey: fireKey,
      idempotencyKey: `${fireKey}:attempt-1`,
      attemptCount: 0,
      attempt: 1,
      contractVersion: 1,
      createdAt: now,
      updatedAt: now,
    })
    this.transact(() => {
      this.insert(RUN_TABLE, record)
      this.updateSpec(specId, { lastRunId: record.runId })
    })
    return record
  }

  /**
   * Queues the fires of an automation that is due, and moves it on to its next time, or to none. Says in `problem` why there
   * is none. Answers nothing when the automation is no longer due then: another process was faster, or somebody has changed it.
   */
  advanceSchedule(specId: string, dueAt: string, next: ScheduleAdvance): CronRunRecord[] | undefined {
    return this.transact(() => {
      const isDue = this.#change(
        `UPDATE cron_specs SET next_run_at = ?1, problem = ?2 WHERE spec_id = ?3 AND next_run_at = ?4 AND ${CAN_RUN}`,
        next.nextRunAt ?? null,
        next.problem ?? null,
        specId,
        dueAt,
      )
      return isDue ? next.fires.map((fire) => this.enqueueRun(fire)) : undefined
    })
  }

  getRun(runId: string): CronRunRecord | undefined {
    return this.select(RUN_TABLE, 'WHERE run_id = ?', runId)[0]
  }

  /** The newest first. */
  listRuns({ specId, status, limit = 200 }: { specId?: string; status?: StatusFilter; limit?: number } = {}) {
    const conditions = [specId === undefined ? [] : ['spec_id = ?'], hasStatus(status)].flat()
    return this.select(
      RUN_TABLE,
      `${conditions.length > 0 ? `WHERE ${conditions.join(' AND ')}` : ''} ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      ...(specId === undefined ? [] : [specId]),
      ...toList(status),
      toLimit(limit),
    )
  }

  /**
   * Like `listRuns`, for what the application shows: by the public id of an automation, and without those that were removed.
   */
  listScheduleRuns({ scheduleId, ...options }: { scheduleId?: string; status?: StatusFilter; limit?: number } = {}) {
    if (scheduleId !== undefined) {
      const specId = this.getSchedule(scheduleId)?.specId
      return specId === undefined ? [] : this.listRuns({ specId, ...options })
    }
    const { status, limit = 200 } = options
    const conditions = [`spec_id IN (SELECT spec_id FROM cron_specs WHERE ${IS_SCHEDULE})`, ...hasStatus(status)]
    return this.select(
      RUN_TABLE,
      `WHERE ${conditions.join(' AND ')} ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      ...toList(status),
      toLimit(limit),
    )
  }

  /** How many fires were due before a start that has found them missed, whether they were made up for or not. */
  countMissedRuns(startedAtIso: string): number {
    const row = this.db
      .prepare(
        `SELECT count(*) AS missed FROM cron_runs
          WHERE misfire_action IS NOT NULL AND created_at >= ?1 AND scheduled_for < ?1`,
      )
      .get(startedAtIso)
    return Number(row?.['missed'])
  }

  /** The newest run of each automation that the application shows, by the automation's public id. */
  lastRunByScheduleId(): Map<string, CronRunRecord> {
    const rows = this.db
      .prepare(
        `SELECT external_id AS schedule_id, cron_runs.* FROM cron_specs JOIN cron_runs ON run_id = last_run_id
          WHERE cron_specs.${IS_SCHEDULE} ORDER BY cron_runs.created_at`,
      )
      .all()
    // Where two automations share an id, the newer run replaces the older in the map.
    return new Map(rows.map(({ schedule_id: scheduleId, ...run }) => [String(scheduleId), fromRow(RUN_TABLE, run)]))
  }

  /**
   * Reads due runs without claiming them, the oldest first. Those of busy automations can be left out, so that they hide no
   * others.
   */
  peekDueRuns(options: { nowIso: string; limit?: number; exceptSpecIds?: readonly string[] }): CronRunRecord[] {
    const { nowIso, limit = 25, exceptSpecIds = [] } = options
    return this.select(
      RUN_TABLE,
      `WHERE status = 'queued' AND (scheduled_for IS NULL OR scheduled_for <= ?1)
        AND (retry_at IS NULL OR retry_at <= ?1) AND spec_id NOT IN (SELECT value FROM json_each(?2))
        ORDER BY ${DUE_TIME}, rowid LIMIT ?3`,
      nowIso,
      JSON.stringify(exceptSpecIds),
      toLimit(limit),
    )
  }

  /** Nothing when the run no longer waits: of several processes, one gets it. */
  claimRun(options: { runId: string; nowIso: string; leaseMs: number; ownerId?: string }): CronClaim | undefined {
    const { runId, nowIso, leaseMs, ownerId } = options
    const owner = ownerId?.trim() || `host:${process.pid}`
    const claimUntilAt = this.toIso(Date.parse(nowIso) + Math.max(MIN_LEASE_MS, Math.floor(leaseMs)))
    const claimToken = `cclaim_${randomUUID()}`
    const fireKey = `coalesce(logical_fire_key, spec_id || ':' || ${DUE_TIME} || ':' || trigger_kind)`
    const attempt = 'CASE coalesce(attempt_count, 0) WHEN 0 THEN 1 ELSE coalesce(attempt, 1) + 1 END'
    return this.transact(() => {
      const isClaimed = this.#change(
        `UPDATE cron_runs SET status = 'running', claim_token = ?1, lease_owner = ?2, claim_started_at = ?3,
          lease_renewed_at = ?3, started_at = ?3, updated_at = ?3, claim_until_at = ?4, completed_at = NULL,
          session_id = NULL, report_path = NULL, error = NULL, retry_at = NULL,
          attempt_count = coalesce(attempt_count, 0) + 1, attempt = ${attempt}, logical_fire_key = ${fireKey},
          idempotency_key = ${fireKey} || ':attempt-' || ${attempt}
          WHERE run_id = ?5 AND status = 'queued'`,
        claimToken,
        owner,
        nowIso,
        claimUntilAt,
        runId,
      )
      const run = isClaimed ? this.getRun(runId) : undefined
      return run && { run, claimToken, claimUntilAt }
    })
  }

  /** False when the run is no longer the caller's. Without an owner, the token is enough. */
  renewClaim(runId: string, claimToken: string, leaseUntilAt: string, ownerId?: string): boolean {
    return this.#change(
      `UPDATE cron_runs SET claim_until_at = ?1, lease_renewed_at = ?2, updated_at = ?2
        WHERE run_id = ?3 AND claim_token = ?4 AND status = 'running' AND (?5 IS NULL OR lease_owner = ?5)`,
      leaseUntilAt,
      this.toIso(this.now()),
      runId,
      claimToken,
      ownerId ?? null,
    )
  }

  /** So that people find the conversation of a run, whatever becomes of its process. */
  setRunSession(runId: string, claimToken: string, sessionId: string): void {
    this.#change(
      'UPDATE cron_runs SET session_id = ?1 WHERE run_id = ?2 AND claim_token = ?3',
      sessionId,
      runId,
      claimToken,
    )
  }

  /**
   * Takes up the runs of processes that have died. Renew the leases of your own runs first: after a laptop's sleep they are
   * as old as those. Whoever knows that no other process is at work need not wait for the end of their leases.
   */
  reconcileExpiredLeases({ isAlone = false } = {}): { requeued: number; failed: number } {
    const nowIso = this.toIso(this.now())
    return this.transact(() => this.#reconcileExpiredLeasesInTransaction(nowIso, isAlone ? LAST_TIME : nowIso))
  }

  /** False when the claim, if one is named, no longer holds. */
  completeRun(runId: string, result: RunResult): boolean {
    const { status, sessionId, reportPath, error, tokensUsed, costUsd, iterations, claimToken } = result
    return this.#change(
      `UPDATE cron_runs SET status = ?1, session_id = coalesce(?2, session_id), report_path = coalesce(?3, report_path),
        tokens_used = coalesce(?4, tokens_used), cost_usd = coalesce(?5, cost_usd),
        iterations = coalesce(?6, iterations), error = ?7, completed_at = ?8, updated_at = ?8, ${WITHOUT_CLAIM}
        WHERE run_id = ?9 AND (?10 IS NULL OR claim_token = ?10)`,
      status,
      sessionId ?? null,
      reportPath ?? null,
      tokensUsed ?? null,
      costUsd ?? null,
      iterations ?? null,
      error ?? null,
      result.completedAtIso ?? this.toIso(this.now()),
      runId,
      claimToken ?? null,
    )
  }

  /** Puts a run back for anybody to take, at once or when its time to try again has come. */
  requeueRun(options: RequeueOptions): boolean {
    const { runId, claimToken, error, scheduledFor, retryAt } = options
    return this.#change(
      `UPDATE cron_runs SET status = 'queued', error = ?1, scheduled_for = coalesce(?2, scheduled_for), updated_at = ?3,
        retry_at = ?4, ${WITHOUT_CLAIM}, ${WITHOUT_RESULT} WHERE run_id = ?5 AND claim_token = ?6`,
      error ?? null,
      scheduledFor ?? null,
      this.toIso(this.now()),
      retryAt ?? null,
      runId,
      claimToken,
    )
  }

  /** False when the run must not begin again, or has done so often enough. Each time it waits twice as long. */
  scheduleRetry(runId: string, { error, nowMs = this.now() }: { error: string; nowMs?: number }): boolean {
    const run = this.getRun(runId)
    const spec = run && this.getSpec(run.specId)
    if (!spec || !run.targetIdempotent || run.claimToken === undefined) return false
    const { retryMaxAttempts, retryBaseDelayMs, retryMaxDelayMs } = spec
    if (run.attempt > retryMaxAttempts) return false
    const delay = Math.min(retryMaxDelayMs, retryBaseDelayMs * 2 ** Math.max(0, run.attempt - 1))
    return this.#change(
      `UPDATE cron_runs SET status = 'queued', error = ?1, retry_at = ?2, updated_at = ?3, ${WITHOUT_CLAIM},
        ${WITHOUT_RESULT} WHERE run_id = ?4 AND claim_token = ?5 AND status = 'running'`,
      error.slice(0, MAX_RETRY_ERROR),
      this.toIso(nowMs + delay),
      this.toIso(this.now()),
      runId,
      run.claimToken,
    )
  }

  /** Answers what it has deleted, the oldest first. */
  cleanupTerminalRuns({ beforeIso, limit = 500 }: { beforeIso: string; limit?: number }): CronRunRecord[] {
    return this.transact(() => {
      const runs = this.select(
        RUN_TABLE,
        `WHERE ${IS_TERMINAL} AND completed_at < ? ORDER BY completed_at, rowid LIMIT ?`,
        beforeIso,
        toLimit(limit),
      )
      for (const { runId, specId } of runs) {
        this.#change('DELETE FROM cron_runs WHERE run_id = ?', runId)
        this.#change(
          `UPDATE cron_specs SET last_run_id =
            (SELECT run_id FROM cron_runs WHERE spec_id = ?1 ORDER BY created_at DESC, rowid DESC LIMIT 1)
            WHERE spec_id = ?1 AND last_run_id = ?2`,
          specId,
          runId,
        )
      }
      return runs
    })
  }

  #reconcileExpiredLeasesInTransaction(nowIso: string, untilIso: string): { requeued: number; failed: number } {
    const expired = "WHERE status = 'running' AND claim_until_at <= ?2 AND completed_at IS NULL"
    const failed = this.db
      .prepare(
        `UPDATE cron_runs SET status = 'failed', error = 'lease expired; non-idempotent target was not replayed',
          completed_at = ?1, updated_at = ?1, ${WITHOUT_CLAIM} ${expired} AND coalesce(target_idempotent, 0) = 0`,
      )
      .run(nowIso, untilIso).changes
    const requeued = this.db
      .prepare(
        `UPDATE cron_runs SET status = 'queued', error = 'lease expired; idempotent target recovered after crash',
          updated_at = ?1, ${WITHOUT_CLAIM} ${expired} AND target_idempotent = 1`,
      )
      .run(nowIso, untilIso).changes
    return { requeued, failed }
  }

  #change(sql: string, ...values: (string | number | null)[]): boolean {
    return this.db.prepare(sql).run(...values).changes === 1
  }
}

function toList(status: StatusFilter | undefined): readonly CronRunStatus[] {
  return status === undefined ? [] : typeof status === 'string' ? [status] : status
}

function hasStatus(status: StatusFilter | undefined): string[] {
  const places = toList(status).map(() => '?')
  return places.length > 0 ? [`status IN (${places.join(', ')})`] : []
}
