import { randomUUID } from 'node:crypto'
import { realpathSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { prepareCommand, prepareProcessLaunch, type SandboxMode } from '@loomdesk/engine-core'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { BackgroundJobLog, CompletionMode } from '@loomdesk/ipc/areas/backgroundJob'
import type { ServiceBase } from '../service/index.ts'
import { type BackgroundJobRecord, isActive, type JobEnd } from './backgroundJob.ts'
import { BackgroundJobStore } from './backgroundJobStore.ts'
import { jobFiles } from './jobDirectory.ts'
import { readJobLog } from './jobLog.ts'
import { LocalJobs } from './localJobs.ts'
import { redactBackgroundText } from './redactBackgroundText.ts'

const CHECK_MS = 1_000

/** What is told of a job's output together with its end. */
const BACKGROUND_LOG_TAIL_BYTES = 4_000

const LOG_READ_BYTES = 12_000
const LONGEST_LOG_READ_BYTES = 256 * 1024

/** How long the output of an ended job is kept. */
const OUTPUT_GRACE_MS = 7 * 24 * 60 * 60_000

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  /** Kept out of every text that leaves the service. */
  listSecrets(): readonly string[]
  /** Told of each change of a job. */
  emit(record: BackgroundJobRecord): void
}

export interface StartInput {
  sessionId: string
  name: string
  process: { command: string; args?: string[] }
  cwd: string
  env?: Record<string, string>
  timeoutMs?: number
  sandboxMode?: SandboxMode
  /** A second start with the same key answers the first job. */
  idempotencyKey?: string
  completionMode?: CompletionMode
  metadata?: Record<string, unknown>
}

