/*
 * Wraps the work of a request so that a failure is logged and thrown again as a sentence, with the
 * first error as its cause. The text is chosen from the special to the general: a full disk, a
 * file that is too new, a known system error, then the plain message.
 */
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
    // Without await, a rejected promise would pass by the catch.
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
  return describeSystemError(error) ?? formatError(error)
}

const SYSTEM_TEXTS = {
  ENOENT: 'common.system.missing',
  EEXIST: 'common.system.exists',
  ENOTEMPTY: 'common.system.notEmpty',
  EACCES: 'common.system.forbidden',
  EPERM: 'common.system.forbidden',
  EROFS: 'common.system.readOnly',
  EBUSY: 'common.system.inUse',
} as const

/** What the operating system says of a file or a program, which nobody has foreseen. */
function describeSystemError(error: unknown): string | undefined {
  if (!isRecord(error) || typeof error.path !== 'string' || typeof error.syscall !== 'string') return undefined
  const code = Object.keys(SYSTEM_TEXTS).find((known) => known === error.code) as keyof typeof SYSTEM_TEXTS | undefined
  if (!code) return undefined
  // ENOENT from "spawn git" speaks of the program, not of a file. Other codes keep their text from
  // the table.
  const isProgram = error.syscall.startsWith('spawn') && code === 'ENOENT'
  return localizedText(formatError(error), isProgram ? 'common.system.noProgram' : SYSTEM_TEXTS[code], {
    path: error.path,
  })
}

export function isDiskFullError(error: unknown): boolean {
  // Follows the causes down: "write" caused by EDQUOT counts as a full disk.
  if (isRecord(error) && (error.code === 'ENOSPC' || error.code === 'EDQUOT' || isDiskFullError(error.cause)))
    return true
  // Also knows the sentence that describe writes, so an error already described is recognised
  // again.
  return /ENOSPC|no space left on device|disk full|disk is full|Disco lleno/i.test(formatError(error))
}
