import { inTransaction, type SqliteDb } from '@loomdesk/engine-shared/db'
import { removeQuietly } from '@loomdesk/engine-shared/storage'
import { type CronTable, EVENT_TABLE, listFields, RUN_TABLE, SPEC_TABLE, toColumn } from './cronTables.ts'

const CRON_SCHEMA_VERSION = 1

const SQL_TYPES = { text: 'TEXT', number: 'NUMERIC', flag: 'INTEGER', object: 'TEXT', list: 'TEXT', keptList: 'TEXT' }

const INDEXES = [
  'cron_specs_external ON cron_specs (external_id)',
  'cron_runs_spec ON cron_runs (spec_id, created_at)',
  'cron_runs_created ON cron_runs (created_at)',
  'cron_runs_missed ON cron_runs (created_at) WHERE misfire_action IS NOT NULL',
  'cron_runs_event ON cron_runs (trigger_event_id) WHERE trigger_event_id IS NOT NULL',
  "cron_runs_queued ON cron_runs (coalesce(scheduled_for, created_at)) WHERE status = 'queued'",
  "cron_runs_running ON cron_runs (claim_until_at) WHERE status = 'running'",
  "cron_runs_ended ON cron_runs (completed_at) WHERE status IN ('done', 'failed', 'cancelled')",
  'cron_event_log_received ON cron_event_log (received_at)',
  'cron_event_log_dedupe ON cron_event_log (dedupe_key, received_at)',
]

/** Brings a database up to date. One of an earlier version is copied before, to beside its file. */
export function ensureCronSchema(db: SqliteDb, { dbPath }: { dbPath?: string } = {}): void {
  db.exec('PRAGMA journal_mode = WAL; PRAGMA busy_timeout = 5000; PRAGMA foreign_keys = ON;')
  const version = Number(db.prepare('PRAGMA user_version').get()?.['user_version'])
  const isEarlier = !(version >= CRON_SCHEMA_VERSION)
  if (dbPath !== undefined && dbPath !== ':memory:' && isEarlier && holdsAutomations(db)) {
    backupBeforeMigration(db, dbPath)
  }
  inTransaction(db, () => {
    createTable(db, SPEC_TABLE)
    createTable(db, RUN_TABLE)
    createTable(db, EVENT_TABLE)
    for (const index of INDEXES) db.exec(`CREATE INDEX IF NOT EXISTS idx_${index}`)
    // Without a change, automations can be read on a full disk. A later version would otherwise migrate its database again.
    if (isEarlier) db.exec(`PRAGMA user_version = ${CRON_SCHEMA_VERSION}`)
  })
}

function holdsAutomations(db: SqliteDb): boolean {
  return db.prepare("SELECT 1 FROM sqlite_master WHERE name IN ('cron_specs', 'cron_runs')").get() !== null
}

/** A copy of the file would lack what still stands in the log beside it. */
function backupBeforeMigration(db: SqliteDb, dbPath: string): void {
  const copy = `${dbPath}.pre-v${CRON_SCHEMA_VERSION}-${Date.now()}.bak`
  try {
    db.prepare('VACUUM INTO ?').run(copy)
  } catch (error) {
    // Half a copy would only take the room that was missing.
    removeQuietly(copy)
    throw error
  }
}

/** With the columns that an earlier version did not know. */
function createTable<Item>(db: SqliteDb, table: CronTable<Item>): void {
  const { name, constraints, fields } = table
  const columns = listFields(table).map((field): [string, string] => [toColumn(table, field), SQL_TYPES[fields[field]]])
  const definitions = columns.map(([column, type]) => `${column} ${type} ${constraints[column] ?? ''}`)
  db.exec(`CREATE TABLE IF NOT EXISTS ${name} (${definitions.join(', ')})`)
  const present = db.prepare(`PRAGMA table_info(${name})`).all()
  const names = new Set(present.map((column) => column['name']))
  for (const [column, type] of columns) {
    if (!names.has(column)) db.exec(`ALTER TABLE ${name} ADD COLUMN ${column} ${type}`)
  }
}
