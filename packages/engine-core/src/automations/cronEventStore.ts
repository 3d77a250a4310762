import { type AutomationEvent, readCauses } from './automationEvents.ts'
import type { CronEventLogRecord, CronRunRecord } from './cronRecords.ts'
import { CronRunStore } from './cronRunStore.ts'
import { toLimit } from './cronSpecStore.ts'
import { EVENT_TABLE, fromRow, RUN_TABLE } from './cronTables.ts'

interface EventOutcome {
  status: string
  matchedSpecCount?: number
  queuedRunCount?: number
  suppressedCount?: number
  error?: string
}

interface EventFilter {
  eventType?: string
  source?: string
  processingStatus?: string
  limit?: number
}

/** Runs that an event has set off, each beside that event. */
const EVENT_RUNS = "cron_runs JOIN cron_event_log ON event_id = trigger_event_id WHERE trigger_kind = 'event'"

/** What is known of how runs have come about. */
const CAUSES = 'SELECT spec_id, trigger_event_id, caused_by_json FROM cron_runs'

/** The log of events, and what it says of the runs that they set off. */
export class CronEventStore extends CronRunStore {
  /** An event that is logged already stays as it is, and its record is answered. */
  insertEventLog(
    event: AutomationEvent,
    { receivedAtIso = this.toIso(this.now()) }: { receivedAtIso?: string } = {},
  ): { record: CronEventLogRecord; created: boolean } {
    const eventId = event.eventId.trim()
    const eventType = event.eventType.trim()
    const source = event.source.trim()
    for (const [name, value] of Object.entries({ eventId, eventType, source })) {
      if (value === '') throw new Error(`automation event requires ${name}`)
    }
    const now = this.toIso(this.now())
    const record: CronEventLogRecord = {
      eventId,
      eventType,
      source,
      subject: event.subject?.trim() || undefined,
      occurredAt: event.occurredAt?.trim() || receivedAtIso,
      receivedAt: receivedAtIso,
      workspaceRoot: event.workspaceRoot?.trim() || undefined,
      dedupeKey: event.dedupeKey?.trim() || undefined,
      payload: event.payload,
      attributes: event.attributes,
      processingStatus: 'received',
      matchedSpecCount: 0,
      queuedRunCount: 0,
      suppressedCount: 0,
      createdAt: now,
      updatedAt: now,
    }
    return this.transact(() => {
      const known = this.getEventLog(eventId)
      if (known) return { record: known, created: false }
      this.insert(EVENT_TABLE, record)
      return { record: this.getEventLog(eventId) ?? record, created: true }
    })
  }

  getEventLog(eventId: string): CronEventLogRecord | undefined {
    return this.select(EVENT_TABLE, 'WHERE event_id = ?', eventId)[0]
  }

  /** The newest first. */
  listEventLogs({ eventType, source, processingStatus, limit = 200 }: EventFilter = {}): CronEventLogRecord[] {
    return this.select(
      EVENT_TABLE,
      `WHERE (?1 IS NULL OR event_type = ?1) AND (?2 IS NULL OR source = ?2) AND (?3 IS NULL OR processing_status = ?3)
        ORDER BY received_at DESC, created_at DESC, rowid DESC LIMIT ?4`,
      eventType ?? null,
      source ?? null,
      processingStatus ?? null,
      toLimit(limit),
    )
  }

  updateEventLogProcessing(eventId: string, outcome: EventOutcome): boolean {
    const { status, matchedSpecCount, queuedRunCount, suppressedCount, error } = outcome
    const { changes } = this.db
      .prepare(
        `UPDATE cron_event_log SET processing_status = ?1, matched_spec_count = coalesce(?2, matched_spec_count),
          queued_run_count = coalesce(?3, queued_run_count), suppressed_count = coalesce(?4, suppressed_count),
          error = ?5, updated_at = ?6 WHERE event_id = ?7`,
      )
      .run(
        status,
        matchedSpecCount ?? null,
        queuedRunCount ?? null,
        suppressedCount ?? null,
        error ?? null,
        this.toIso(this.now()),
        eventId,
      )
    return changes === 1
  }

