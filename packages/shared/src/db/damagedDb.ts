import { copyFileSync, existsSync, statSync } from 'node:fs'
import { preserveCorruptFile, renameOver, tellDamagedFile, withFileLockSync } from '../storage/index.ts'
import { isSqliteDamageError, loadSqliteDb } from './sqliteDb.ts'

/**
 * Moves a damaged database aside, and answers where it is kept. Throws `error` when it cannot be moved. Answers nothing when
 * the database can be read, since another process has replaced it already. Close your own connection before. A `copy` that
 * can be read takes the place of the damaged one.
 */
export function setDamagedDbAside(path: string, error: unknown, copy?: string): string | undefined {
  return withFileLockSync(path, () => {
    if (isDbReadable(path)) return undefined
    // The log goes first: SQLite would put what it holds into the new database.
    for (const file of [`${path}-wal`, `${path}-shm`]) preserveCorruptFile(file)
    const preservedPath = preserveCorruptFile(path)
    if (preservedPath === null) throw error
    tellDamagedFile(preservedPath)
    if (copy !== undefined && existsSync(copy) && isDbReadable(copy)) {
      const unfinished = `${path}.new`
      copyFileSync(copy, unfinished)
      renameOver(unfinished, path)
    }
    return preservedPath
  })
}

/** Looks at all of a database, which takes 2 ms a megabyte. An empty file, as a power failure leaves it, holds none. */
export function isDbReadable(path: string): boolean {
  if (statSync(path, { throwIfNoEntry: false })?.size === 0) return false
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
