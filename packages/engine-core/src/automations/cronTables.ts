/*
 * Describes three SQLite tables as plain data and converts records to rows and back by that
 * description. The kind of a field decides both the name of its column and how its value is read,
 * so moving a field from a plain kind to a JSON one also moves it to another column. On the way
 * in, toColumn and toColumnValue supply names and values for the store's statements. On the way
 * out, fromRow undoes both and lets the table's defaults stand wherever a column yields nothing
 * usable.
 */
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { type SqliteRow, toFieldName } from '@loomdesk/engine-shared/db'
import { type CronEventLogRecord, type CronRunRecord, type CronSpecRecord, SPEC_DEFAULTS } from './cronRecords.ts'

/** How a field lies in its column. A "keptList" may be empty; other empty lists are absent. */
type FieldKind = 'text' | 'number' | 'flag' | 'object' | 'list' | 'keptList'

export interface CronTable<Item> {
  name: string
  /**
   * The compiler wants an entry for each field of the record, optional ones too, so a new field
   * cannot be forgotten here.
   */
  fields: Record<keyof Item & string, FieldKind>
  /** The SQL constraints of columns. A column that a later version adds cannot have any. */
  constraints: Partial<Record<string, string>>
  /** For columns that are empty. */
  defaults: Partial<Item>
}

/**
 * The defaults end with enabled set to false, after SPEC_DEFAULTS is spread, so a row whose
 * enabled column is empty reads as switched off whatever SPEC_DEFAULTS says.
 */
export const SPEC_TABLE: CronTable<CronSpecRecord> = {
  name: 'cron_specs',
  constraints: { spec_id: 'PRIMARY KEY' },
  defaults: {
    revision: 1,
    contractVersion: 1,
    removed: false,
    paused: false,
    fileMissing: false,
    webhookEnabled: false,
    ...SPEC_DEFAULTS,
    enabled: false,
  },
  fields: {
    specId: 'text',
    externalId: 'text',
    triggerKind: 'text',
    sourcePath: 'text',
    sourceHash: 'text',
    revision: 'number',
    contractVersion: 'number',
    parseStatus: 'text',
    problem: 'text',
    removed: 'flag',
    enabled: 'flag',
    paused: 'flag',
    fileHash: 'text',
    fileMissing: 'flag',
    title: 'text',
    description: 'text',
    prompt: 'text',
    systemPrompt: 'text',
    workspaceRoot: 'text',
    environmentId: 'text',
    providerId: 'text',
    modelId: 'text',
    mode: 'text',
    maxIterations: 'number',
    timeoutSeconds: 'number',
    maxParallel: 'number',
    scheduleExpr: 'text',
    timezone: 'text',
    dstPolicy: 'text',
    endsAt: 'text',
    scheduleText: 'text',
    scheduleLabel: 'text',
    eventType: 'text',
    eventFilters: 'object',
    dedupeWindowSeconds: 'number',
    cooldownSeconds: 'number',
    debounceSeconds: 'number',
    misfirePolicy: 'text',
    catchUpPolicy: 'text',
    catchUpLimit: 'number',
    overlapPolicy: 'text',
    concurrencyScope: 'text',
    maxConcurrent: 'number',
    retryMaxAttempts: 'number',
    retryBaseDelayMs: 'number',
    retryMaxDelayMs: 'number',
    targetIdempotent: 'flag',
    criticality: 'text',
    webhookEnabled: 'flag',
    tags: 'list',
    tools: 'keptList',
    extensions: 'keptList',
    notesDirectory: 'text',
    source: 'text',
    metadata: 'object',
    nextRunAt: 'text',
    lastRunAt: 'text',
    lastRunId: 'text',
    createdAt: 'text',
    updatedAt: 'text',
  },
}

/**
 * Constraints go by column name, not by field name. The cascade concerns rows that are really
 * deleted; markSpecRemoved only sets a flag, which leaves the runs in place.
 */
