import { writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'
import type { Logger } from '../platform/index.ts'

/**
 * The accounts that have read something from the account service. Its copy on this computer answers nobody else. One that is
 * older than this list belongs to nobody until it is read anew.
 */
export const CopyReadersSchema = z.array(z.string()).catch([])
export type CopyReaders = readonly string[]

export function addReader(readers: CopyReaders, accountId: string | undefined): CopyReaders {
  return accountId === undefined || readers.includes(accountId) ? readers : [...readers, accountId]
}

export function isReader(readers: CopyReaders, accountId: string | undefined): boolean {
  return accountId !== undefined && readers.includes(accountId)
}

/** Keeps a copy. Where there is no room for it, or something is in its place, the answer of the service counts all the same. */
export function tryToWriteCopy(log: Pick<Logger, 'warn'>, path: string, compose: () => unknown): boolean {
  try {
    writeJsonAtomic(path, compose())
    return true
  } catch (error) {
    log.warn({ err: error, path }, 'A copy of what the account service says cannot be kept')
    return false
  }
}

/** Whether a copy may answer in the service's place. */
export function isUnanswered(failure: ProjectFailure): boolean {
  return failure === 'offline' || failure === 'server_error'
}

/** Whether the account may no longer read it, or nobody can. */
export function isClosed(failure: ProjectFailure): boolean {
  return failure === 'not_found' || failure === 'not_allowed'
}
