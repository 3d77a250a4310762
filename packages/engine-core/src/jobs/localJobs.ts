import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { locateProgram } from '@loomdesk/engine-shared'
import {
  getProcessStartIdentity,
  hasErrorCode,
  isProcessOwnerAlive,
  processExists,
  type ProcessOwner,
} from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { endProcessTree, listProcessTree } from '../shell/index.ts'
import type { BackgroundJobRecord, JobEnd } from './backgroundJob.ts'
import { CANCELLED, type Heartbeat, jobFiles, type JobResult, type JobSpec } from './jobDirectory.ts'

/**
 * A worker whose heartbeat has not changed for so many looks is stuck. Looks count and not time, since none are taken while
 * the computer sleeps.
 */
const STALE_AFTER_LOOKS = 60

/** How long a worker may take to end its job. */
const CANCEL_WAIT_MS = 5_000
const POLL_MS = 50

const Run = z.object({ pid: z.number(), processIdentity: z.string().optional() })
const HeartbeatFile: z.ZodType<Heartbeat> = z.object({ at: z.number(), worker: Run, job: Run.optional() })
/** Workers of other versions write null for what there is not. */
const ResultFile: z.ZodType<JobResult> = z.object({
  status: z.enum(['passed', 'failed', 'cancelled', 'timeout']),
  exitCode: z.number().nullish().transform(toAbsent),
  error: z.string().nullish().transform(toAbsent),
})

/** The jobs of this machine. Each has a worker of its own, which tells by files how it stands. */
export class LocalJobs {
  readonly #jobsDir: string
  /** The last known sign of life of each worker, and how often somebody has looked since. */
  readonly #seen = new Map<string, { pid?: number; at?: number; looks: number }>()
  /** The jobs whose workers this process has started and not yet heard the end of. */
  readonly #children = new Set<string>()
  /** How workers have ended that this process has started. */
  readonly #exits = new Map<string, JobEnd>()

  /** The folder has one folder for each job. */
  constructor(jobsDir: string) {
    this.#jobsDir = jobsDir
  }