export const RUN_TABLE: CronTable<CronRunRecord> = {
  name: 'cron_runs',
  constraints: { run_id: 'PRIMARY KEY', spec_id: 'NOT NULL REFERENCES cron_specs (spec_id) ON DELETE CASCADE' },
  defaults: { specRevision: 1, attemptCount: 0, attempt: 1, contractVersion: 1, targetIdempotent: false },
  fields: {
    runId: 'text',
    specId: 'text',
    specRevision: 'number',
    triggerKind: 'text',
    status: 'text',
    scheduledFor: 'text',
    triggerEventId: 'text',
    causedBy: 'list',
    claimToken: 'text',
    claimStartedAt: 'text',
    claimUntilAt: 'text',
    leaseOwner: 'text',
    leaseRenewedAt: 'text',
    startedAt: 'text',
    completedAt: 'text',
    sessionId: 'text',
    reportPath: 'text',
    error: 'text',
    attemptCount: 'number',
    attempt: 'number',
    contractVersion: 'number',
    logicalFireKey: 'text',
    idempotencyKey: 'text',
    misfireAction: 'text',
    retryAt: 'text',
    targetIdempotent: 'flag',
    tokensUsed: 'number',
    costUsd: 'number',
    iterations: 'number',
    createdAt: 'text',
    updatedAt: 'text',
  },
}

export const EVENT_TABLE: CronTable<CronEventLogRecord> = {
  name: 'cron_event_log',
  constraints: { event_id: 'PRIMARY KEY' },
  defaults: { matchedSpecCount: 0, queuedRunCount: 0, suppressedCount: 0 },
  fields: {
    eventId: 'text',
    eventType: 'text',
    source: 'text',
    subject: 'text',
    occurredAt: 'text',
    receivedAt: 'text',
    workspaceRoot: 'text',
    dedupeKey: 'text',
    payload: 'object',
    attributes: 'object',
    processingStatus: 'text',
    matchedSpecCount: 'number',
    queuedRunCount: 'number',
    suppressedCount: 'number',
    error: 'text',
    createdAt: 'text',
    updatedAt: 'text',
  },
}

/**
 * Each capital becomes an underscore and its small letter: nextRunAt gives next_run_at, and
 * eventFilters, being an object, gives event_filters_json.
 */
export function toColumn<Item>({ fields }: CronTable<Item>, field: keyof Item & string): string {
  const column = field.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
  return isJson(fields[field]) ? `${column}_json` : column
}

/**
 * The store builds both its column list and its values from this one order, which keeps them in
 * step.
 */
export function listFields<Item>({ fields }: CronTable<Item>): (keyof Item & string)[] {
  return Object.keys(fields) as (keyof Item & string)[]
}

/**
 * Null is what empties a column, so an update that names a field as undefined clears it. Flags
 * become 1 or 0, which readValue expects, and lists and objects become JSON; an empty list is
 * written as [] and not as null.
 */
export function toColumnValue(value: unknown): string | number | null {
  if (value === undefined || value === null) return null
  if (typeof value === 'boolean') return Number(value)
  return typeof value === 'object' ? JSON.stringify(value) : (value as string | number)
}

export function fromRow<Item>({ fields, defaults }: CronTable<Item>, row: SqliteRow): Item {
  // A copy, since the loop below writes into it and the table's defaults are shared by all rows.
  const item: Partial<Record<string, unknown>> = { ...defaults }
  for (const [column, value] of Object.entries(row)) {
    // The suffix has to go before the name is turned back: tags_json is looked up as tags.
    const field = toFieldName(column.replace(/_json$/, '')) as keyof Item & string
    // Another version may have columns of its own.
    const known = value === null || !Object.hasOwn(fields, field) ? undefined : readValue(fields[field], value)
    // An empty column, an unknown one or unreadable JSON leaves the default, or no field at all
    // where there is none.
    if (known !== undefined) item[field] = known
  }
  return item as Item
}

/** The texts of a list, trimmed. Nothing for what is no list. */
function parseJsonArray(text: string | null, { preserveEmpty = false } = {}): string[] | undefined {
  const value = parseJson(text ?? '')
  if (!Array.isArray(value)) return undefined
  // Entries that are not text turn into empty ones and drop out with them: [" a ", 3, ""] becomes
  // ["a"].
  const texts = value.map((item) => (typeof item === 'string' ? item.trim() : '')).filter((item) => item !== '')
  // A stored [] comes back as an empty list for tools, but as nothing for tags.
  return texts.length > 0 || preserveEmpty ? texts : undefined
}

function readValue(kind: FieldKind, value: unknown): unknown {
  // Only the number 1 counts as true, as toColumnValue writes it.
  if (kind === 'flag') return value === 1
  if (!isJson(kind)) return value
  if (kind !== 'object') return parseJsonArray(String(value), { preserveEmpty: kind === 'keptList' })
  const object = parseJson(String(value))
  return isRecord(object) ? object : undefined
}

/**
 * Both toColumn and readValue ask here, so a new JSON kind has to be added to this test to get its
 * suffix and its parsing.
 */
function isJson(kind: FieldKind): boolean {
  return kind === 'object' || kind === 'list' || kind === 'keptList'
}
