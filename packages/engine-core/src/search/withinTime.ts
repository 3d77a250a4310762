import { createContext, Script } from 'node:vm'
import { isRecord } from '@loomdesk/engine-shared'

const MAX_MATCHING_MS = 1000

const script = new Script('work()')
const context = createContext({ work: undefined })

/**
 * Matches a pattern that a model wrote. A few characters are enough for one that would keep the whole process busy for
 * years: it is stopped with an error.
 */
export function withinTime<T>(work: () => T, timeoutMs = MAX_MATCHING_MS): T {
  context.work = work
  try {
    for (let timeout = timeoutMs; ; timeout *= 2) {
      const before = process.threadCpuUsage()
      try {
        return script.runInContext(context, { timeout }) as T
      } catch (error) {
        const timedOut = isRecord(error) && error.code === 'ERR_SCRIPT_EXECUTION_TIMEOUT'
        if (!timedOut) throw error
        // On a busy machine, most of the time may have gone to others.
        const { user, system } = process.threadCpuUsage(before)
        if (user + system < (timeoutMs / 2) * 1000) continue
        throw new Error('The pattern takes too long to match. Write a simpler one.', { cause: error })
      }
    }
  } finally {
    context.work = undefined
  }
}
