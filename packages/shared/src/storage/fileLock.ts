import { AsyncLocalStorage } from 'node:async_hooks'
import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isMainThread } from 'node:worker_threads'
import { sleepSync } from './durable.ts'
import { type HeldLock, releaseLockfile, tryAcquireNamedLockDirectory } from './lockDirectory.ts'
import type { LockState } from './lockState.ts'

export { LOCK_STALE_MS } from './lockDirectory.ts'

const LOCK_TIMEOUT_MS = 10_000
const LOCK_RETRY_MIN_MS = 2
const LOCK_RETRY_MAX_MS = 25

export interface FileLockOptions {
  /** How long to wait for other processes. Waiting for earlier sections of this process does not count. */
  timeoutMs?: number
}

/**
 * Runs a section while no other section on the same path runs, in this process or any other. Sections of one process
 * run in the order of the calls.
 *
 * A section may lock other paths. Take several locks in a fixed order, or two sections may wait for each other for ever.
 */
export async function withFileLock<T>(
  path: string,
  section: () => T | Promise<T>,
  { timeoutMs = LOCK_TIMEOUT_MS }: FileLockOptions = {},
): Promise<T> {
  refuseUnsafeUse(path)
  const turn = new Turn(path)
  try {
    await turn.earlier
    const lock = await acquireLockfile(path, timeoutMs)
    try {
      return await turn.run(section)
    } finally {
      releaseLockfile(lock)
    }
  } finally {
    turn.end()
  }
}

/** `withFileLock` for a synchronous section. Blocks the whole thread until the lock is free. */
export function withFileLockSync<T>(
  path: string,
  section: () => T,
  { timeoutMs = LOCK_TIMEOUT_MS }: FileLockOptions = {},
): T {
  refuseUnsafeUse(path)
  if (lastTurns.has(resolve(path))) {
    // The asynchronous section could never end while this thread is blocked.
    throw new Error(
      `Cannot synchronously acquire the file lock on ${path} while an asynchronous section is active in this process.`,
    )
  }
  const turn = new Turn(path)
  let lock: HeldLock | undefined
  let unfinished: PromiseLike<unknown> | undefined
  const end = () => {
    if (lock) releaseLockfile(lock)
    turn.end()
  }
  try {
    lock = acquireLockfileSync(path, timeoutMs)
    const result = turn.run(section)
    if (isPromiseLike(result)) {
      unfinished = result
      throw new Error(`Synchronous file lock callback for ${path} returned a Promise.`)
    }
    return result
  } finally {
    // What the section has started may still write the file.
    if (unfinished) unfinished.then(end, end)
    else end()
  }
}

function refuseUnsafeUse(path: string): void {
  const key = resolve(path)
  if (turnsAround.getStore()?.some((turn) => turn.isRunning && turn.path === key)) {
    throw new Error(`Reentrant file lock on ${path}. Take the lock once at the outermost operation.`)
  }
  // Each thread has its own copy of this module, which would take the locks of the others for leftovers.
  if (!isMainThread) throw new Error(`Cannot take the file lock on ${path} in a worker thread.`)
}

/**
 * The sections that the running code is part of, also after it has awaited something. Work that a section leaves
 * behind still finds it here, but no longer running.
 */
const turnsAround = new AsyncLocalStorage<readonly Turn[]>()

/** The latest turn on each path where a section waits or runs. */
const lastTurns = new Map<string, Turn>()

/** A section's place in the queue of this process for its path. Only the first tries to take the lock on disk. */
class Turn {
  readonly path: string
  /** Settles when the section before this one has ended. */
  readonly earlier: Promise<void> | undefined
  isRunning = false
  readonly #ended = Promise.withResolvers<void>()

  constructor(path: string) {
    this.path = resolve(path)
    const last = lastTurns.get(this.path)
    this.earlier = last && last.#ended.promise
    lastTurns.set(this.path, this)
  }

  run<T>(section: () => T): T {
    this.isRunning = true
    const around = turnsAround.getStore()?.filter((turn) => turn.isRunning) ?? []
    return turnsAround.run([...around, this], section)
  }

  end(): void {
    this.isRunning = false
    if (lastTurns.get(this.path) === this) lastTurns.delete(this.path)
    this.#ended.resolve()
  }
}

async function acquireLockfile(path: string, timeoutMs: number): Promise<HeldLock> {
  const attempts = attemptUntilTaken(path, timeoutMs)
  let attempt = attempts.next()
  while (!attempt.done) {
    await sleep(attempt.value)
    attempt = attempts.next()
  }
  return attempt.value
}

function acquireLockfileSync(path: string, timeoutMs: number): HeldLock {
  const attempts = attemptUntilTaken(path, timeoutMs)
  let attempt = attempts.next()
  while (!attempt.done) {
    sleepSync(attempt.value)
    attempt = attempts.next()
  }
  return attempt.value
}

/** Yields how many milliseconds to wait before the next attempt. */
function* attemptUntilTaken(path: string, timeoutMs: number): Generator<number, HeldLock, void> {
  const lockPath = `${resolve(path)}.lock`
  const deadline = performance.now() + timeoutMs
  let wait = LOCK_RETRY_MIN_MS
  for (;;) {
    const attempt = tryAcquireNamedLockDirectory(lockPath)
    if (attempt.kind === 'taken') return attempt
    // The lock was released between the two checks.
    if (attempt.kind === 'missing') continue
    const left = deadline - performance.now()
    if (left <= 0) throw lockTimeoutError(path, timeoutMs, lockPath, attempt)
    yield Math.min(wait, left)
    wait = Math.min(wait * 2, LOCK_RETRY_MAX_MS)
  }
}

/** Another process has kept the lock for the whole time. */
export class FileLockTimeoutError extends Error {}

function lockTimeoutError(path: string, timeoutMs: number, lockPath: string, state: LockState): Error {
  const message = `Timed out after ${timeoutMs}ms waiting for the file lock on ${path} — it is held by ${describeHolder(state)} (lock path: ${lockPath}). Another LoomDesk instance is probably running.`
  return new FileLockTimeoutError(
    state.kind === 'legacy'
      ? `${message} The legacy lock is live or unreadable and is preserved because removing it could overlap an older running LoomDesk version.`
      : message,
  )
}

function describeHolder(state: LockState): string {
  if (state.kind === 'owned') return `process ${state.owner.pid}`
  if (state.kind !== 'legacy') return 'an unknown process'
  return state.owner ? `legacy LoomDesk process ${state.owner.pid}` : 'an unknown legacy LoomDesk process'
}

function isPromiseLike(value: unknown): value is PromiseLike<unknown> {
  return typeof value === 'object' && value !== null && 'then' in value && typeof value.then === 'function'
}
