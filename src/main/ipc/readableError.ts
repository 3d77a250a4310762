import { formatError, isRecord } from '@loomdesk/engine-shared'
import { NewerFileError } from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'
import type { Logger } from '../platform/index.ts'

/** Runs a request's work. What fails in it reaches the person as one sentence. */
export async function withReadableError<T>(
  channel: string,
  log: Pick<Logger, 'warn'>,
  work: () => T | Promise<T>,
): Promise<T> {
  try {
    return await work()
  } catch (error) {
    log.warn({ err: error, channel }, 'IPC call failed')
    throw new Error(describe(error), { cause: error })
  }
}

function describe(error: unknown): string {
  if (isDiskFullError(error)) {
    return localizedText('ENOSPC: Disco lleno (no hay espacio suficiente en el disco)', 'common.diskFull')
  }
  if (error instanceof NewerFileError) {
    return localizedText(error.message, 'common.newerFile', { path: error.filePath })
  }
  return formatError(error)
}

function isDiskFullError(error: unknown): boolean {
  if (isRecord(error) && (error.code === 'ENOSPC' || error.code === 'EDQUOT' || isDiskFullError(error.cause)))
    return true
  return /ENOSPC|no space left on device|disk full|Disco lleno/i.test(formatError(error))
}
