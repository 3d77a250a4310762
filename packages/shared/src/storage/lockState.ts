import { lstatSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '../json/index.ts'
import { hasErrorCode } from './errorCode.ts'

/** What stands at a lock's path. */
export type LockState =
  /** Nothing, or it vanished while it was read. */
  | { kind: 'missing' }
  /** A file, as older builds make it. The owner is null when the file does not say who holds it. */
  | { kind: 'legacy'; owner: LegacyLockOwner | null }
  /** A directory that nobody owns: its creator has not come further yet, or never will. */
  | { kind: 'empty' }
  /** A directory without an owner, but with other entries. */
  | { kind: 'pending'; entries: string[] }
  /** An owner file without a whole record. Its owner may still be writing it. */
  | { kind: 'invalid'; modifiedAt: number }
  | { kind: 'owned'; owner: LockOwner }

export const OWNER_FILE = 'owner.json'

const lockOwnerSchema = z.object({
  pid: z.int().min(1),
  /** When the holder began to take the lock, in milliseconds since the epoch. */
  at: z.number(),
  /** Names this one acquisition. */
  token: z.string().min(1),
  label: z.string().regex(/\S/).optional(),
  processIdentity: z.string().min(1).optional(),
})
export type LockOwner = z.infer<typeof lockOwnerSchema>

const legacyLockOwnerSchema = lockOwnerSchema.pick({ pid: true, at: true })
export type LegacyLockOwner = z.infer<typeof legacyLockOwnerSchema>

export function readLockState(lockPath: string): LockState {
  const found = lstatSync(lockPath, { throwIfNoEntry: false })
  if (!found) return { kind: 'missing' }
  if (!found.isDirectory()) return readLegacyLockState(lockPath, found.isFile())

  const entries = readLockEntries(lockPath)
  if (!entries) return { kind: 'missing' }
  if (entries.length === 0) return { kind: 'empty' }
  return (entries.includes(OWNER_FILE) && readOwnerState(lockPath)) || { kind: 'pending', entries }
}

export function readLockEntries(lockPath: string): string[] | undefined {
  return unlessGone(() => readdirSync(lockPath))
}

/** The text of the owner file, or nothing when there is none. */
export function readOwnerFile(lockPath: string): string | undefined {
  return unlessGone(() => readFileSync(join(lockPath, OWNER_FILE), 'utf8'))
}

function readOwnerState(lockPath: string): LockState | undefined {
  const text = readOwnerFile(lockPath)
  if (text === undefined) return undefined
  const owner = parseLockOwner(text)
  if (owner) return { kind: 'owned', owner }
  // Asked after reading: an old time then says that nothing was written since, so the record is still incomplete.
  const file = lstatSync(join(lockPath, OWNER_FILE), { throwIfNoEntry: false })
  return file && { kind: 'invalid', modifiedAt: file.mtimeMs }
}

function readLegacyLockState(lockPath: string, isFile: boolean): LockState {
  if (!isFile) return { kind: 'legacy', owner: null }
  try {
    return { kind: 'legacy', owner: parseLegacyLockOwner(readFileSync(lockPath, 'utf8')) }
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'EISDIR')) return { kind: 'missing' }
    if (hasErrorCode(error, 'EACCES', 'EPERM')) return { kind: 'legacy', owner: null }
    throw error
  }
}

function parseLockOwner(text: string): LockOwner | null {
  return lockOwnerSchema.safeParse(parseJson(text)).data ?? null
}

function parseLegacyLockOwner(text: string): LegacyLockOwner | null {
  return legacyLockOwnerSchema.safeParse(parseJson(text)).data ?? null
}

/** Other processes remove locks at any moment, also while this one reads them. */
export function unlessGone<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined
    throw error
  }
}
