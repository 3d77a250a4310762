import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import type { BackgroundJobRecord, JobEnd } from './backgroundJob.ts'
import { CANCELLED } from './jobDirectory.ts'
import { JobLogWriter } from './jobLog.ts'
import { runOverSsh } from './sshClient.ts'
import { END, LOOK, remoteJobFolder, START, TIDY } from './remoteScripts.ts'

const POLL_MS = 5_000

/** How often one look reads on. A job may write faster than the connection is. */
const MOST_ROUNDS = 16

/** Stored with the job, so that it is ended after a restart as well. */
const CANCELLATION_PENDING = 'remote cancellation could not be verified; reconciliation continues'

type RemoteFacts = Pick<BackgroundJobRecord, 'lastVerifiedAt' | 'remoteDiagnostic'>

interface Needs {
  now(): number
  /** Told when a machine can no longer be reached, and when it can again. */
  report(jobId: string, facts: RemoteFacts): void
}

interface Followed {
  log: JobLogWriter
  lookedAt: number
  /** Settles when its machine has begun with the job, or never will. */
  launching?: Promise<void>
  isUnreachable: boolean
  /** A person has ended it while the machine was out of reach. */
  isCancelled: boolean
}

/** The jobs of other machines. They run in tmux there, and this class looks after them over ssh. */
export class RemoteJobs {
  readonly #needs: Needs
  readonly #followed = new Map<string, Followed>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Resolves when the job runs. */
  async launch(job: BackgroundJobRecord): Promise<void> {
    const launch = this.#launch(job)
    this.#follow(job).launching = launch.catch(() => {})
    await launch
  }

  async #launch(job: BackgroundJobRecord): Promise<void> {
    const { jobId, remoteHost = '', tmuxSession = '', remoteCwd = '~', process, timeoutMs = 0 } = job
    if (!process) throw new Error('There is nothing to run.')
    const program = process.args.length > 0 ? [process.command, ...process.args] : ['sh', '-c', process.command]
    const { exitCode, stderr } = await runOverSsh(remoteHost, START, [
      remoteJobFolder(jobId),
      tmuxSession,
      remoteCwd,
      String(Math.ceil(timeoutMs / 1000)),
      ...program,
    ])
    if (exitCode !== 0) throw new Error(stderr || `ssh ended with code ${exitCode}.`)
  }

  isAtWork(jobId: string): boolean {
    const followed = this.#followed.get(jobId)
    return followed !== undefined && performance.now() - followed.lookedAt < POLL_MS
  }

  /** Brings the log up to date, and answers how the job has ended. A machine out of reach says nothing about its jobs. */
  async check(job: BackgroundJobRecord): Promise<JobEnd | undefined> {
    const followed = this.#follow(job)
    try {
      if (followed.isCancelled) await this.#end(job)
      const { state, code } = await this.#read(job, followed)
      if (followed.isUnreachable) this.#report(job, followed)
      if (followed.isCancelled) return CANCELLED
      if (code === 'timeout') return { status: 'timeout' }
      if (/^\d+$/.test(code)) return { status: code === '0' ? 'passed' : 'failed', exitCode: Number(code) }
      if (state === 'running') return undefined
      return { status: 'unknown', error: `The tmux session ${job.tmuxSession} has ended without an exit code.` }
    } catch (error) {
      if (!followed.isUnreachable) this.#report(job, followed, formatError(error))
      return undefined
    } finally {
      followed.lookedAt = performance.now()
    }
  }

  /** Answers nothing while the machine is out of reach. The job is then ended as soon as it can be reached. */
  async cancel(job: BackgroundJobRecord): Promise<JobEnd | undefined> {
    if (job.tmuxSession === undefined) return { status: 'unknown', error: 'No longer watched. It may still run.' }
    const followed = this.#follow(job)
    followed.isCancelled = true
    try {
      await this.#end(job)
      await this.#read(job, followed)
      return CANCELLED
    } catch {
      this.#report(job, followed, CANCELLATION_PENDING)
      return undefined
    }
  }

  forget(jobId: string): void {
    this.#followed.get(jobId)?.log.close()
    this.#followed.delete(jobId)
  }

  /** Ends a job that nobody asks about any more, as far as its machine can be reached. One that is only watched goes on. */
  abandon(job: BackgroundJobRecord): void {
    if (job.kind !== 'ssh') return
    void this.#end(job)
      .then(() => this.tidy(job))
      .catch(() => {})
  }

  /** Removes what an ended job has left on its machine. */
  async tidy({ jobId, kind, remoteHost = '' }: BackgroundJobRecord): Promise<void> {
    if (kind === 'ssh') await runOverSsh(remoteHost, TIDY, [remoteJobFolder(jobId)])
  }

  /** Ends a job on its machine. One that is being launched has to begin first: ended too early, it would run for ever. */
  async #end(job: BackgroundJobRecord): Promise<void> {
    await this.#followed.get(job.jobId)?.launching
    await endOnHost(job)
  }

  #follow({ jobId, logPath = '', remoteDiagnostic }: BackgroundJobRecord): Followed {
    const known = this.#followed.get(jobId)
    if (known) return known
    mkdirSync(dirname(logPath), { recursive: true, mode: 0o700 })
    const followed = {
      log: new JobLogWriter(logPath),
      lookedAt: -POLL_MS,
      isUnreachable: remoteDiagnostic !== undefined,
      isCancelled: remoteDiagnostic === CANCELLATION_PENDING,
    }
    this.#followed.set(jobId, followed)
    return followed
  }

  async #read(job: BackgroundJobRecord, { log }: Followed): Promise<{ state: string; code: string }> {
    const { remoteHost = '', remoteExitCodePath = '', remoteLogPath = '', tmuxSession = '' } = job
    for (let rounds = 1; ; rounds++) {
      const marker = randomUUID()
      const known = log.end
      const args = [remoteExitCodePath, remoteLogPath, tmuxSession, String(known), marker]
      const { stdout, stderr } = await runOverSsh(remoteHost, LOOK, args)
      const start = stdout.indexOf(marker)
      const lineEnd = stdout.indexOf('\n', start)
      if (start === -1 || lineEnd === -1) throw new Error(stderr || `${remoteHost} cannot be reached.`)
      const [, state = '', code = '', size, offset] = stdout.toString('utf8', start, lineEnd).split(' ')
      const output = stdout.subarray(lineEnd + 1)
      // Another poll may have appended this output already.
      if (Number(offset) > log.end) log.skipTo(Number(offset))
      log.append(output.subarray(log.end - Number(offset)))
      const isTooFast = rounds >= MOST_ROUNDS && state === 'running' && code === '-'
      if (log.end === known || log.end >= Number(size) || isTooFast) return { state, code }
    }
  }

  #report({ jobId }: BackgroundJobRecord, followed: Followed, remoteDiagnostic?: string): void {
    followed.isUnreachable = remoteDiagnostic !== undefined
    const now = this.#needs.now()
    this.#needs.report(jobId, { remoteDiagnostic, ...(remoteDiagnostic === undefined && { lastVerifiedAt: now }) })
  }
}

/** Fails when something of the job may still run. */
async function endOnHost({ jobId, kind, remoteHost = '', tmuxSession = '' }: BackgroundJobRecord): Promise<void> {
  const folder = kind === 'ssh' ? remoteJobFolder(jobId) : ''
  const { exitCode, stderr } = await runOverSsh(remoteHost, END, [tmuxSession, folder])
  if (exitCode !== 0) throw new Error(stderr || `The job could not be ended (${exitCode}).`)
}
