import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { sleepSync } from './durable.ts'
import { hasErrorCode } from './errorCode.ts'
import { isLegacyProcessOwnerAlive, type LegacyProcessOwner, processExists } from './processIdentity.ts'

export interface FileLockOptions {
  /** How long to wait for another holder. */
  timeoutMs?: number
  /** Age from which a record that may be a leftover is looked at closely. A live holder is never robbed. */
  staleMs?: number
}

/** Runs the section while no other process is in one for this file. The section's work ends when it returns. */
export function withFileLockSync<T>(filePath: string, section: () => T, options?: FileLockOptions): T {
  const lock = new FileLock(filePath, options)
  if (lock.isHeldHere()) {
    throw new Error(
      `Reentrant file lock on "${filePath}". The on-disk lock is not reentrant: take it once at the outermost operation and call the unlocked internals inside it.`,
    )
  }
  while (!lock.tryAcquire()) {
    if (lock.hasTimedOut()) throw new Error(`${lock.describeTimeout()} (lock: ${lock.directory}).`)
    sleepSync(POLL_INTERVAL_MS)
  }
  try {
    return section()
  } finally {
    lock.release()
  }
}

/**
 * The same for a section that goes on after it has returned. Sections of one process do not queue:
 * a second one for the same file is refused.
 */
export async function withFileLock<T>(
  filePath: string,
  section: () => T | Promise<T>,
  options?: FileLockOptions,
): Promise<T> {
  const lock = new FileLock(filePath, options)
  if (lock.isHeldHere()) throw new Error(`Reentrant file lock on "${filePath}".`)
  while (!lock.tryAcquire()) {
    if (lock.hasTimedOut()) throw new Error(`${lock.describeTimeout()}.`)
    await sleep(POLL_INTERVAL_MS)
  }
  try {
    return await section()
  } finally {
    lock.release()
  }
}

const DEFAULT_TIMEOUT_MS = 10_000
const DEFAULT_STALE_MS = 30_000
const POLL_INTERVAL_MS = 25

const heldDirectories = new Set<string>()

/**
 * The lock is a directory with its holder's record inside. It appears with the record already in it,
 * and each record has a name of its own, so removing an abandoned one can never hit its successor.
 * An empty directory is no lock.
 */
class FileLock {
  readonly directory: string
  readonly #filePath: string
  readonly #timeoutMs: number
  readonly #staleMs: number
  readonly #deadline: number
  readonly #recordName = `owner-${randomUUID()}.json`

  constructor(filePath: string, { timeoutMs = DEFAULT_TIMEOUT_MS, staleMs = DEFAULT_STALE_MS }: FileLockOptions = {}) {
    // The application locks its own files with "<file>.lock" directories of another form. This ending
    // is not one that they can have, so neither kind ever takes the other for a damaged lock.
    this.directory = `${resolve(filePath)}.engine-lock`
    this.#filePath = filePath
    this.#timeoutMs = timeoutMs
    this.#staleMs = staleMs
    this.#deadline = performance.now() + timeoutMs
  }

  isHeldHere(): boolean {
    return heldDirectories.has(this.directory)
  }

  hasTimedOut(): boolean {
    return performance.now() >= this.#deadline
  }

  describeTimeout(): string {
    const owner = this.#recordPaths()
      .map(readOwner)
      .find((record) => record !== undefined)
    const holder = owner ? `process ${owner.pid}` : 'an unknown process'
    return `Timed out after ${this.#timeoutMs}ms waiting for the file lock on "${this.#filePath}" — it is held by ${holder}`
  }

  tryAcquire(): boolean {
    const acquired = this.#publish() || (!this.hasTimedOut() && this.#breakAbandoned() && this.#publish())
    if (acquired) heldDirectories.add(this.directory)
    return acquired
  }

  release(): void {
    heldDirectories.delete(this.directory)
    rmSync(join(this.directory, this.#recordName), { force: true })
    this.#removeEmptyDirectory()
  }

  #publish(): boolean {
    const staging = `${this.directory}.staging.${process.pid}.${randomUUID()}`
    mkdirSync(staging, { recursive: true })
    try {
      const record: LegacyProcessOwner = { pid: process.pid, at: Date.now() }
      writeFileSync(join(staging, this.#recordName), JSON.stringify(record), { flag: 'wx' })
      renameSync(staging, this.directory)
      return true
    } catch (error) {
      rmSync(staging, { recursive: true, force: true })
      if (isOccupied(error)) return false
      throw error
    }
  }

  #breakAbandoned(): boolean {
    const records = this.#recordPaths()
    if (!records.every((path) => this.#isAbandoned(path))) return false
    for (const path of records) rmSync(path, { force: true })
    this.#removeEmptyDirectory()
    return true
  }

  #isAbandoned(recordPath: string): boolean {
    const owner = readOwner(recordPath)
    if (owner === undefined) {
      const record = statSync(recordPath, { throwIfNoEntry: false })
      return record === undefined || Date.now() - record.mtimeMs >= this.#staleMs
    }
    // In a container, a restarted process often gets the id of the one that crashed.
    if (owner.pid === process.pid) return !this.isHeldHere()
    if (!processExists(owner.pid)) return true
    return Date.now() - owner.at >= this.#staleMs && !isLegacyProcessOwnerAlive(owner)
  }

  #recordPaths(): string[] {
    try {
      return readdirSync(this.directory).map((name) => join(this.directory, name))
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return []
      throw error
    }
  }

  #removeEmptyDirectory(): void {
    try {
      rmdirSync(this.directory)
    } catch (error) {
      // Gone already, or somebody else's lock by now.
      if (!hasErrorCode(error, 'ENOENT', 'ENOTEMPTY', 'EEXIST')) throw error
    }
  }
}

/** Why a directory cannot be renamed onto one that is in use. */
function isOccupied(error: unknown): boolean {
  if (process.platform === 'win32') return hasErrorCode(error, 'EPERM', 'EACCES', 'EEXIST', 'ENOTEMPTY')
  return hasErrorCode(error, 'EEXIST', 'ENOTEMPTY')
}

function readOwner(recordPath: string): LegacyProcessOwner | undefined {
  let record: unknown
  try {
    record = JSON.parse(readFileSync(recordPath, 'utf8'))
  } catch {
    return undefined
  }
  if (typeof record !== 'object' || record === null || !('pid' in record) || !('at' in record)) return undefined
  const { pid, at } = record
  return typeof pid === 'number' && pid >= 1 && typeof at === 'number' ? { pid, at } : undefined
}
