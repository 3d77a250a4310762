import { randomUUID } from 'node:crypto'
import { realpathSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import {
  type BackgroundJobLog,
  type CompletionMode,
  type EngineLogger,
  formatError,
  isPathInside,
  leveledLog,
  type TelemetryService,
} from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { resolveRealPath } from '../access/index.ts'
import { redactBackgroundText } from '../artifacts/index.ts'
import { prepareProcessLaunch, type SandboxMode } from '../sandbox/index.ts'
import { prepareCommand } from '../shell/index.ts'
import { type BackgroundJobRecord, isActive, type JobEnd } from './backgroundJob.ts'
import { BackgroundJobStore } from './backgroundJobStore.ts'
import { jobFiles } from './jobDirectory.ts'
import { readJobLog } from './jobLog.ts'
import { LocalJobs } from './localJobs.ts'
import { BackgroundOutputLifecycle } from './outputLifecycle.ts'
import { RemoteJobs } from './remoteJobs.ts'
import { remoteJobFolder } from './remoteScripts.ts'

const CHECK_MS = 1_000
const LOCK_CHECK_MS = 1_000

/** How much of a job's output is stored with its end. */
const BACKGROUND_LOG_TAIL_BYTES = 4_000

const LOG_READ_BYTES = 12_000

export interface BackgroundJobServiceNeeds {
  /** Gets a folder `background-jobs`. */
  dataDir: string
  logger?: EngineLogger
  /** Milliseconds since the epoch. */
  now?(): number
  /** Where a session's agents work. Its jobs on this machine stay there. */
  getFolder(sessionId: string): string
  /** Kept out of every text that leaves the service. */
  listSecrets?(): readonly string[]
  /** Told of each change of a job. */
  emit?(record: BackgroundJobRecord): void
  telemetry?: Pick<TelemetryService, 'capture'>
}

interface JobInput {
  sessionId: string
  name: string
  /** A second start with the same key answers the first job. */
  idempotencyKey?: string
  completionMode?: CompletionMode
  metadata?: Record<string, unknown>
}

export interface StartInput extends JobInput {
  process: { command: string; args?: string[] }
  /** Has to lie in the session's folder, which it is when absent. */
  cwd?: string
  /** Another folder for a caller that is no agent: in place of the session's. */
  internalAuthorizedCwdRoot?: string
  env?: Record<string, string>
  timeoutMs?: number
  sandboxMode?: SandboxMode
  /** For servers that stop at the end of their input. */
  keepsInputOpen?: boolean
}

export interface RemoteStartInput extends JobInput {
  process: { command: string; args?: string[] }
  host: string
  remoteCwd?: string
  tmuxSession?: string
  timeoutMs?: number
}

export interface WatchInput extends JobInput {
  host: string
  exitCodePath: string
  logPath?: string
  tmuxSession?: string
}

/** Where jobs run. */
interface JobPlace {
  /** Call it once a second. It takes next to no time, and is false when the job has to be looked at. */
  isAtWork(jobId: string): boolean
  /** Answers how the job has ended, if it has. */
  check(job: BackgroundJobRecord): Promise<JobEnd | undefined>
  /** Answers nothing when it cannot be said yet whether the job has ended. */
  cancel(job: BackgroundJobRecord): Promise<JobEnd | undefined>
  forget(jobId: string): void
}

/** Runs programs that outlive the turns of agents, and the application itself. */
export class BackgroundJobService {
  readonly store: BackgroundJobStore
  readonly #outputs: BackgroundOutputLifecycle
  readonly #needs: BackgroundJobServiceNeeds
  readonly #now: () => number
  readonly #local: LocalJobs
  readonly #remote: RemoteJobs
  /** Jobs that run, with the look at them that is under way. */
  readonly #followed = new Map<string, { place: JobPlace; look?: Promise<void> }>()
  readonly #waiters = new Set<() => void>()
  #timer: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(needs: BackgroundJobServiceNeeds) {
    const folder = join(needs.dataDir, 'background-jobs')
    this.#needs = needs
    this.#now = needs.now ?? Date.now
    this.store = new BackgroundJobStore(folder, needs.logger)
    this.#outputs = new BackgroundOutputLifecycle({ now: this.#now })
    this.#local = new LocalJobs(join(folder, 'jobs'))
    this.#remote = new RemoteJobs({
      now: this.#now,
      report: (jobId, facts) => {
        const record = this.#isClosed ? undefined : this.store.get(jobId)
        if (record && isActive(record)) this.#change(record, facts)
      },
    })
  }

  /** Throws when the job cannot begin. What goes wrong later is its end. */
  start(input: StartInput): BackgroundJobRecord {
    const known = this.#findKnown(input)
    if (known) return known

    const { process, env, timeoutMs, keepsInputOpen } = input
    const { command, args } = process
    const root = input.internalAuthorizedCwdRoot ?? this.#needs.getFolder(input.sessionId)
    const cwd = validateWorkspaceCwd(input.cwd ?? root, root)
    const launch = prepareProcessLaunch({
      ...prepareCommand(args ? { command, args } : command, { env }),
      cwd,
      isolation: { mode: input.sandboxMode ?? 'off' },
    })
    const record = this.#describe(input, { kind: 'local', cwd, process: { command, args: args ?? [] }, timeoutMs })
    const { jobId } = record
    this.store.insertIfAbsent(record)
    const spec = { executable: launch.executable, args: launch.args, cwd, timeoutMs, keepsInputOpen }
    try {
      const pid = this.#local.launch(jobId, spec, launch.spawnOptions.env ?? {}, () => void this.#check(jobId))
      this.#follow(record)
      return this.#change(record, { status: 'running', startedAt: this.#now(), pid })
    } catch (error) {
      this.#removeOutput(jobId)
      this.store.remove([jobId])
      throw error
    }
  }

  /** Returns before the other machine has been reached. When the job cannot begin there, that is its end. */
  startRemote(input: RemoteStartInput): BackgroundJobRecord {
    const known = this.#findKnown(input)
    if (known) return known
    const { process, host, remoteCwd, timeoutMs, tmuxSession } = input
    const record = this.#describe(input, {
      kind: 'ssh',
      process: { command: process.command, args: process.args ?? [] },
      timeoutMs,
      remoteHost: host,
      remoteCwd,
    })
    const folder = remoteJobFolder(record.jobId)
    const job: BackgroundJobRecord = {
      ...record,
      tmuxSession: tmuxSession ?? `loomdesk-${record.jobId}`,
      remoteExitCodePath: `${folder}/exit`,
      remoteLogPath: `${folder}/log`,
    }
    this.store.insertIfAbsent(job)
    this.#announce(job)
    void this.#launchRemote(job)
    return job
  }

  /** Watches a program that somebody has started on another machine. */
  watchRemote(input: WatchInput): BackgroundJobRecord {
    const known = this.#findKnown(input)
    if (known) return known
    const { host, exitCodePath, logPath, tmuxSession } = input
    const record: BackgroundJobRecord = {
      ...this.#describe(input, { kind: 'ssh-watch', remoteHost: host, tmuxSession }),
      status: 'running',
      startedAt: this.#now(),
      remoteExitCodePath: exitCodePath,
      remoteLogPath: logPath,
    }
    this.store.insertIfAbsent(record)
    this.#announce(record)
    this.#follow(record)
    void this.#check(record.jobId)
    return record
  }

  getForSession(jobId: string, sessionId: string): BackgroundJobRecord {
    const record = this.store.get(jobId)
    if (!record || !isJob(record) || record.sessionId !== sessionId) throw new Error(`unknown background job ${jobId}`)
    return record
  }

  /** Newest first. */
  list(sessionId: string, includeTerminal = true): BackgroundJobRecord[] {
    return this.store.list(sessionId, includeTerminal).filter(isJob)
  }

  /**
   * Resolves when nothing of the job runs any more, and fails when something of it cannot be ended. One on a machine out of
   * reach is answered as running, and ended later.
   */
  async cancelForSession(jobId: string, sessionId: string): Promise<BackgroundJobRecord> {
    const record = this.getForSession(jobId, sessionId)
    const end = isActive(record) ? await this.#placeOf(record).cancel(record) : undefined
    if (end) this.#finish(record, end)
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
      if (!isActive(record) || timeout.aborted || this.#isClosed) return record
      await this.#nextChange(end)
    }
  }

  readLogForSession(jobId: string, sessionId: string, offset = 0, limit = LOG_READ_BYTES): BackgroundJobLog {
    this.#followOutput(this.getForSession(jobId, sessionId))
    const leaseId = this.#outputs.acquireLease(jobId, 'tool')
    try {
      const chunk = this.#outputs.read(jobId, offset, limit)
      return { ...chunk, text: this.redact(chunk.text) }
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) throw error
      throw new Error(`background output is unavailable: ${jobId}`, { cause: error })
    } finally {
      this.#outputs.releaseLease(jobId, leaseId)
    }
  }

  /** Keeps secrets out of a text that leaves its job. */
  redact(text: string): string {
    return redactBackgroundText(text, this.#needs.listSecrets?.())
  }

  /** Takes up the jobs that an earlier run of the application has begun, as soon as their database can be read. */
  async reconcile(): Promise<void> {
    while (this.store.isLocked()) {
      await delay(LOCK_CHECK_MS, undefined, { ref: false })
      if (this.#isClosed) return
    }
    for (const job of this.store.listAll(false)) if (isJob(job)) this.#follow(job)
  }

  /** Removes the output of jobs that have ended long ago. */
  cleanup(): ReturnType<BackgroundOutputLifecycle['cleanup']> {
    if (this.#isClosed) return { inspected: 0, evicted: [], bytesBefore: 0, bytesAfter: 0 }
    for (const jobId of this.#local.listFolders()) {
      const job = this.store.get(jobId)
      if (job && isJob(job)) this.#followOutput(job)
    }
    const cleaned = this.#outputs.cleanup()
    for (const jobId of cleaned.evicted) this.#removeFolder(jobId)
    return cleaned
  }

  /** Ends what still runs for a session. Other machines are told, but not waited for: nothing there writes here. */
  async cancelAll(sessionId: string): Promise<void> {
    const running = this.list(sessionId, false)
    for (const job of running) this.#remote.abandon(job)
    const results = await Promise.allSettled(
      running.filter(({ kind }) => kind === 'local').map(({ jobId }) => this.cancelForSession(jobId, sessionId)),
    )
    const failure = results.find((result) => result.status === 'rejected')
    if (failure) throw failure.reason
  }

  /** The active jobs of this machine that run in a folder or below it. */
  listIn(folder: string): BackgroundJobRecord[] {
    const root = resolveRealPath(folder)
    return this.store.listAll(false).filter(({ kind, cwd }) => kind === 'local' && cwd && isPathInside(root, cwd))
  }

  /** Ends the jobs of `listIn`. Rejects when one of their processes cannot be ended. */
  async endIn(folder: string): Promise<void> {
    await Promise.all(this.listIn(folder).map(({ jobId, sessionId }) => this.cancelForSession(jobId, sessionId)))
  }

  /** Removes the ended jobs of a session with all that they have left. */
  removeSession(sessionId: string): void {
    const jobIds = this.list(sessionId).map(({ jobId }) => jobId)
    for (const jobId of jobIds) this.#removeOutput(jobId)
    this.store.remove(jobIds)
  }

  /** Lets go of the jobs, which go on. */
  close(): void {
    this.#isClosed = true
    clearInterval(this.#timer)
    this.store.close()
  }

  #findKnown({ sessionId, idempotencyKey }: JobInput): BackgroundJobRecord | undefined {
    return idempotencyKey === undefined ? undefined : this.store.findByIdempotency(sessionId, idempotencyKey)
  }

  #describe(
    { sessionId, name, idempotencyKey, completionMode = 'pending', metadata }: JobInput,
    fields: Pick<BackgroundJobRecord, 'kind'> & Partial<BackgroundJobRecord>,
  ): BackgroundJobRecord {
    const jobId = randomUUID()
    return {
      jobId,
      sessionId,
      name,
      version: 0,
      status: 'queued',
      createdAt: this.#now(),
      logPath: jobFiles(this.#local.getFolder(jobId)).log,
      completionMode,
      idempotencyKey,
      metadata,
      ...fields,
    }
  }

  async #launchRemote(job: BackgroundJobRecord): Promise<void> {
    try {
      await this.#remote.launch(job)
      if (this.#isClosed) return
      const stored = this.store.get(job.jobId)
      if (!stored || !isActive(stored)) {
        this.#remote.abandon(job)
        return
      }
      this.#change(stored, { status: 'running', startedAt: this.#now() })
      this.#follow(job)
    } catch (error) {
      this.#remote.abandon(job)
      this.#finish(job, { status: 'failed', error: formatError(error) })
    }
  }

  #placeOf({ kind }: BackgroundJobRecord): JobPlace {
    return kind === 'local' ? this.#local : this.#remote
  }

  #follow(job: BackgroundJobRecord): void {
    this.#followed.set(job.jobId, { place: this.#placeOf(job) })
    this.#timer ??= setInterval(() => {
      for (const [jobId, { place }] of this.#followed) if (!place.isAtWork(jobId)) void this.#check(jobId)
    }, CHECK_MS).unref()
  }

  async #check(jobId: string): Promise<void> {
    const followed = this.#followed.get(jobId)
    if (this.#isClosed || !followed || followed.look) return
    followed.look = this.#lookAt(jobId).catch((error: unknown) =>
      leveledLog(this.#needs.logger, 'warn', 'The state of a background job is not clear', { err: error, jobId }),
    )
    await followed.look
    followed.look = undefined
  }

  async #lookAt(jobId: string): Promise<void> {
    const record = this.store.get(jobId)
    if (!record || !isActive(record)) {
      // Another process has stored the end of the job already.
      this.#unfollow(jobId)
      if (record) this.#announce(record)
      return
    }
    const end = await this.#placeOf(record).check(record)
    if (end) this.#finish(record, end)
    // The application was closed while the job began elsewhere.
    else if (record.status === 'queued') this.#change(record, { status: 'running', startedAt: record.createdAt })
  }

  #unfollow(jobId: string): void {
    this.#local.forget(jobId)
    this.#remote.forget(jobId)
    this.#followed.delete(jobId)
    if (this.#followed.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  /** Stores how a job has ended. The first end counts. */
  #finish(record: BackgroundJobRecord, { status, exitCode, error }: JobEnd): void {
    if (this.#isClosed) return
    const stored = this.store.get(record.jobId)
    if (!stored || !isActive(stored)) return
    const endedAt = this.#now()
    const finished: BackgroundJobRecord = {
      ...stored,
      status,
      exitCode,
      endedAt,
      durationMs: stored.startedAt === undefined ? undefined : endedAt - stored.startedAt,
      stdoutTail: this.#readTail(stored),
      error: error === undefined ? undefined : this.redact(error),
    }
    // Until that is stored, the job is looked at again.
    const event = this.store.finalizeIfVersion(finished, stored.version, describeCompletion(finished))
    this.#unfollow(record.jobId)
    if (!event) return
    this.#announce({ ...finished, version: stored.version + 1 })
    // Whatever stays there is small.
    this.#remote.tidy(finished).catch(() => {})
  }

  #change(record: BackgroundJobRecord, fields: Partial<BackgroundJobRecord>): BackgroundJobRecord {
    const next = { ...record, ...fields }
    if (!this.store.compareAndSwap(record.jobId, record.version, next)) return this.store.get(record.jobId) ?? record
    const stored = { ...next, version: record.version + 1 }
    this.#announce(stored)
    return stored
  }

  #announce(record: BackgroundJobRecord): void {
    const { jobId, sessionId, kind, status, durationMs } = record
    if (isActive(record)) {
      this.#needs.telemetry?.capture({
        event: 'background_job.updated',
        properties: { kind, status, ...(durationMs !== undefined && { durationMs }) },
        correlation: { sessionId, jobId },
      })
    }
    this.#needs.emit?.(record)
    for (const resolve of this.#waiters) resolve()
    this.#waiters.clear()
  }

  #nextChange(signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      this.#waiters.add(resolve)
      signal.addEventListener('abort', () => resolve(), { once: true })
    })
  }

  /** Registers the output of a job before it is used, since it may come from an earlier run of the application. */
  #followOutput(job: BackgroundJobRecord): void {
    const { jobId, sessionId, createdAt, endedAt = createdAt, stdoutTail = '' } = job
    if (this.#outputs.isEvicted(jobId)) return
    const { log, ...sidecars } = jobFiles(this.#local.getFolder(jobId))
    const output = { jobId, sessionId, createdAt, logPath: job.logPath ?? log, sidecarPaths: Object.values(sidecars) }
    this.#outputs.register({ ...output, jobActive: isActive(job) })
    if (!isActive(job)) this.#outputs.markTerminal(jobId, endedAt, Buffer.byteLength(stdoutTail))
  }

  #readTail({ jobId, logPath = jobFiles(this.#local.getFolder(jobId)).log }: BackgroundJobRecord): string {
    const range = { offset: -BACKGROUND_LOG_TAIL_BYTES, limit: BACKGROUND_LOG_TAIL_BYTES, isComplete: true }
    try {
      return this.redact(readJobLog(logPath, range).text)
    } catch {
      return ''
    }
  }

  #removeOutput(jobId: string): void {
    this.#outputs.forget(jobId)
    this.#removeFolder(jobId)
  }

  #removeFolder(jobId: string): void {
    rmSync(this.#local.getFolder(jobId), { recursive: true, force: true })
  }
}

/** Answers where the folder really lies, and fails when that is outside of the root. */
export function validateWorkspaceCwd(cwd: string, workspaceRoot?: string): string {
  const folder = realpathSync.native(cwd)
  if (workspaceRoot !== undefined && !isPathInside(realpathSync.native(workspaceRoot), folder)) {
    throw new Error('background job cwd must remain inside the session workspace')
  }
  if (!statSync(folder).isDirectory()) throw new Error('background job cwd must be a directory')
  return folder
}

/** The store also holds rows of other parts of the application. */
function isJob({ kind }: BackgroundJobRecord): boolean {
  return ['local', 'ssh', 'ssh-watch'].includes(kind)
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
