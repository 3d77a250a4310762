import type { JsonCorruption } from '@loomdesk/engine-shared/storage'
import type { ServiceBase } from '../service/index.ts'

/** Says in the log why a file begins anew, and where the damaged one is kept. */
export function warnOfCorruption(log: ServiceBase['log'], fileName: string) {
  return (corruption: JsonCorruption): void => {
    const isUnreadable = corruption.error instanceof SyntaxError
    const fault = isUnreadable ? 'unreadable; preserved corrupt file' : 'has an unexpected shape; preserved file'
    log.warn(corruption, `${fileName} ${fault} and starting fresh`)
  }
}