/** Runs programs that outlive the turns of agents, and the application itself. */
export class BackgroundJobService {
  readonly store: BackgroundJobStore
  readonly #needs: Needs
  readonly #local: LocalJobs
  /** Jobs that run, with the look at them that is under way. */
  readonly #followed = new Map<string, Promise<void> | undefined>()
  readonly #waiters = new Set<() => void>()
  #timer: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(needs: Needs) {
    const folder = join(needs.dataDir, 'background-jobs')
    this.#needs = needs
    this.store = new BackgroundJobStore(folder)
    this.#local = new LocalJobs(join(folder, 'jobs'))
  }

  /** Throws when the job cannot begin. What goes wrong later is its end. */
  start(input: StartInput): BackgroundJobRecord {
    const { sessionId, name, process, env, timeoutMs, idempotencyKey, metadata } = input
    const known = idempotencyKey === undefined ? undefined : this.store.findByIdempotency(sessionId, idempotencyKey)
    if (known) return known

    const { command, args } = process
    const cwd = requireFolder(input.cwd)
    const launch = prepareProcessLaunch({
      ...prepareCommand(args ? { command, args } : command, { env }),
      cwd,
      isolation: { mode: input.sandboxMode ?? 'off' },
    })
    const jobId = randomUUID()
    const record: BackgroundJobRecord = {
      jobId,
      sessionId,
      name,
      kind: 'local',
      version: 0,
      status: 'queued',
      createdAt: this.#needs.now(),
      cwd,
      process: { command, args: args ?? [] },
      timeoutMs,
      logPath: jobFiles(this.#local.getFolder(jobId)).log,
      completionMode: input.completionMode ?? 'pending',
      idempotencyKey,
      metadata,
    }
    this.store.insertIfAbsent(record)
    const spec = { executable: launch.executable, args: launch.args, cwd, timeoutMs }
    try {
      const pid = this.#local.launch(jobId, spec, launch.spawnOptions.env ?? {}, () => void this.#check(jobId))
      this.#followed.set(jobId, undefined)
      this.#keepChecking()
      return this.#change(record, { status: 'running', startedAt: this.#needs.now(), pid })
    } catch (error) {
      this.#removeOutput(jobId)
      this.store.remove([jobId])
      throw error
    }
  }

  getForSession(jobId: string, sessionId: string): BackgroundJobRecord {
    const record = this.store.get(jobId)
    if (!record || record.sessionId !== sessionId) throw new Error(`unknown background job ${jobId}`)
    return record
  }

  /** Newest first. */
  list(sessionId: string, includeTerminal = true): BackgroundJobRecord[] {
    return this.store.list(sessionId, includeTerminal).filter(isJob)
  }

  /** Resolves when nothing of the job runs any more, and fails when something of it cannot be ended. */
  async cancelForSession(jobId: string, sessionId: string): Promise<BackgroundJobRecord> {
    const record = this.getForSession(jobId, sessionId)
    if (isActive(record)) this.#finish(record, await this.#local.cancel(record))
    return this.getForSession(jobId, sessionId)
  }

  /** Resolves when the job has ended, or after the time. A signal that is aborted ends the wait, not the job. */
  async waitForSession(
    jobId: string,
    sessionId: string,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<BackgroundJobRecord> {
    const timeout = AbortSignal.timeout(timeoutMs)
    const end = signal ? AbortSignal.any([signal, timeout]) : timeout
    for (;;) {
      const record = this.getForSession(jobId, sessionId)
      signal?.throwIfAborted()
      if (!isActive(record) || timeout.aborted) return record
      await this.#nextChange(end)
    }
  }

  readLogForSession(jobId: string, sessionId: string, offset = 0, limit = LOG_READ_BYTES): BackgroundJobLog {
    return this.#readLog(this.getForSession(jobId, sessionId), offset, Math.min(limit, LONGEST_LOG_READ_BYTES))
  }

  /** Keeps secrets out of a text that leaves its job. */
  redact(text: string): string {
    return redactBackgroundText(text, this.#needs.listSecrets())
  }

  /** Takes up the jobs that an earlier run of the application has begun. */
  reconcile(): void {
    for (const job of this.store.listAll()) {
      if (job.kind === 'local' && isActive(job)) this.#followed.set(job.jobId, undefined)
    }
    this.#keepChecking()
  }

  /** Removes the output of jobs that have ended long ago. */
  cleanup(): void {
    const oldest = this.#needs.now() - OUTPUT_GRACE_MS
    for (const job of this.store.listAll()) {
      if (isJob(job) && !isActive(job) && (job.endedAt ?? job.createdAt) < oldest) this.#removeOutput(job.jobId)
    }
  }

  /** Ends what still runs for a session. */
  async cancelAll(sessionId: string): Promise<void> {
    const results = await Promise.allSettled(
      this.list(sessionId, false).map(({ jobId }) => this.cancelForSession(jobId, sessionId)),
    )
    const failure = results.find((result) => result.status === 'rejected')
    if (failure) throw failure.reason
  }

  /** Removes the ended jobs of a session with all that they have left. */
  removeSession(sessionId: string): void {
    const jobIds = this.list(sessionId).map(({ jobId }) => jobId)
    for (const jobId of jobIds) this.#removeOutput(jobId)
    this.store.remove(jobIds)
  }

  /** The jobs go on. */
  close(): void {
    this.#isClosed = true
    clearInterval(this.#timer)
    this.store.close()
  }

  #keepChecking(): void {
    if (this.#followed.size === 0) return
    this.#timer ??= setInterval(() => {
      for (const jobId of this.#followed.keys()) if (!this.#local.isAtWork(jobId)) void this.#check(jobId)
    }, CHECK_MS).unref()
  }

  async #check(jobId: string): Promise<void> {
    if (this.#isClosed || !this.#followed.has(jobId) || this.#followed.get(jobId)) return
    const check = this.#lookAt(jobId).catch((error: unknown) =>
      this.#needs.log.warn({ err: error, jobId }, 'The state of a background job is not clear'),
    )
    this.#followed.set(jobId, check)
    await check
    if (this.#followed.has(jobId)) this.#followed.set(jobId, undefined)
  }

  async #lookAt(jobId: string): Promise<void> {
    const record = this.store.get(jobId)
    if (!record || !isActive(record)) {
      // Another process was faster.
      this.#unfollow(jobId)
      if (record) this.#announce(record)
      return
    }
    const end = await this.#local.check(record)
    if (end) this.#finish(record, end)
  }

  #unfollow(jobId: string): void {
    this.#local.forget(jobId)
    this.#followed.delete(jobId)
    if (this.#followed.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  /** Whoever comes first says how a job has ended. */
  #finish(record: BackgroundJobRecord, { status, exitCode, error }: JobEnd): void {
    if (this.#isClosed) return
    const stored = this.store.get(record.jobId)
    if (!stored || !isActive(stored)) return
    const endedAt = this.#needs.now()
    const finished: BackgroundJobRecord = {
      ...stored,
      status,
      exitCode,
      endedAt,
      durationMs: stored.startedAt === undefined ? undefined : endedAt - stored.startedAt,
      stdoutTail: this.#readTail(stored),
      error: error === undefined ? undefined : this.redact(error),
    }
    this.#unfollow(record.jobId)
    const event = this.store.finalizeIfVersion(finished, stored.version, describeCompletion(finished))
    if (event) this.#announce({ ...finished, version: stored.version + 1 })
  }

  #change(record: BackgroundJobRecord, fields: Partial<BackgroundJobRecord>): BackgroundJobRecord {
    const next = { ...record, ...fields }
    if (!this.store.compareAndSwap(record.jobId, record.version, next)) return this.store.get(record.jobId) ?? record
    const stored = { ...next, version: record.version + 1 }
    this.#announce(stored)
    return stored
  }

  #announce(record: BackgroundJobRecord): void {
    this.#needs.emit(record)
    for (const resolve of this.#waiters) resolve()
    this.#waiters.clear()
  }

  #nextChange(signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      this.#waiters.add(resolve)
      signal.addEventListener('abort', () => resolve(), { once: true })
    })
  }

  #readLog(job: BackgroundJobRecord, offset: number, limit: number): BackgroundJobLog {
    try {
      const range = { offset, limit, isComplete: !isActive(job) }
      const chunk = readJobLog(job.logPath ?? jobFiles(this.#local.getFolder(job.jobId)).log, range)
      return { ...chunk, text: this.redact(chunk.text) }
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) throw error
      throw new Error(`background output is unavailable: ${job.jobId}`, { cause: error })
    }
  }

  #readTail(job: BackgroundJobRecord): string {
    try {
      return this.#readLog({ ...job, status: 'unknown' }, -BACKGROUND_LOG_TAIL_BYTES, BACKGROUND_LOG_TAIL_BYTES).text
    } catch {
      return ''
    }
  }

  #removeOutput(jobId: string): void {
    rmSync(this.#local.getFolder(jobId), { recursive: true, force: true })
  }
}

function requireFolder(path: string): string {
  const folder = realpathSync(path)
  if (!statSync(folder).isDirectory()) throw new Error('background job cwd must be a directory')
  return folder
}

/** Rows of other kinds belong to others. */
function isJob({ kind }: BackgroundJobRecord): boolean {
  return kind === 'local'
}

/** For the agent. What is missing is left out, but for the exit code. */
function describeCompletion(job: BackgroundJobRecord): string {
  const { jobId, sessionId, name, status, exitCode = null, durationMs, stderrTail, stdoutTail, logPath, error } = job
  return JSON.stringify({
    jobId,
    sessionId,
    name,
    status,
    exitCode,
    durationMs,
    stderrTail,
    stdoutTail,
    logPath,
    error,
  })
}
