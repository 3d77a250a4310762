import { truncateSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

const busy = 5
const notADatabase = 26

/**
 * Locks a file until `close` or until the process ends, however it ends: SQLite asks the operating system for the lock, on
 * each in its own way, so none is ever left over. Answers nothing while another process has it.
 */
export function lockFile(path: string, { waitMs = 0 } = {}): { close(): void } | undefined {
  const database = new DatabaseSync(path, { timeout: waitMs })
  try {
    // A journal in a file would need room on the disk, also for a lock that writes nothing.
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return database
  } catch (error) {
    database.close()
    const { errcode } = error as { errcode?: number }
    if (errcode === busy) return undefined
    if (errcode !== notADatabase) throw error
    // Nothing is ever kept in the file, so what stands there is damage. Whoever has the lock keeps it.
    truncateSync(path)
    return lockFile(path, { waitMs })
  }
}
