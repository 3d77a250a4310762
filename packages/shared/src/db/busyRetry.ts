import { isRecord } from '../json/index.ts'
import { sleepSync } from '../storage/index.ts'

const RETRY_LIMIT = 3
const BASE_DELAY_MS = 20

/**
 * Repeats an operation while another connection is in its way. SQLite itself waits for most locks; it reports those at
 * once for which waiting could last for ever. Blocks the thread between the attempts, and begins none after `patienceMs`.
 */
export function withSqliteBusyRetry<T>(operation: () => T, patienceMs = Infinity): T {
  const deadline = performance.now() + patienceMs
  for (let attempt = 0; ; attempt++) {
    try {
      return operation()
    } catch (error) {
      if (!isSqliteBusyError(error) || attempt === RETRY_LIMIT || performance.now() >= deadline) throw error
      sleepSync(BASE_DELAY_MS * 2 ** attempt)
    }
  }
}

export function isSqliteBusyError(error: unknown): boolean {
  if (!isRecord(error)) return false
  const { code, message } = error
  if (code === 'SQLITE_BUSY' || code === 'SQLITE_LOCKED') return true
  return typeof message === 'string' && /SQLITE_BUSY|SQLITE_LOCKED|database is locked/.test(message)
}
