import { inTransaction, type SqliteDb } from '@loomdesk/engine-shared/db'
import { SESSION_COLUMNS } from './sessionRow.ts'

const TABLE_COLUMNS = [...SESSION_COLUMNS, { name: 'transcript_path', declaration: "TEXT NOT NULL DEFAULT ''" }]

const SPAWN_QUEUE = `
  CREATE TABLE IF NOT EXISTS subagent_spawn_queue (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    root_session_id TEXT NOT NULL,
    parent_agent_id TEXT NOT NULL,
    task TEXT,
    system_prompt TEXT,
    created_at TEXT NOT NULL,
    consumed_at TEXT
  );
  CREATE INDEX IF NOT EXISTS subagent_spawn_queue_waiting
    ON subagent_spawn_queue (root_session_id, parent_agent_id, consumed_at);`

const SESSION_INDEXES = ['started_at', 'status', 'parent_session_id']
  .map((column) => `CREATE INDEX IF NOT EXISTS sessions_${column} ON sessions (${column});`)
  .join('\n')

/**
 * Makes the tables of a new database and brings an older one up to date. `fill` puts the first rows into a new one, which
 * exists with them or not at all.
 */
export function ensureSessionSchema(db: SqliteDb, fill: () => void): void {
  db.exec('PRAGMA journal_mode = WAL')
  if (listMissingColumns(db).length === 0) return

  inTransaction(db, () => {
    // Another process may have done it since.
    const missing = listMissingColumns(db)
    const isNew = missing.length === TABLE_COLUMNS.length
    if (isNew) {
      db.exec(`CREATE TABLE sessions (${missing.map(declare).join(', ')})`)
    } else {
      for (const column of missing) db.exec(`ALTER TABLE sessions ADD COLUMN ${declare(column)}`)
    }
    if (missing.some(({ name }) => name === 'workspace_root')) db.exec('UPDATE sessions SET workspace_root = cwd')
    db.exec(SPAWN_QUEUE + SESSION_INDEXES)
    if (isNew) fill()
  })
}

function listMissingColumns(db: SqliteDb): typeof TABLE_COLUMNS {
  const present = new Set(
    db
      .prepare("SELECT name FROM pragma_table_info('sessions')")
      .all()
      .map(({ name }) => name),
  )
  return TABLE_COLUMNS.filter(({ name }) => !present.has(name))
}

function declare({ name, declaration }: { name: string; declaration: string }): string {
  return `${name} ${declaration}`
}
