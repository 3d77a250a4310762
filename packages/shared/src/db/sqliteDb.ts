import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync, type SQLInputValue, type SQLOutputValue, type StatementSync } from 'node:sqlite'
import { withSqliteBusyRetry } from './busyRetry.ts'

/** One connection to a database file. Every call blocks until SQLite has finished. */
export interface SqliteDb {
  prepare(sql: string): SqliteStatement
  /** Runs any number of statements without parameters. */
  exec(sql: string): void
  close(): void
}

interface SqliteStatement {
  run(...params: SQLInputValue[]): { changes: number }
  /** The first row, or null. */
  get(...params: SQLInputValue[]): SqliteRow | null
  all(...params: SQLInputValue[]): SqliteRow[]
}

export type SqliteRow = Record<string, SQLOutputValue>

interface SqliteDbOptions {
  /** How long a call waits for the lock of another connection. */
  patienceMs?: number
  /** For a database of another program: it has to be there, and nothing is written. */
  readOnly?: boolean
}

/** Opens a database file. The file and its folder are created when they are missing. */
export function loadSqliteDb(
  filePath: string,
  { patienceMs = 5_000, readOnly = false }: SqliteDbOptions = {},
): SqliteDb {
  if (!readOnly) mkdirSync(dirname(filePath), { recursive: true })
  const database = openDatabase(filePath, { timeout: patienceMs, readOnly })
  const patiently = <T>(operation: () => T) => withSqliteBusyRetry(operation, patienceMs)
  const wrapStatement = (statement: StatementSync): SqliteStatement => ({
    run: (...params) => ({ changes: Number(patiently(() => statement.run(...params)).changes) }),
    get: (...params) => patiently(() => statement.get(...params)) ?? null,
    all: (...params) => patiently(() => statement.all(...params)),
  })
  return {
    prepare: (sql) => wrapStatement(patiently(() => database.prepare(sql))),
    exec: (sql) => patiently(() => database.exec(sql)),
    close: () => database.close(),
  }
}

/**
 * Connections share an index in the "-shm" file. A full disk has no room for it, so that nothing could even be read. A
 * connection with an exclusive lock does without that file.
 */
function openDatabase(filePath: string, options: { timeout: number; readOnly: boolean }): DatabaseSync {
  const database = openConnection(filePath, options)
  try {
    database.exec('PRAGMA schema_version')
    return database
  } catch (error) {
    // Any other error shows again when the database is used.
    if (readErrorCode(error) !== SQLITE_IOERR_SHMSIZE) return database
    database.close()
    const alone = new DatabaseSync(filePath, options)
    alone.exec('PRAGMA locking_mode = EXCLUSIVE')
    return alone
  }
}

function openConnection(filePath: string, options: { timeout: number; readOnly: boolean }): DatabaseSync {
  try {
    return new DatabaseSync(filePath, options)
  } catch (error) {
    // SQLite does not say which file it cannot open.
    if (error instanceof Error) error.message += `: ${filePath}`
    throw error
  }
}

/** Stores all of the work's changes or, when it throws, none. */
export function inTransaction<T>(db: SqliteDb, work: () => T): T {
  // A transaction that begins by reading could not always become a writing one.
  db.exec('BEGIN IMMEDIATE')
  try {
    const result = work()
    db.exec('COMMIT')
    return result
  } catch (error) {
    try {
      db.exec('ROLLBACK')
    } catch {
      // After some failures, such as a full disk, SQLite has already done it.
    }
    throw error
  }
}

/** Whether a file is no database, or one whose contents cannot be read any more. */
export function isSqliteDamageError(error: unknown): boolean {
  // The higher bits only say more about where.
  const code = readErrorCode(error) & 0xff
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB
}

/** Whether a change has found no room on the disk. */
export function isDbFullError(error: unknown): boolean {
  return (readErrorCode(error) & 0xff) === SQLITE_FULL
}

function readErrorCode(error: unknown): number {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) : 0
}

const SQLITE_CORRUPT = 11
const SQLITE_FULL = 13
const SQLITE_NOTADB = 26
const SQLITE_IOERR_SHMSIZE = 4874
