import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'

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

/** Whether a copy may answer in the service's place. */
export function isUnanswered(failure: ProjectFailure): boolean {
  return failure === 'offline' || failure === 'server_error'
}

/** Whether the account may no longer read it, or nobody can. */
export function isClosed(failure: ProjectFailure): boolean {
  return failure === 'not_found' || failure === 'not_allowed'
}
