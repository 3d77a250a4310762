export { isSqliteBusyError, withSqliteBusyRetry } from './busyRetry.ts'
export { inTransaction, loadSqliteDb, type SqliteDb, type SqliteRow, type SqliteStatement } from './sqliteDb.ts'
