import { randomUUID } from 'node:crypto'
import { withoutUndefined } from '@loomdesk/engine-shared'
import { inTransaction, loadSqliteDb, type SqliteDb } from '@loomdesk/engine-shared/db'
import type { CronSpec, CronSpecRecord, CronTriggerKind } from './cronRecords.ts'
import { getNextCronTime } from './cronSchedule.ts'
import { ensureCronSchema } from './cronSchema.ts'
import { type CronTable, fromRow, listFields, SPEC_TABLE, toColumn, toColumnValue } from './cronTables.ts'
import { stableStringify } from './specFields.ts'

export interface CronStoreOptions {
  /** ":memory:" for one that is gone with the process. */
  dbPath: string
  now?: () => number
}

interface SpecInput extends Pick<CronSpecRecord, 'externalId' | 'sourceHash' | 'sourcePath'> {
  triggerKind: CronTriggerKind
  parseStatus: CronSpecRecord['parseStatus']
  spec: CronSpec
  /** What is wrong with one that is not valid. */
  problem?: string
  /** Of one that comes from a file. */
  fileHash?: string
  /** Absent where nobody has just paused it, or wants it to go on. */
  paused?: boolean
}

interface SpecFilter {
  triggerKind?: CronTriggerKind
  enabled?: boolean
  parseStatus?: CronSpecRecord['parseStatus']
  includeRemoved?: boolean
  limit?: number
}

/** An automation that the application shows. */
export const IS_SCHEDULE = "trigger_kind IN ('schedule', 'event') AND removed = 0"
export const CAN_RUN = "enabled = 1 AND removed = 0 AND parse_status = 'valid'"

/** What somebody who has seen an automation would not want to be changed behind their back. */
const MEANINGFUL_FIELDS = [
  'title description prompt systemPrompt workspaceRoot environmentId providerId modelId mode maxIterations',
  'timeoutSeconds maxParallel scheduleExpr timezone dstPolicy endsAt scheduleText scheduleLabel eventType eventFilters',
  'dedupeWindowSeconds cooldownSeconds debounceSeconds misfirePolicy catchUpPolicy catchUpLimit overlapPolicy',
  'concurrencyScope maxConcurrent retryMaxAttempts retryBaseDelayMs retryMaxDelayMs targetIdempotent criticality tags',
  'tools extensions notesDirectory source metadata',
].flatMap((names) => names.split(' ')) as (keyof CronSpec)[]

type SqlValue = string | number | null

/**
 * The automations in the database. Every call blocks until SQLite has finished. Several processes may have the database open,
 * if their clocks agree.
 */
export class CronSpecStore {
  protected readonly db: SqliteDb
  readonly now: () => number
  #isInTransaction = false

  constructor({ dbPath, now = Date.now }: CronStoreOptions) {
    this.now = now
    this.db = loadSqliteDb(dbPath)
    try {
      ensureCronSchema(this.db, { dbPath })
    } catch (error) {
      this.db.close()
      throw error
    }
  }

  close(): void {
    this.db.close()
  }

  /** The newest first. */
  listSpecs(filter: SpecFilter = {}): CronSpecRecord[] {
    const { triggerKind, enabled, parseStatus, includeRemoved = false, limit = 500 } = filter
    return this.select(
      SPEC_TABLE,
      `WHERE (?1 IS NULL OR trigger_kind = ?1) AND (?2 IS NULL OR enabled = ?2)
        AND (?3 IS NULL OR parse_status = ?3) AND (removed = 0 OR ?4)
        ORDER BY created_at DESC, rowid DESC LIMIT ?5`,
      ...[triggerKind, enabled, parseStatus, includeRemoved, toLimit(limit)].map(toColumnValue),
    )
  }

  getSpec(specId: string): CronSpecRecord | undefined {
    return this.select(SPEC_TABLE, 'WHERE spec_id = ?', specId)[0]
  }

