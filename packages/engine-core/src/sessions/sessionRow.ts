/*
 * Maps session rows to SQLite and back through one table of columns. Each entry pairs a field with
 * its column name, its SQL declaration and a converter for either direction. The schema builds and
 * extends the database from the declarations, while the store writes with the converters and reads
 * whole rows back through them. The types demand an entry for every field of a row, so a new field
 * cannot be forgotten here.
 */
import { isRecord, parseJson, type SessionStatus } from '@loomdesk/engine-shared'
import type { SqliteRow } from '@loomdesk/engine-shared/db'
import type { EngineSessionRecord } from './types.ts'

/** A session as the database holds it. */
export interface SessionRow extends Omit<EngineSessionRecord, 'workspaceRoots'> {
  /** Grows with every change, so that whoever decides on old values notices. */
  statusLock: number
  /** Tells the run of the process `pid` from later processes with the same id. */
  processIdentity?: string
}

type SqlValue = string | number | null

/**
 * The schema adds missing columns to existing tables, where SQLite accepts NOT NULL only with a
 * default that is not null. A new declaration has to respect that.
 */
interface Column {
  name: string
  declaration: string
  toSql: (value: unknown) => SqlValue
  fromSql: (value: unknown) => unknown
}

const text = (name: string, declaration = "TEXT NOT NULL DEFAULT ''"): Column => ({
  name,
  declaration,
  toSql: (value) => (value as string | undefined) ?? '',
  fromSql: (value) => value ?? '',
})

const optionalText = (name: string): Column => ({
  name,
  declaration: 'TEXT',
  toSql: (value) => (value as string | undefined) ?? null,
  // An empty string reads as undefined too, not only NULL.
  fromSql: (value) => value || undefined,
})

/**
 * For fields where null itself is a value, such as the end time of a session that has not ended.
 * The cast hides an undefined from the compiler, so callers pass null.
 */
const nullable = (name: string, declaration: string): Column => ({
  name,
  declaration,
  toSql: (value) => value as SqlValue,
  fromSql: (value) => value,
})

const integer = (name: string): Column => ({
  name,
  declaration: 'INTEGER NOT NULL DEFAULT 0',
  toSql: (value) => value as number,
  fromSql: (value) => value ?? 0,
})

const flag = (name: string): Column => ({
  name,
  declaration: 'INTEGER NOT NULL DEFAULT 0',
  toSql: (value) => (value ? 1 : 0),
  // SQLite keeps the flag as a number, and only 1 reads as true.
  fromSql: (value) => value === 1,
})

const jsonObject = (name: string): Column => ({
  name,
  declaration: 'TEXT',
  // Undefined becomes NULL, but an empty object is kept as "{}".
  toSql: (value) => (value === undefined ? null : JSON.stringify(value)),
  fromSql: parseObject,
})

/**
 * `hookPath` is stored as an empty string when absent, since its column is NOT NULL, and is read
 * back as undefined.
 */
const columns: Record<keyof SessionRow, Column> = {
  sessionId: text('session_id', 'TEXT PRIMARY KEY'),
  source: text('source'),
  pid: integer('pid'),
  startedAt: text('started_at'),
  endedAt: nullable('ended_at', 'TEXT'),
  exitCode: nullable('exit_code', 'INTEGER'),
  status: text('status'),
  statusLock: integer('status_lock'),
  interactive: flag('interactive'),
  provider: text('provider'),
  model: text('model'),
  cwd: text('cwd'),
  workspaceRoot: text('workspace_root'),
  squadName: optionalText('squad_name'),
  enableTools: flag('enable_tools'),
  enableSpawn: flag('enable_spawn'),
  enableSquads: flag('enable_squads'),
  parentSessionId: optionalText('parent_session_id'),
  parentAgentId: optionalText('parent_agent_id'),
  agentId: optionalText('agent_id'),
  conversationId: optionalText('conversation_id'),
  isSubagent: flag('is_subagent'),
  prompt: optionalText('prompt'),
  metadata: jsonObject('metadata_json'),
  hookPath: { ...text('hook_path'), fromSql: (value) => value || undefined },
  messagesPath: optionalText('messages_path'),
  updatedAt: text('updated_at'),
  processIdentity: optionalText('process_identity'),
}

export const SESSION_COLUMNS: readonly Column[] = Object.values(columns)

/** The values of a whole row by column name. What is absent is stored as nothing. */
export function toSqlRow(row: SessionRow): Record<string, SqlValue> {
  // Names every field, including those the row lacks. A row without a prompt therefore writes NULL
  // and clears an earlier prompt on an upsert.
  return toSqlValues(row, Object.keys(columns))
}

/** The values of the given fields by column name. */
export function toSqlValues(
  values: Partial<SessionRow>,
  fields: readonly string[] = Object.keys(values),
): Record<string, SqlValue> {
  // By default only keys that are present take part: `{ status: 'idle' }` touches one column. A
  // key that is present with the value undefined counts, so `{ prompt: undefined }` sets NULL.
  return Object.fromEntries(
    (fields as (keyof SessionRow)[]).map((field) => [columns[field].name, columns[field].toSql(values[field])]),
  )
}

export function readSessionRow(row: SqliteRow): SessionRow {
  // Goes by the known columns, so others in the table, such as `transcript_path`, do not reach the
  // row.
  const fields = Object.entries(columns).map(([field, column]) => [field, column.fromSql(row[column.name])])
  return Object.fromEntries(fields)
}

export function toSessionRecord(row: SessionRow): EngineSessionRecord {
  // The lock and the process identity serve the bookkeeping of the database and stay out of the
  // record.
  const { statusLock: _lock, processIdentity: _identity, ...record } = row
  return { ...record, workspaceRoots: [{ rootId: 'root', path: row.workspaceRoot, owner: row.sessionId }] }
}

/** In these, a session may still run. In all others, it has an end time. */
export const NON_TERMINAL_STATUSES: readonly SessionStatus[] = ['idle', 'running', 'pending']

export function isNonTerminalSessionStatus(status: SessionStatus): boolean {
  return NON_TERMINAL_STATUSES.includes(status)
}

function parseObject(json: unknown): Record<string, unknown> | undefined {
  if (typeof json !== 'string') return undefined
  const value = parseJson(json)
  // JSON that holds something else, such as a bare number, counts as no metadata.
  return isRecord(value) ? value : undefined
}
