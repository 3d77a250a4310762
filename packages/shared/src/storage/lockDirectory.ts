/*
 * The lock on a file is a directory beside it. Whoever creates "owner.json" in that directory has the lock. Any process
 * may be killed or suspended between any two steps, and four rules keep two of them from having the lock at once, and
 * a dead one from keeping it:
 *
 * 1. An owner file is removed by its living holder, or under a claim: put a claim into the directory, read the owner
 *    file and find it abandoned, remove it, then remove the claim.
 * 2. A new owner that finds a claim after writing its record withdraws. Claimant and new owner cannot miss each other:
 *    either the claimant reads the record of a live process, or the new owner sees the claim.
 * 3. No claim's name is ever used again. When the process that it names has died, anybody may remove the claim.
 * 4. The directory itself is only removed while it is empty, and an empty one is free to take.
 */
import { hash, randomUUID } from 'node:crypto'
import {
  closeSync,
  fstatSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  rmdirSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { writeAllSync } from './durable.ts'
import { hasErrorCode } from './errorCode.ts'
import { createDurableDirectory } from './jsonFile.ts'
import {
  type LegacyLockOwner,
  type LockOwner,
  type LockState,
  OWNER_FILE,
  readLockEntries,
  readLockState,
  readOwnerFile,
  unlessGone,
} from './lockState.ts'
import {
  getCurrentProcessIdentity,
  getProcessStartIdentity,
  isLegacyProcessOwnerAlive,
  isProcessOwnerAlive,
  processExists,
} from './processIdentity.ts'

/**
 * Age from which an owner file without a whole record counts as abandoned. Writing one takes far less, and waiting for
 * a lock takes longer, so whoever comes after a crash still gets the lock.
 */
export const LOCK_STALE_MS = 2_000

const LOCK_CLAIM_PREFIX = '.owner-claim-'

export interface HeldLock {
  kind: 'taken'
  lockPath: string
  token: string
  /** The text of the owner file. */
  record: string
}

/** The locks that this process has now. A record of this process with any other token is a leftover. */
const heldTokens = new Set<string>()

/** Tries once to take the lock, or to clear away an abandoned one. Answers the lock, or what stands in the way. */
export function tryAcquireNamedLockDirectory(lockPath: string): HeldLock | LockState {
  const lock = tryCreateLockDirectory(lockPath) ? publishLockOwner(lockPath) : undefined
  if (lock) return lock

  const state = readLockState(lockPath)
  switch (state.kind) {
    case 'missing':
      return state
    case 'empty':
      return publishLockOwner(lockPath) ?? state
    case 'pending':
      if (!state.entries.every(isAbandonedClaim)) return state
      for (const claim of state.entries) removeFile(join(lockPath, claim))
      removeIfEmpty(lockPath)
      break
    case 'invalid':
    case 'owned':
      if (!isOrphaned(state)) return state
      removeOwnerUnderClaim(lockPath, () => isOrphaned(readLockState(lockPath)))
      break
    case 'legacy':
      if (!state.owner || isLegacyOwnerAlive(state.owner)) return state
      removeDeadLegacyLock(lockPath, state.owner)
      break
  }
  return readLockState(lockPath)
}

/**
 * Gives the lock back, unless another one stands in its place. It never fails, for the section's own outcome is what
 * counts: a lock that could not be removed is a leftover for the next attempt.
 */
export function releaseLockfile({ lockPath, token, record }: HeldLock): void {
  try {
    if (readOwnerFile(lockPath) === record) {
      removeFile(join(lockPath, OWNER_FILE))
      removeIfEmpty(lockPath)
    }
  } catch {
    // For example: the section has taken away the right to write here.
  } finally {
    heldTokens.delete(token)
  }
}

function tryCreateLockDirectory(lockPath: string): boolean {
  try {
    return makeDirectory(lockPath)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    createDurableDirectory(dirname(lockPath))
    return makeDirectory(lockPath)
  }
}

function makeDirectory(path: string): boolean {
  try {
    mkdirSync(path)
    return true
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false
    throw error
  }
}

function publishLockOwner(lockPath: string): HeldLock | undefined {
  const fd = createOwnerFile(lockPath)
  if (fd === undefined) return undefined

  const owner: LockOwner = {
    pid: process.pid,
    at: Date.now(),
    token: randomUUID(),
    processIdentity: getCurrentProcessIdentity(),
  }
  const record = JSON.stringify(owner)
  let isPublished = false
  try {
    writeAllSync(fd, Buffer.from(record))
    // In this order: a claimant that has gone before the first look may have removed the file, which the second shows.
    isPublished = !hasClaims(lockPath) && readOwnerFile(lockPath) === record
  } finally {
    if (!isPublished) removePublishedOwnerFile(lockPath, fd)
    closeSync(fd)
  }
  if (!isPublished) return undefined
  heldTokens.add(owner.token)
  return { kind: 'taken', lockPath, token: owner.token, record }
}

/** Answers nothing when somebody else was faster, or the directory has gone. */
function createOwnerFile(lockPath: string): number | undefined {
  try {
    return openSync(join(lockPath, OWNER_FILE), 'wx')
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST', 'ENOENT', 'ENOTDIR')) return undefined
    throw error
  }
}

/** Withdraws an owner file of this process by its open descriptor, for its record may be incomplete. */
function removePublishedOwnerFile(lockPath: string, fd: number): void {
  try {
    const own = fstatSync(fd, { bigint: true })
    removeOwnerUnderClaim(lockPath, () => {
      const found = lstatSync(join(lockPath, OWNER_FILE), { bigint: true, throwIfNoEntry: false })
      return found?.ino === own.ino && found.dev === own.dev
    })
  } catch {
    // It is a leftover now, and whatever prevented the lock is the error to report.
  }
}

/** Whether the lock has an owner file that nobody stands behind any more. The age of a whole record says nothing. */
function isOrphaned(state: LockState): boolean {
  // A time in the future comes from a clock that was wrong.
  if (state.kind === 'invalid') return Math.abs(Date.now() - state.modifiedAt) >= LOCK_STALE_MS
  if (state.kind !== 'owned') return false
  return isOfThisRun(state.owner) ? !heldTokens.has(state.owner.token) : !isOwnerAlive(state.owner)
}

function isOfThisRun({ pid, processIdentity }: LockOwner): boolean {
  return pid === process.pid && processIdentity !== undefined && processIdentity === getCurrentProcessIdentity()
}

/** Rule 1. */
function removeOwnerUnderClaim(lockPath: string, isAbandoned: () => boolean): void {
  const ownerPath = join(lockPath, OWNER_FILE)
  const claimPath = join(lockPath, newClaimName())
  if (!placeClaim(ownerPath, claimPath)) return
  try {
    if (isAbandoned()) removeFile(ownerPath)
  } finally {
    removeFile(claimPath)
  }
  removeIfEmpty(lockPath)
}

/** A claim is a second name of the owner file, which needs no space on a full disk. */
function placeClaim(ownerPath: string, claimPath: string): boolean {
  try {
    linkSync(ownerPath, claimPath)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return false
    // Not every file system has hard links. What counts is the claim's own name.
    writeFileSync(claimPath, '', { flag: 'wx' })
  }
  return true
}

function newClaimName(): string {
  const identity = getCurrentProcessIdentity()
  const tag = identity === undefined ? '' : `i${identityTag(identity)}-`
  return `${LOCK_CLAIM_PREFIX}${process.pid}-${tag}${randomUUID()}`
}

function identityTag(identity: string): string {
  return hash('sha256', identity).slice(0, 16)
}

function hasClaims(lockPath: string): boolean {
  return readLockEntries(lockPath)?.some((entry) => entry.startsWith(LOCK_CLAIM_PREFIX)) ?? false
}

/** Not so for an entry that names no process: nobody can tell what it is for. */
function isAbandonedClaim(entry: string): boolean {
  const [, pid, tag] = CLAIM_NAME.exec(entry) ?? []
  return pid !== undefined && !claimProcessIsLive(Number(pid), tag)
}

const CLAIM_NAME = /^\.owner-claim-([1-9]\d*)-(?:i([^-]*)-)?/

function claimProcessIsLive(pid: number, tag: string | undefined): boolean {
  // This process removes its claims before it does anything else. One that is left could not be removed then.
  if (pid === process.pid || !processExists(pid)) return false
  const identity = tag === undefined ? undefined : getProcessStartIdentity(pid)
  return identity === undefined || identityTag(identity) === tag
}

/** An older build may take the lock anew at any moment and knows no claims, so the last look comes right before. */
function removeDeadLegacyLock(lockPath: string, { pid, at }: LegacyLockOwner): void {
  const state = readLockState(lockPath)
  if (state.kind !== 'legacy' || state.owner?.pid !== pid || state.owner.at !== at) return
  try {
    unlinkSync(lockPath)
  } catch (error) {
    // Another process has removed it, and there may be a directory by now.
    if (readLockState(lockPath).kind === 'legacy') throw error
  }
}

function removeFile(path: string): void {
  unlessGone(() => unlinkSync(path))
}

function removeIfEmpty(lockPath: string): void {
  try {
    rmdirSync(lockPath)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ENOTEMPTY', 'EEXIST')) throw error
  }
}

function isOwnerAlive({ pid, processIdentity }: LockOwner): boolean {
  return isStillAlive(pid, `${processIdentity}`, () => isProcessOwnerAlive({ pid, processIdentity }))
}

function isLegacyOwnerAlive({ pid, at }: LegacyLockOwner): boolean {
  return isStillAlive(pid, `${at}`, () => isLegacyProcessOwnerAlive({ pid, at }))
}

const ALIVE_FOR_MS = 3_000
let lastAlive = { run: '', askedAt: 0 }

/**
 * Asking for the start of a process runs a program on some platforms, too slow for every attempt of a waiting process.
 * For a moment after the answer it is enough that the process id exists.
 */
function isStillAlive(pid: number, start: string, ask: () => boolean): boolean {
  const run = `${pid} ${start}`
  const now = performance.now()
  if (lastAlive.run === run && now - lastAlive.askedAt < ALIVE_FOR_MS) return processExists(pid)
  const isAlive = ask()
  if (isAlive) lastAlive = { run, askedAt: now }
  return isAlive
}
