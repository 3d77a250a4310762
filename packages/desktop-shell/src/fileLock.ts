import { DatabaseSync } from 'node:sqlite'

/**
 * Locks a file until `close` or until the process ends, however it ends: SQLite asks the operating system for the lock, on
 * each in its own way, so none is ever left over. Answers nothing while another process has it.
 */
export function lockFile(path: string, { waitMs = 0 } = {}): { close(): void } | undefined {
  const database = new DatabaseSync(path, { timeout: waitMs })
  try {
    database.exec('BEGIN EXCLUSIVE')
    return database
  } catch (error) {
    database.close()
    const isBusy = (error as { errcode?: number }).errcode === 5
    if (isBusy) return undefined
    throw error
  }
}
