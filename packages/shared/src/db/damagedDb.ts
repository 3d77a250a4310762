import { preserveCorruptFile, withFileLockSync } from '../storage/index.ts'
import { isSqliteDamageError, loadSqliteDb } from './sqliteDb.ts'

/**
 * Makes room for a new database after `error`, and answers where the damaged one is kept. Nothing when another process was
 * faster. Close your own connection before.
 */
export function setDamagedDbAside(path: string, error: unknown): string | undefined {
  return withFileLockSync(path, () => {
    if (isReadable(path)) return undefined
    // The log goes first: SQLite would put what it holds into the new database.
    for (const file of [`${path}-wal`, `${path}-shm`]) preserveCorruptFile(file)
    const preservedPath = preserveCorruptFile(path)
    if (preservedPath === null) throw error
    return preservedPath
  })
}

function isReadable(path: string): boolean {
  const db = loadSqliteDb(path)
  try {
    return db.prepare('PRAGMA quick_check(1)').get()?.['quick_check'] === 'ok'
  } catch (error) {
    if (!isSqliteDamageError(error)) throw error
    return false
  } finally {
    db.close()
  }
}
