export { isSqliteBusyError, withSqliteBusyRetry } from './busyRetry.ts'
export { setDamagedDbAside } from './damagedDb.ts'
export { inTransaction, isSqliteDamageError, loadSqliteDb, type SqliteDb, type SqliteRow } from './sqliteDb.ts'
export { WriteQueue } from './writeQueue.ts'
