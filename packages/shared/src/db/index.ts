export { isSqliteBusyError, withSqliteBusyRetry } from './busyRetry.ts'
export { setDamagedDbAside } from './damagedDb.ts'
export { toFieldName, toFields } from './fieldNames.ts'
export { LastGoodCopy } from './lastGoodCopy.ts'
export {
  inTransaction,
  isDbFullError,
  isSqliteDamageError,
  loadSqliteDb,
  type SqliteDb,
  type SqliteRow,
} from './sqliteDb.ts'
export { WriteQueue } from './writeQueue.ts'