  /** Whether an event with this key has set the automation off since then. It is the event's arrival that counts. */
  hasRecentEventRunForDedupe(specId: string, dedupeKey: string, sinceIso: string): boolean {
    const sql = `SELECT 1 FROM ${EVENT_RUNS} AND dedupe_key = ? AND received_at >= ? AND spec_id = ? LIMIT 1`
    return this.db.prepare(sql).get(dedupeKey, sinceIso, specId) !== null
  }

  hasRecentEventRunForSpec(specId: string, sinceIso: string): boolean {
    const sql = `SELECT 1 FROM ${EVENT_RUNS} AND received_at >= ? AND spec_id = ? LIMIT 1`
    return this.db.prepare(sql).get(sinceIso, specId) !== null
  }

  /** The latest run that still waits and was set off by an event with this key. */
  findQueuedEventRunForDedupe(specId: string, dedupeKey: string): CronRunRecord | undefined {
    const row = this.db
      .prepare(
        `SELECT run_id FROM ${EVENT_RUNS} AND status = 'queued' AND dedupe_key = ? AND spec_id = ?
          ORDER BY coalesce(scheduled_for, cron_runs.created_at) DESC, cron_runs.rowid DESC LIMIT 1`,
      )
      .get(dedupeKey, specId)
    return row === null ? undefined : this.getRun(String(row['run_id']))
  }

  /** Lets a waiting run stand for a newer event as well. Nothing when it no longer waits. */
  updateQueuedEventRunForDebounce(
    runId: string,
    { triggerEventId, scheduledFor }: { triggerEventId: string; scheduledFor: string },
  ): CronRunRecord | undefined {
    return this.transact(() => {
      const { changes } = this.db
        .prepare(
          `UPDATE cron_runs SET trigger_event_id = ?, scheduled_for = ?, caused_by_json = ?, updated_at = ?
            WHERE run_id = ? AND status = 'queued' AND trigger_kind = 'event'`,
        )
        .run(triggerEventId, scheduledFor, JSON.stringify(this.listCausesOfRun(runId)), this.toIso(this.now()), runId)
      return changes === 1 ? this.getRun(runId) : undefined
    })
  }

  /** The automation of a run, and those that have led to it, by their public ids. */
  listCausesOfRun(runId: string): string[] {
    return this.#listCauses(`${CAUSES} WHERE run_id = ?1`, runId)
  }

  /** Like `listCausesOfRun`, for all runs that were active in this time. */
  listCausesBetween(fromIso: string, toIso: string): string[] {
    const runs = `${CAUSES}
      WHERE attempt_count > 0 AND coalesce(started_at, '') <= ?2 AND status`
    return this.#listCauses(
      `${runs} = 'running'
        UNION ALL ${runs} IN ('done', 'failed', 'cancelled') AND completed_at >= ?1
        UNION ALL ${runs} = 'queued' AND updated_at >= ?1`,
      fromIso,
      toIso,
    )
  }

  /** Deletes events that have set off nothing, the oldest first. Answers how many, so that the caller goes on until it is 0. */
  cleanupEventLog({ beforeIso, limit = 2000 }: { beforeIso: string; limit?: number }): number {
    return this.db
      .prepare(
        `DELETE FROM cron_event_log WHERE rowid IN (
          SELECT rowid FROM cron_event_log
            WHERE processing_status IN ('unmatched', 'suppressed') AND received_at < ?
              AND NOT EXISTS (SELECT 1 FROM cron_runs WHERE trigger_event_id = event_id)
            ORDER BY received_at LIMIT ?)`,
      )
      .run(beforeIso, toLimit(limit)).changes
  }

  #listCauses(runs: string, ...values: string[]): string[] {
    const ids = this.db
      .prepare(
        `SELECT external_id, attributes_json, caused_by_json FROM (${runs}) JOIN cron_specs USING (spec_id)
          LEFT JOIN cron_event_log ON event_id = trigger_event_id`,
      )
      .all(...values)
      .flatMap((row) => {
        const { attributes } = fromRow(EVENT_TABLE, { attributes_json: row['attributes_json'] ?? null })
        const { causedBy = [] } = fromRow(RUN_TABLE, { caused_by_json: row['caused_by_json'] ?? null })
        return [String(row['external_id']), ...readCauses(attributes), ...causedBy]
      })
    return [...new Set(ids)]
  }
}