  /** Also one that was removed, where there is no other. */
  getSpecByExternalId(externalId: string): CronSpecRecord | undefined {
    return this.select(SPEC_TABLE, 'WHERE external_id = ? ORDER BY removed, created_at, rowid LIMIT 1', externalId)[0]
  }

  getSchedule(scheduleId: string): CronSpecRecord | undefined {
    return this.select(
      SPEC_TABLE,
      `WHERE external_id = ? AND ${IS_SCHEDULE} ORDER BY created_at, rowid LIMIT 1`,
      scheduleId,
    )[0]
  }

  /** Lists the specs that have all of the tags, the newest first. */
  listSchedules({
    enabled,
    tags = [],
    limit = 200,
  }: { enabled?: boolean; tags?: readonly string[]; limit?: number } = {}) {
    const wanted = tags.map((tag) => JSON.stringify(tag.trim()))
    return this.select(
      SPEC_TABLE,
      `WHERE ${IS_SCHEDULE} AND (?1 IS NULL OR enabled = ?1) ${wanted.map(() => 'AND instr(tags_json, ?) > 0').join(' ')}
        ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      toColumnValue(enabled),
      ...wanted,
      toLimit(limit),
    )
  }

  /** Lists the specs that wait for such an event, the oldest first. */
  listEventSpecsForType(eventType: string): CronSpecRecord[] {
    return this.select(
      SPEC_TABLE,
      `WHERE trigger_kind = 'event' AND event_type = ? AND ${CAN_RUN}
        ORDER BY created_at, rowid`,
      eventType,
    )
  }

  /** Lists the specs whose time has come, the longest due first. */
  listDueSpecs(nowIso: string): CronSpecRecord[] {
    return this.select(
      SPEC_TABLE,
      `WHERE trigger_kind = 'schedule' AND ${CAN_RUN} AND next_run_at <= ? ORDER BY next_run_at, rowid`,
      nowIso,
    )
  }

  /** All that ever came from a file, those included that are removed. */
  listFileSpecs(): CronSpecRecord[] {
    return this.select(SPEC_TABLE, "WHERE external_id GLOB 'file_*'")
  }

  /** Writes an automation anew, or over the one with the same public id, which comes back if it was removed. */
  upsertSpec(input: SpecInput): { record: CronSpecRecord } {
    return { record: this.transact(() => this.#upsert(input)) }
  }

  /** It stays in the database with its runs, but nobody sees it any more. */
  markSpecRemoved(specId: string, { fileMissing = false } = {}): void {
    this.updateSpec(specId, { removed: true, fileMissing, nextRunAt: undefined, updatedAt: this.toIso(this.now()) })
  }

  /** Brings one back whose file has returned as it was. */
  restoreSpec(specId: string): void {
    this.updateSpec(specId, { removed: false, fileMissing: false })
  }

  /** Says what is wrong with an automation that goes on as it is. Nothing when all is well again. */
  setSpecProblem(specId: string, problem: string | undefined): void {
    this.updateSpec(specId, { problem })
  }

  /** Counts from now on. Throws for a pattern whose time never comes. */
  initializeScheduleNextRun(specId: string): void {
    const record = this.getSpec(specId)
    if (!record) return
    const nextRunAt = record.triggerKind === 'schedule' ? this.nextRunAtWithin(record, this.now()) : undefined
    this.updateSpec(specId, { nextRunAt, problem: undefined })
  }

  updateSpecLastRunAt(specId: string, lastRunAt: string): void {
    this.updateSpec(specId, { lastRunAt })
  }

  /** When an automation is due after a moment, if it still is before its end. */
  nextRunAtWithin(
    { scheduleExpr, timezone, dstPolicy, endsAt }: Pick<CronSpec, 'dstPolicy' | 'endsAt' | 'scheduleExpr' | 'timezone'>,
    fromMs: number,
  ): string | undefined {
    const endMs = endsAt === undefined ? Infinity : Date.parse(endsAt)
    if (scheduleExpr === undefined || fromMs > endMs) return undefined
    const next = getNextCronTime(scheduleExpr, fromMs, { timezone, dstPolicy })
    return next > endMs ? undefined : this.toIso(next)
  }

  /** What is given as undefined is emptied. */
  protected updateSpec(specId: string, changes: Partial<CronSpecRecord>): void {
    const fields = Object.keys(changes) as (keyof CronSpecRecord)[]
    this.db
      .prepare(
        `UPDATE cron_specs SET ${fields.map((field) => `${toColumn(SPEC_TABLE, field)} = ?`).join(', ')} WHERE spec_id = ?`,
      )
      .run(...fields.map((field) => toColumnValue(changes[field])), specId)
  }

  /** Replaces the row that has the same key, if one is named. */
  protected insert<Item extends object>(table: CronTable<Item>, record: Item, key?: string): void {
    const fields = listFields(table)
    const columns = fields.map((field) => toColumn(table, field))
    const onConflict = key
      ? `ON CONFLICT (${key}) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`
      : ''
    this.db
      .prepare(
        `INSERT INTO ${table.name} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')}) ${onConflict}`,
      )
      .run(...fields.map((field) => toColumnValue(record[field])))
  }