  getFolder(jobId: string): string {
    return join(this.#jobsDir, jobId)
  }

  /** The jobs whose output is still there, those of other machines included. */
  listFolders(): string[] {
    return existsSync(this.#jobsDir) ? readdirSync(this.#jobsDir) : []
  }

  /** Answers the worker's process id. `onExit` is called as soon as the worker has ended. */
  launch(jobId: string, spec: JobSpec, env: NodeJS.ProcessEnv, onExit: () => void): number | undefined {
    const folder = this.getFolder(jobId)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const files = jobFiles(folder)
    writeFileSync(files.spec, JSON.stringify(spec), { mode: 0o600 })
    writeFileSync(files.log, '', { mode: 0o600 })
    const program = fileURLToPath(locateProgram('backgroundJobWorker', import.meta.url))
    const worker = spawn(process.execPath, [program, folder], {
      env,
      stdio: 'ignore',
      detached: true,
      windowsHide: true,
    })
    this.#children.add(jobId)
    const end = (exit: JobEnd) => {
      this.#children.delete(jobId)
      this.#exits.set(jobId, exit)
      onExit()
    }
    worker.on('error', ({ message }) => end({ status: 'failed', error: message }))
    worker.on('exit', (exitCode, signal) =>
      end({
        status: exitCode === 0 ? 'passed' : 'failed',
        exitCode: exitCode ?? undefined,
        error: signal ? `terminated by ${signal}` : undefined,
      }),
    )
    worker.unref()
    return worker.pid
  }

  /** Call it once a second. It takes next to no time, and notices a worker that is stuck only after a minute. */
  isAtWork(jobId: string): boolean {
    const seen = this.#seen.get(jobId)
    if (!seen) return false
    seen.looks += 1
    return seen.pid !== undefined && seen.looks < STALE_AFTER_LOOKS && processExists(seen.pid)
  }

  /**
   * Call it when the job may no longer be at work. Answers how it has ended, as soon as nothing of it runs any more, until it
   * is forgotten.
   */
  async check(job: BackgroundJobRecord): Promise<JobEnd | undefined> {
    const { jobId, pid } = job
    const heartbeat = this.#readHeartbeat(jobId)
    const exit = this.#exits.get(jobId)
    const worker = heartbeat?.worker ?? (pid === undefined ? undefined : { pid })
    const seen = this.#seen.get(jobId)
    const isSame = seen !== undefined && seen.at === heartbeat?.at
    if (!isSame) this.#seen.set(jobId, { pid: worker?.pid, at: heartbeat?.at, looks: 0 })

    const isAlive = worker && isProcessOwnerAlive(worker)
    const isWaiting = this.#children.has(jobId) || (worker ? isAlive : exit === undefined)
    if (isWaiting && !(isSame && seen.looks >= STALE_AFTER_LOOKS)) return undefined

    const end = this.#readEnd(jobId)
    if (!end) await endRuns([worker, heartbeat?.job])
    if (end) return end
    if (existsSync(jobFiles(this.getFolder(jobId)).cancel)) return CANCELLED
    if (exit) return exit
    if (!isAlive) return { status: 'unknown', error: 'background worker is no longer running' }
    const reason = `(pid ${worker.pid} is live but was recycled, or the worker wedged)`
    return { status: 'unknown', error: `background worker heartbeat is stale ${reason}` }
  }

  /** Fails when something of the job cannot be ended. */
  async cancel({ jobId, pid = 0 }: BackgroundJobRecord): Promise<JobEnd> {
    try {
      writeFileSync(jobFiles(this.getFolder(jobId)).cancel, String(Date.now()), { mode: 0o600 })
    } catch {
      // Without a word from here, the worker takes it for the end of the computer's work.
    }
    const worker = this.#readHeartbeat(jobId)?.worker ?? { pid }
    if (worker.pid > 1 && !isReused(worker)) sendSignal(worker.pid)
    for (let waitedMs = 0; waitedMs < CANCEL_WAIT_MS && processExists(pid); waitedMs += POLL_MS) await delay(POLL_MS)
    const end = this.#readEnd(jobId)
    if (!end) await endRuns([worker, this.#readHeartbeat(jobId)?.job])
    this.forget(jobId)
    return end ?? CANCELLED
  }

  forget(jobId: string): void {
    this.#seen.delete(jobId)
    this.#exits.delete(jobId)
  }

  #readEnd(jobId: string): JobEnd | undefined {
    try {
      return readWorkerFile(jobFiles(this.getFolder(jobId)).result, ResultFile)
    } catch {
      return { status: 'unknown', error: 'invalid worker result' }
    }
  }

  #readHeartbeat(jobId: string): Heartbeat | undefined {
    try {
      return readWorkerFile(jobFiles(this.getFolder(jobId)).heartbeat, HeartbeatFile)
    } catch {
      return undefined
    }
  }
}

function toAbsent<Value>(value: Value | null): Value | undefined {
  return value ?? undefined
}

/** Answers nothing when there is no such file, and throws when it does not hold what it should. */
function readWorkerFile<T>(path: string, schema: z.ZodType<T>): T | undefined {
  try {
    return schema.parse(JSON.parse(readFileSync(path, 'utf8')))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  }
}

/** Ends processes with all that they have started. Others that have got their ids meanwhile are left alone. */
async function endRuns(runs: readonly (ProcessOwner | undefined)[]): Promise<void> {
  const groups = runs.flatMap((run) => (run && run.pid > 1 && !isReused(run) ? [run.pid] : []))
  await Promise.all(groups.map((pid) => endProcessTree(pid, 1_000)))
  const survivor = groups.flatMap((pid) => listProcessTree(pid))[0]
  if (survivor) throw new Error(`Process ${survivor.pid} of a background job does not end.`)
}

function sendSignal(pid: number): void {
  try {
    process.kill(pid, 'SIGTERM')
  } catch (error) {
    if (!hasErrorCode(error, 'ESRCH')) throw error
  }
}

/** Whether the id belongs to another process by now. It cannot while a process of the old one's group still runs. */
function isReused({ pid, processIdentity }: ProcessOwner): boolean {
  const identity = getProcessStartIdentity(pid)
  return identity !== undefined && processIdentity !== undefined && identity !== processIdentity
}
