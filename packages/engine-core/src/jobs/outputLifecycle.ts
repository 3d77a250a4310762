/*
 * Keeps track of the log files of background jobs in memory and deletes them once nothing holds
 * them. A running job, a lease that has not expired, and for a time the job's end each hold an
 * output. The usual path is register, markTerminal, then cleanup, which asks effectiveState what
 * is evictable and hands that to evict. There is no timer: expiry is worked out from the clock
 * whenever a method is called. Eviction moves a job from the record map to the tombstone map, and
 * both live only as long as the instance.
 */
import { randomUUID } from 'node:crypto'
import { lstatSync, rmdirSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import {
  assertTimestamp,
  type BackgroundJobLog,
  createLifecycleMetadata,
  createOwnership,
  type LifecycleRecord,
} from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { listOlderPieces, readJobLog } from './jobLog.ts'

/** Who reads the output of jobs. */
const BACKGROUND_OUTPUT_CONSUMERS = ['dispatcher', 'tool', 'monitor'] as const
type OutputConsumer = (typeof BACKGROUND_OUTPUT_CONSUMERS)[number]

interface OutputLimits {
  /** How long the output of an ended job stays. */
  graceMs: number
  /** How long it stays at least, as evidence. */
  terminalEvidenceMs: number
  /**
   * Caps the number that markTerminal stores as tailBytes.
   */
  maxTailBytes: number
  /**
   * Caps a single read, whatever limit the caller asks for.
   */
  maxReadBytes: number
}

const DAY_MS = 24 * 60 * 60_000
const DEFAULT_BACKGROUND_OUTPUT_LIMITS: OutputLimits = {
  graceMs: 7 * DAY_MS,
  terminalEvidenceMs: DAY_MS,
  maxTailBytes: 4000,
  maxReadBytes: 256 * 1024,
}
const LEASE_DEFAULT_MS = 60_000

type OutputState = 'active-consumer' | 'evictable' | 'evicted' | 'grace' | 'notified'

interface OutputLease {
  leaseId: string
  consumer: OutputConsumer
  acquiredAt: number
  expiresAt: number
}

interface OutputRecord {
  jobId: string
  sessionId: string
  logPath: string
  /** Files that are removed together with the log. */
  sidecarPaths: readonly string[]
  createdAt: number
  updatedAt: number
  /**
   * As of the last write. The passing of time does not change it, so effectiveState has to be
   * asked for what holds now.
   */
  state: OutputState
  jobActive: boolean
  /** The job's end is known. */
  terminalEvidence: boolean
  terminalAt?: number
  /**
   * Unset until the job has ended or is archived. Without it no amount of waiting makes the output
   * evictable.
   */
  graceUntil?: number
  archived: boolean
  /** Of the log when it was registered. */
  bytes: number
  tailBytes: number
  /** Tells this log from a later one in its place. */
  generation?: string
  leases: readonly OutputLease[]
  lastLifecycle: LifecycleRecord
}

/** What is left of an output that is gone. */
interface OutputTombstone extends Pick<OutputRecord, 'bytes' | 'jobId' | 'lastLifecycle' | 'logPath' | 'sessionId'> {
  state: 'evicted'
  evictedAt: number
  reason: string
}

interface NewOutput extends Pick<OutputRecord, 'createdAt' | 'jobId' | 'logPath' | 'sessionId'> {
  /** True when absent. */
  jobActive?: boolean
  sidecarPaths?: readonly string[]
}

/**
 * Decides when the output of a job may go: nobody reads it any more, and it is old enough. Whoever runs jobs registers their
 * outputs anew in each process.
 */
export class BackgroundOutputLifecycle {
  readonly #limits: OutputLimits
  readonly #now: () => number
  /**
   * Records are replaced by changed copies and not altered in place, so a record fetched earlier
   * in a method still shows the state before the change.
   */
  readonly #records = new Map<string, OutputRecord>()
  readonly #tombstones = new Map<string, OutputTombstone>()

  constructor({ limits, now = Date.now }: { limits?: Partial<OutputLimits>; now?: () => number } = {}) {
    this.#limits = normalizeLimits(limits)
    this.#now = now
  }

  /** One that is known already stays as it is. */
  register({ jobId, sessionId, logPath, createdAt, jobActive = true, sidecarPaths = [] }: NewOutput): OutputRecord {
    if (jobId.trim() === '' || sessionId.trim() === '') throw new Error('background output ownership is required')
    if (logPath.trim() === '') throw new Error('background output log path is required')
    assertTimestamp(createdAt, 'createdAt')
    const now = this.#now()
    const known = this.#records.get(jobId)
    // A repeated call ignores the new path, times and flags. It drops expired leases, and the
    // state worked out for this moment goes into the answer but not into the map.
    if (known) {
      const current = withoutExpired(known, now)
      this.#records.set(jobId, current)
      return copy({ ...current, state: effectiveState(current, now) })
    }
    const record = { jobId, sessionId, logPath, sidecarPaths, createdAt, jobActive }
    // Comes before the write, so a log that is a symlink is refused without leaving a record
    // behind.
    const generation = generationFor(logPath)
    return this.#write(
      {
        ...record,
        updatedAt: now,
        state: 'active-consumer',
        terminalEvidence: false,
        archived: false,
        bytes: measure(logPath),
        tailBytes: 0,
        ...(generation !== undefined && { generation }),
        leases: [],
      },
      'created',
      now,
    )
  }

  /** Records the end of a job. Only the first one counts. */
  markTerminal(jobId: string, at = this.#now(), tailBytes = 0): OutputRecord | undefined {
    assertTimestamp(at, 'terminal timestamp')
    const record = this.#records.get(jobId)
    if (!record) return undefined
    // A second end leaves terminalAt, graceUntil and tailBytes alone, so reporting it twice cannot
    // lengthen the grace time. It still clears jobActive, which setJobActive may have switched on
    // again.
    if (record.terminalEvidence) {
      const ended = { ...record, jobActive: false }
      this.#records.set(jobId, ended)
      return copy(ended)
    }
    const { graceMs, terminalEvidenceMs, maxTailBytes } = this.#limits
    const current = withoutExpired(record, this.#now())
    // The longer of the two times counts. With the defaults, an end at 1,000 gives graceUntil
    // 604,801,000, as seven days are 604,800,000 ms. A tail of 5,000 is stored as 4,000 and a
    // negative one as 0.
    const ended: Omit<OutputRecord, 'lastLifecycle'> = {
      ...current,
      jobActive: false,
      terminalEvidence: true,
      terminalAt: at,
      graceUntil: at + Math.max(graceMs, terminalEvidenceMs),
      tailBytes: Math.min(maxTailBytes, Math.max(0, tailBytes)),
      state: current.leases.length > 0 ? 'active-consumer' : 'notified',
    }
    return this.#write(ended, 'completed', at)
  }

  setJobActive(jobId: string, active: boolean, at = this.#now()): OutputRecord | undefined {
    const record = this.#records.get(jobId)
    if (!record) return undefined
    // Only going active is written as a lifecycle change. Going inactive is not an end: if neither
    // markTerminal nor archive has set graceUntil, the stored state goes on to hold and cleanup
    // passes the output by.
    if (active) return this.#write({ ...record, jobActive: true, state: 'active-consumer' }, 'replayed', at)
    const resting = { ...record, jobActive: false, updatedAt: at }
    this.#records.set(jobId, resting)
    return copy(resting)
  }

  /** Until the lease ends, the output stays. */
  acquireLease(jobId: string, consumer: OutputConsumer, leaseMs = LEASE_DEFAULT_MS, now = this.#now()): string {
    if (!BACKGROUND_OUTPUT_CONSUMERS.includes(consumer)) {
      throw new Error(`unknown background output consumer: ${consumer}`)
    }
    if (!Number.isFinite(leaseMs) || leaseMs <= 0) throw new Error('output lease must be positive')
    const record = this.#require(jobId)
    const { leases } = withoutExpired(record, now)
    // The random part is eight hex digits written in base 36, so ffffffff becomes 1z141z3. It
    // keeps two leases apart that one consumer takes in the same millisecond.
    const leaseId = `${consumer}:${process.pid}:${now}:${Number.parseInt(randomUUID().slice(0, 8), 16).toString(36)}`
    const lease = { leaseId, consumer, acquiredAt: now, expiresAt: now + leaseMs }
    this.#write({ ...record, leases: [...leases, lease], state: 'active-consumer' }, 'replayed', now)
    return leaseId
  }

  /** False when there was no such lease, and none that has expired. */
  releaseLease(jobId: string, leaseId: string, now = this.#now()): boolean {
    const record = this.#records.get(jobId)
    if (!record) return false
    const leases = withoutExpired(record, now).leases.filter((lease) => lease.leaseId !== leaseId)
    const left = { ...record, leases }
    // A lifecycle entry is due only when this release leaves an ended or archived job without
    // leases. Otherwise just the shorter list is stored, and updatedAt stays as it was.
    const isAtRest = !record.jobActive && leases.length === 0 && record.graceUntil !== undefined
    const state = effectiveState(left, now)
    if (isAtRest) this.#write({ ...left, state }, state === 'grace' ? 'completed' : 'expired', now)
    else this.#records.set(jobId, left)
    return leases.length < record.leases.length
  }

  /** Ends the time for which an output is kept, since there is a copy elsewhere. */
  archive(jobId: string, at = this.#now()): boolean {
    const record = this.#records.get(jobId)
    if (!record) return false
    // Archiving can shorten the grace time but not extend it. With graceUntil on day 7, archiving
    // on day 2 moves it to day 2, while archiving on day 9 leaves day 7.
    const archived = { ...record, archived: true, graceUntil: Math.min(record.graceUntil ?? at, at) }
    const isAtRest = !record.jobActive && withoutExpired(record, at).leases.length === 0
    // Being evictable does not lift the evidence time: evict goes on refusing until
    // terminalEvidenceMs have passed since the end.
    if (isAtRest) this.#write({ ...archived, state: 'evictable' }, 'expired', at)
    else this.#records.set(jobId, archived)
    return true
  }

  /** False while somebody may still need the output. */
  evict(jobId: string, reason: string, at = this.#now()): boolean {
    const record = this.#records.get(jobId)
    // Evicting twice answers true both times, while a job that was never registered answers false.
    if (!record) return this.isEvicted(jobId)
    const { jobActive, leases, logPath, sidecarPaths, sessionId, terminalAt } = withoutExpired(record, at)
    // With one day of evidence, an end at 0 still holds the output at 86,399,999 and no longer at
    // 86,400,000. The grace time is not looked at here; cleanup checks it before calling.
    const isEvidence = terminalAt !== undefined && at - terminalAt < this.#limits.terminalEvidenceMs
    if (jobActive || leases.length > 0 || isEvidence) return false
    // Has to be measured before the files go, or the tombstone would record 0 bytes.
    const bytes = measure(logPath)
    // If a removal throws, the record is still in the map and a later call can try again. Files
    // that are already gone are passed over.
    for (const path of [...listPieces(logPath), ...sidecarPaths]) rmSync(path, { force: true })
    removeEmptyFolder(dirname(logPath))
    const lastLifecycle = describeChange(record, 'evicted', 'evicted', at)
    const tombstone = {
      jobId,
      sessionId,
      state: 'evicted',
      evictedAt: at,
      reason,
      bytes,
      logPath,
      lastLifecycle,
    } as const
    this.#tombstones.set(jobId, tombstone)
    this.#records.delete(jobId)
    return true
  }

  /** Reads from a byte on. Only whole lines are answered where there are any. */
  read(jobId: string, offset: number, limit: number): BackgroundJobLog {
    // Throws for an evicted job too, since eviction takes it out of the records.
    const { logPath, jobActive } = this.#require(jobId)
    const range = { offset, limit: Math.min(limit, this.#limits.maxReadBytes), isComplete: !jobActive }
    return readJobLog(logPath, range)
  }

  /** Removes the outputs whose time is over. */
  cleanup(): { inspected: number; evicted: string[]; bytesBefore: number; bytesAfter: number } {
    const now = this.#now()
    // A snapshot, because evict deletes from the map meanwhile and the second sum needs the paths
    // of evicted jobs as well.
    const records = [...this.#records.values()]
    const sumUp = () => records.reduce((total, { logPath }) => total + measure(logPath), 0)
    const bytesBefore = sumUp()
    // The filter does the deleting. An output that evict refuses, such as one archived within its
    // evidence time, is missing from the answer and is tried again at the next cleanup.
    const evicted = records
      .filter((record) => effectiveState(record, now) === 'evictable' && this.evict(record.jobId, 'expired', now))
      .map(({ jobId }) => jobId)
    return { inspected: records.length, evicted, bytesBefore, bytesAfter: sumUp() }
  }

  isEvicted(jobId: string): boolean {
    return this.#tombstones.has(jobId)
  }

  /** For a job that is deleted with all that it has left. */
  forget(jobId: string): void {
    // Clears the bookkeeping only and touches no file. Afterwards isEvicted answers false for this
    // job.
    this.#records.delete(jobId)
    this.#tombstones.delete(jobId)
  }

  #require(jobId: string): OutputRecord {
    const record = this.#records.get(jobId)
    if (!record) throw new Error(`background output is unavailable: ${jobId}`)
    return record
  }

  #write(record: Omit<OutputRecord, 'lastLifecycle'>, reasonCode: string, at: number): OutputRecord {
    const lastLifecycle = describeChange(record, record.state, reasonCode, at)
    const written = { ...record, updatedAt: at, lastLifecycle }
    this.#records.set(record.jobId, written)
    return copy(written)
  }
}

function normalizeLimits(input: Partial<OutputLimits> = {}): OutputLimits {
  // A limit passed explicitly as undefined replaces its default here and is then rejected by the
  // check below.
  const limits = { ...DEFAULT_BACKGROUND_OUTPUT_LIMITS, ...input }
  for (const [name, limit] of Object.entries(limits)) {
    if (!Number.isFinite(limit) || limit < 0) throw new Error(`output limit ${name} must be a number from 0 on`)
  }
  // The two times may be 0, which ends the waiting at once, but a byte limit of 0 is refused.
  if (limits.maxReadBytes < 1 || limits.maxTailBytes < 1) throw new Error('output limits must allow at least one byte')
  return limits
}

function effectiveState(record: Omit<OutputRecord, 'lastLifecycle'>, now: number): OutputState {
  const { state, jobActive, leases, graceUntil } = record
  if (state === 'evicted') return state
  // Comes before the grace time, so a job made active again or a late lease holds an output whose
  // grace is already over.
  if (jobActive || leases.some(({ expiresAt }) => expiresAt > now)) return 'active-consumer'
  if (graceUntil === undefined) return state
  return now < graceUntil ? 'grace' : 'evictable'
}

function describeChange(
  { jobId, sessionId }: Pick<OutputRecord, 'jobId' | 'sessionId'>,
  lifecycleState: OutputState,
  reasonCode: string,
  at: number,
): LifecycleRecord {
  // The shared lifecycle knows fewer states: grace, notified and evictable all become closed. The
  // exact one is kept in the metadata.
  const state = lifecycleState === 'evicted' ? 'evicted' : lifecycleState === 'active-consumer' ? 'active' : 'closed'
  const owner = createOwnership({ kind: 'job', id: jobId }, { sessionId })
  return createLifecycleMetadata({
    state,
    reasonCode,
    at,
    owner,
    metadata: { resource: 'background-output', jobId, lifecycleState },
  })
}

function withoutExpired(record: OutputRecord, now: number): OutputRecord {
  // A lease that expires at exactly now is over, the same boundary as in effectiveState. The two
  // must agree.
  return { ...record, leases: record.leases.filter(({ expiresAt }) => expiresAt > now) }
}

function copy(record: OutputRecord): OutputRecord {
  // Leases are copied one by one, so that a caller who changes one does not change the stored
  // record.
  return { ...record, leases: record.leases.map((lease) => ({ ...lease })) }
}

/** Nothing for a file that is not there yet. A link could make a clean-up delete something else. */
function generationFor(path: string): string | undefined {
  // Looks at the path itself and does not follow a link, which is what makes the symlink check
  // possible.
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (found?.isSymbolicLink()) throw new Error(`background output log cannot be a symlink: ${path}`)
  return found && `${found.dev}:${found.ino}:${found.birthtimeMs}`
}

function measure(logPath: string): number {
  return listPieces(logPath).reduce((total, path) => total + (lstatSync(path, { throwIfNoEntry: false })?.size ?? 0), 0)
}

/** A long log has an older piece beside it. */
function listPieces(logPath: string): string[] {
  try {
    return [logPath, ...listOlderPieces(logPath).map(({ path }) => path)]
  } catch (error) {
    // When the listing finds nothing there, the log counts as having no pieces: its size is 0 and
    // evict has only sidecars to remove.
    if (!hasErrorCode(error, 'ENOENT')) throw error
    return []
  }
}

function removeEmptyFolder(folder: string): void {
  try {
    rmdirSync(folder)
  } catch (error) {
    // A folder that still holds other files stays. Systems report that as either ENOTEMPTY or
    // EEXIST.
    if (!hasErrorCode(error, 'ENOENT', 'ENOTEMPTY', 'EEXIST')) throw error
  }
}