  protected toIso(time: number): string {
    return new Date(time).toISOString()
  }

  /** Stores all of the work's changes or none. Keeps other processes from changing what it has read. */
  transact<T>(work: () => T): T {
    if (this.#isInTransaction) return work()
    this.#isInTransaction = true
    try {
      return inTransaction(this.db, work)
    } finally {
      this.#isInTransaction = false
    }
  }

  #upsert({ spec, paused: givenPause, ...source }: SpecInput): CronSpecRecord {
    const previous = this.getSpecByExternalId(source.externalId)
    const paused = givenPause ?? previous?.paused ?? false
    const enabled = spec.enabled && !paused
    const now = this.toIso(this.now())
    const fields: Omit<CronSpecRecord, 'revision'> = {
      ...spec,
      ...source,
      problem: source.problem,
      enabled,
      paused,
      removed: false,
      fileMissing: false,
      fileHash: source.fileHash ?? previous?.fileHash,
      webhookEnabled: spec.metadata?.['webhookEnabled'] === true,
      specId: previous?.specId ?? `cspec_${randomUUID()}`,
      contractVersion: 1,
      nextRunAt: previous?.nextRunAt,
      lastRunAt: previous?.lastRunAt,
      lastRunId: previous?.lastRunId,
      createdAt: previous?.createdAt ?? now,
      updatedAt: now,
    }
    const isChanged = previous && hasMeaningfulChange(previous, fields, previous.enabled && !previous.removed, enabled)
    const record = withoutUndefined<CronSpecRecord>({
      ...fields,
      revision: (previous?.revision ?? 1) + (isChanged ? 1 : 0),
    })
    this.insert(SPEC_TABLE, record, 'spec_id')
    return record
  }

  protected select<Item>(table: CronTable<Item>, condition: string, ...values: SqlValue[]): Item[] {
    return this.db
      .prepare(`SELECT * FROM ${table.name} ${condition}`)
      .all(...values)
      .map((row) => fromRow(table, row))
  }
}

/** Whether somebody who has seen an automation should look at it again. */
function hasMeaningfulChange(
  previous: Partial<CronSpec>,
  next: Partial<CronSpec>,
  wasEnabled: boolean,
  isEnabled: boolean,
): boolean {
  const isSame = (field: keyof CronSpec) => stableStringify(previous[field]) === stableStringify(next[field])
  return (isEnabled && !wasEnabled) || !MEANINGFUL_FIELDS.every(isSame)
}

export function toLimit(limit: number): number {
  return Math.max(1, Math.floor(limit))
}
