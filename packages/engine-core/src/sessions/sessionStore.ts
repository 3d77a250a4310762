import { join } from 'node:path'
import { formatError, makeSubSessionId, type SessionStatus } from '@loomdesk/engine-shared'
import { isSqliteDamageError, loadSqliteDb, setDamagedDbAside, type SqliteDb } from '@loomdesk/engine-shared/db'
import { readSessionRow, type SessionRow, toSqlRow, toSqlValues } from './sessionRow.ts'
import { ensureSessionSchema } from './sessionSchema.ts'

interface SqliteSessionStoreOptions {
  /** The folder of "sessions.db". */
  databaseDir: string
  /** What is known of the sessions without the database. A new one begins with it. */
  readKnownSessions: () => SessionRow[]
  /** Told when the database could not be read and a new one has taken its place. */
  onReplaced: (preservedPath: string, error: unknown) => void
}

export type SessionChanges = Partial<Pick<SessionRow, 'status' | 'endedAt' | 'exitCode' | 'prompt' | 'metadata'>>

/** Keeps the rows of all sessions. */
export interface SessionStore {
  getSession(sessionId: string): SessionRow | undefined
  /** Newest first. */
  listSessions(options: { limit: number; status?: SessionStatus }): SessionRow[]
  /** Writes the whole row. Where there was one, its lock grows. */
  upsertSession(row: SessionRow): void
  /** Answers the new lock, or nothing when the session is gone or has changed since `expectedStatusLock` was read. */
  updateSession(sessionId: string, expectedStatusLock: number, changes: SessionChanges): number | undefined
  /** With those of its delegated agents. */
  deleteSession(sessionId: string): void
  close(): void
}

/** Long enough for the single writes of other processes, and too short to be felt. */
const PATIENCE_MS = 20

/**
 * The rows of all sessions. Several processes may have the database open. Calls block until SQLite has finished; a write
 * fails when another process holds the database for longer than a moment, see `isSqliteBusyError`.
 */
export class SqliteSessionStore implements SessionStore {
  readonly #options: SqliteSessionStoreOptions
  readonly #path: string
  #db: SqliteDb | undefined

  constructor(options: SqliteSessionStoreOptions) {
    this.#options = options
    this.#path = join(options.databaseDir, 'sessions.db')
  }

  /** Fails where the database cannot be opened. The other operations open it as well. */
  open(): void {
    this.#use(() => {})
  }

  getSession(sessionId: string): SessionRow | undefined {
    const row = this.#use((db) => db.prepare('SELECT * FROM sessions WHERE session_id = ?').get(sessionId))
    return row ? readSessionRow(row) : undefined
  }

  listSessions({ limit, status }: { limit: number; status?: SessionStatus }): SessionRow[] {
    const condition = status ? 'WHERE status = ?' : ''
    const sql = `SELECT * FROM sessions ${condition} ORDER BY started_at DESC LIMIT ?`
    return this.#use((db) => db.prepare(sql).all(...(status ? [status] : []), limit)).map(readSessionRow)
  }

  upsertSession(row: SessionRow): void {
    this.#use((db) => upsert(db, row))
  }

  updateSession(sessionId: string, expectedStatusLock: number, changes: SessionChanges): number | undefined {
    const statusLock = expectedStatusLock + 1
    const values = toSqlValues({ ...changes, statusLock, updatedAt: new Date().toISOString() })
    const assignments = Object.keys(values).map((column) => `${column} = ?`)
    const sql = `UPDATE sessions SET ${assignments.join(', ')} WHERE session_id = ? AND status_lock = ?`
    const { changes: updated } = this.#use((db) =>
      db.prepare(sql).run(...Object.values(values), sessionId, expectedStatusLock),
    )
    return updated > 0 ? statusLock : undefined
  }

  deleteSession(sessionId: string): void {
    const sql = 'DELETE FROM sessions WHERE session_id = ? OR substr(session_id, 1, ?) = ?'
    const prefix = makeSubSessionId(sessionId, '')
    this.#use((db) => db.prepare(sql).run(sessionId, prefix.length, prefix))
  }

  /** The next call opens the database again. */
  close(): void {
    this.#db?.close()
    this.#db = undefined
  }

  #use<T>(work: (db: SqliteDb) => T): T {
    try {
      return work((this.#db ??= this.#open()))
    } catch (error) {
      if (!isSqliteDamageError(error)) throw error
      this.close()
      const preservedPath = setDamagedDbAside(this.#path, error)
      if (preservedPath !== undefined) this.#options.onReplaced(preservedPath, error)
      return work((this.#db ??= this.#open()))
    }
  }

  #open(): SqliteDb {
    try {
      return openDatabase(this.#path, this.#options.readKnownSessions)
    } catch (error) {
      if (isSqliteDamageError(error)) throw error
      throw new Error(`The sessions in "${this.#path}" cannot be opened: ${formatError(error)}.`, { cause: error })
    }
  }
}

function openDatabase(path: string, readKnownSessions: () => SessionRow[]): SqliteDb {
  // Processes that start together wait for the one that makes the tables.
  const preparation = loadSqliteDb(path)
  try {
    ensureSessionSchema(preparation, () => {
      for (const row of readKnownSessions()) upsert(preparation, row)
    })
  } finally {
    preparation.close()
  }
  return loadSqliteDb(path, { patienceMs: PATIENCE_MS })
}

function upsert(db: SqliteDb, row: SessionRow): void {
  const values = { ...toSqlRow(row), transcript_path: '' }
  const names = Object.keys(values)
  const replacements = names.filter((name) => name !== 'status_lock').map((name) => `${name} = excluded.${name}`)
  db.prepare(
    `INSERT INTO sessions (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})
     ON CONFLICT (session_id) DO UPDATE SET status_lock = status_lock + 1, ${replacements.join(', ')}`,
  ).run(...Object.values(values))
}
