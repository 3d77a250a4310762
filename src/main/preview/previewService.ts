import { setTimeout as sleep } from 'node:timers/promises'
import {
  type EvidenceFile,
  sanitizeVerificationText,
  type ToolArtifactStore,
  writeVerificationArtifact,
} from '@loomdesk/engine-core/artifacts'
import type { BackgroundJobRecord, BackgroundJobService } from '@loomdesk/engine-core/jobs'
import { getCurrentProcessIdentity, isProcessOwnerAlive } from '@loomdesk/engine-shared/storage'
import type { PreviewBrowserProfile, PreviewRecipe } from '@loomdesk/ipc/areas/preview'
import { PREVIEW_PORT_PLACEHOLDER } from '@loomdesk/ipc/constants/preview'
import { z } from 'zod'
import type { BrowserManager } from '../browser/index.ts'
import { isJobActive } from '../jobs/index.ts'
import { answersWell, findPort, isPortFree } from './ports.ts'
import { type PreviewPolicy, resolvePreviewDirectory } from './previewPolicy.ts'

const JOB_PREFIX = 'preview:'
const PROBE_MS = 100
const PREVIEW_MAX_READINESS_ATTEMPTS = 400
const STOP_WAIT_MS = 5000
/** How long the end of a server's job is watched. Whoever needs its page has given up long before. */
const LONGEST_RUN_MS = 60 * 60_000

/** A project that runs for a session. Its job's id names it. */
export interface PreviewRuntime {
  job: BackgroundJobRecord
  url: string
  port: number
  readiness: 'verified' | 'not-configured'
  /** The turn that proves something with it, and ends it. */
  verificationRunId: string | undefined
  evidence?: PreviewEvidence
}

/** What the page looked like. */
export interface PreviewObservation {
  dom: string
  console: string[]
  network: string[]
  steps: string[]
  /** The picture as a PNG in base64. */
  screenshot?: string
}

export interface PreviewEvidence
  extends Omit<PreviewObservation, 'screenshot'>, Pick<PreviewRuntime, 'port' | 'readiness' | 'url'> {
  jobId: string
  recipe: string
  /** Milliseconds since the epoch. */
  observedAt: number
  jobStatus: BackgroundJobRecord['status']
  /** What a verification run has kept of it, by the names of the files. */
  artifactIds?: Partial<Record<EvidenceFile, string | undefined>>
}

export interface PreviewStart {
  sessionId: string
  projectId: string
  recipe: PreviewRecipe
  profile?: PreviewBrowserProfile
  verificationRunId?: string | undefined
  signal?: AbortSignal
}

interface Needs {
  jobs: Pick<BackgroundJobService, 'cancelForSession' | 'getForSession' | 'start' | 'store' | 'waitForSession'>
  browser: Pick<BrowserManager, 'configurePreviewProfile' | 'hasPreviewTab' | 'releasePreviewProfile'>
  artifactStore: Pick<ToolArtifactStore, 'write'>
  /** A preview runs where the session works, which may be a copy of the project. */
  getPolicy(sessionId: string): PreviewPolicy
  isAuthenticatedAllowed(projectId: string): boolean
  /** The failure of a start tells the agent of its job. */
  onEndRead(job: BackgroundJobRecord): void
  now(): number
}

/** What a session has of a preview, from the beginning of its start on. */
interface Run {
  port?: number
  jobId?: string
  runtime?: PreviewRuntime
}

/** The server did not get as far as to answer. Its job tells more. */
export class PreviewReadinessError extends Error {
  override readonly name = 'PreviewReadinessError'
}

/** Runs projects by their recipes, one for each session at a time. */
export class PreviewService {
  readonly #needs: Needs
  readonly #runs = new Map<string, Run>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async start(request: PreviewStart): Promise<PreviewRuntime> {
    const { sessionId } = request
    this.#refuseSecond(sessionId)
    const run: Run = {}
    this.#runs.set(sessionId, run)
    try {
      return (run.runtime = await this.#start(request, run))
    } catch (error) {
      // Until then, nobody begins another one.
      await this.#cleanUp(request, run, error).finally(() => this.#runs.delete(sessionId))
      throw error
    }
  }

  /** Captures the page of a preview, once for each runtime. */
  async verify(
    sessionId: string,
    runtimeId: string | undefined,
    capture: () => Promise<PreviewObservation>,
  ): Promise<PreviewEvidence> {
    const runtime = this.requireRuntime(sessionId, runtimeId)
    if (runtime.evidence) return runtime.evidence
    const { screenshot, ...observation } = await capture()
    if (!screenshot) throw new Error('verification screenshot was not captured')
    const { url, port, readiness } = runtime
    const { jobId, name, status } = this.#needs.jobs.getForSession(runtime.job.jobId, sessionId)
    const observedAt = this.#needs.now()
    const evidence = { jobId, recipe: name, url, port, readiness, observedAt, jobStatus: status, ...observation }
    runtime.evidence = runtime.verificationRunId ? await this.#keepEvidence(runtime, evidence, screenshot) : evidence
    return runtime.evidence
  }

  /** Ends the server and closes its page. Answers how the job has ended. */
  async stop(sessionId: string, runtimeId?: string): Promise<BackgroundJobRecord> {
    const runtime = this.requireRuntime(sessionId, runtimeId)
    const { jobId } = runtime.job
    const { browser, jobs } = this.#needs
    try {
      const cancelled = await jobs
        .cancelForSession(jobId, sessionId)
        .finally(() => browser.releasePreviewProfile(sessionId))
      const job = isJobActive(cancelled) ? await jobs.waitForSession(jobId, sessionId, STOP_WAIT_MS) : cancelled
      if (runtime.verificationRunId) await this.#proveCleanup(runtime.verificationRunId, job, runtime.port)
      return job
    } finally {
      this.#runs.delete(sessionId)
    }
  }

  async stopAll(): Promise<void> {
    const running = [...this.#runs.keys()].filter((sessionId) => this.hasRuntime(sessionId))
    const results = await Promise.allSettled(running.map((sessionId) => this.stop(sessionId)))
    const failure = results.find((result) => result.status === 'rejected')
    if (failure) throw failure.reason
  }

  /** Closes the page of a preview whose server has ended. */
  async followEnd({ jobId, sessionId }: Pick<BackgroundJobRecord, 'jobId' | 'sessionId'>): Promise<void> {
    const run = this.#runs.get(sessionId)
    if (run?.runtime?.job.jobId !== jobId) return
    run.port = undefined
    await this.#needs.browser.releasePreviewProfile(sessionId)
  }

  /** Ends the servers that a killed application has left. Nobody knows them any more, and they would keep their ports. */
  async endLeftServers(): Promise<void> {
    const { jobs } = this.#needs
    const known = new Set([...this.#runs.values()].map(({ jobId }) => jobId))
    const left = jobs.store.listAll(false).filter(({ jobId, name, metadata }) => {
      const isPreview = name.startsWith(JOB_PREFIX) && metadata?.['port'] !== undefined
      return isPreview && !known.has(jobId) && !isOwnedByOther(metadata['owner'])
    })
    await Promise.all(left.map(({ jobId, sessionId }) => jobs.cancelForSession(jobId, sessionId)))
  }

  hasRuntime(sessionId: string): boolean {
    return this.#runs.get(sessionId)?.runtime !== undefined
  }

  requireRuntime(sessionId: string, runtimeId?: string): PreviewRuntime {
    const runtime = this.#runs.get(sessionId)?.runtime
    if (!runtime) throw new Error(`No preview runtime exists for session ${sessionId}`)
    if (runtimeId !== undefined && runtimeId !== runtime.job.jobId) {
      throw new Error(`Preview runtime ${runtimeId} does not belong to session ${sessionId}`)
    }
    return runtime
  }

  /** Returns when the server answers with success. */
  async waitReadiness(
    sessionId: string,
    jobId: string,
    { port, path = '/', timeoutMs }: { port: number; path?: string; timeoutMs: number },
    signal?: AbortSignal,
  ): Promise<void> {
    const deadline = Date.now() + timeoutMs
    const done = new AbortController()
    const stop = AbortSignal.any([done.signal, AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])])
    const ended = this.failAtEnd(sessionId, jobId, stop)
    try {
      for (let attempt = 0; attempt < PREVIEW_MAX_READINESS_ATTEMPTS && Date.now() < deadline; attempt++) {
        const { status } = this.#requireActive(sessionId, jobId)
        // oxlint-disable-next-line no-await-in-loop -- one look after the other
        if (status === 'running' && (await Promise.race([answersWell(port, path, stop), ended]))) return
        // oxlint-disable-next-line no-await-in-loop
        await Promise.race([sleep(PROBE_MS, undefined, { signal: stop }).catch(() => {}), ended])
        signal?.throwIfAborted()
      }
    } finally {
      done.abort()
    }
    const { status } = this.#requireActive(sessionId, jobId)
    throw new PreviewReadinessError(
      `Preview readiness was not verified (jobId: ${jobId}, statusAtCheck: ${status}). ${INSPECT}`,
    )
  }

  /** Fails as soon as the job has ended, and otherwise settles never. */
  async failAtEnd(sessionId: string, jobId: string, signal: AbortSignal): Promise<never> {
    await this.#needs.jobs.waitForSession(jobId, sessionId, LONGEST_RUN_MS, signal).catch(() => {})
    if (!signal.aborted) this.#requireActive(sessionId, jobId)
    return new Promise(() => {})
  }

  #refuseSecond(sessionId: string): void {
    const run = this.#runs.get(sessionId)
    if (!run) return
    const { jobId } = run
    const message = `Preview runtime already exists for session ${sessionId}`
    if (!run.runtime || jobId === undefined) throw new Error(message)
    if (!isJobActive(this.#needs.jobs.getForSession(jobId, sessionId))) return
    const { port } = run.runtime
    throw new Error(
      `${message}. Use it at http://localhost:${port}/, or end its job ${jobId} with cancel_background_job first.`,
    )
  }

  async #start(
    { sessionId, projectId, recipe, profile = 'ephemeral', verificationRunId, signal }: PreviewStart,
    run: Run,
  ): Promise<PreviewRuntime> {
    const { browser, getPolicy, isAuthenticatedAllowed, jobs } = this.#needs
    if (profile !== 'ephemeral' && !isAuthenticatedAllowed(projectId)) {
      throw new Error(
        "Previews of this project may not use its signed-in browser profile. The user can allow that in the settings, under the project's previews.",
      )
    }
    const cwd = resolvePreviewDirectory(getPolicy(sessionId), recipe.cwd ?? '.')
    await this.endLeftServers()
    const port = await findPort(recipe, (free) => this.#reserve(run, free))
    await browser.configurePreviewProfile(sessionId, projectId, profile)
    signal?.throwIfAborted()
    const job = jobs.start({
      sessionId,
      name: `${JOB_PREFIX}${recipe.name}`,
      process: describeProcess(recipe, port),
      cwd,
      env: {
        // Many servers would open the person's own browser.
        BROWSER: 'none',
        ...Object.fromEntries(Object.entries(recipe.env).map(([name, value]) => [name, fillIn(value, port)])),
      },
      // A verification run reads the logs of its own jobs alone.
      metadata: {
        projectId,
        recipeVersion: recipe.version,
        port,
        owner: { pid: process.pid, processIdentity: getCurrentProcessIdentity() },
        ...(verificationRunId && { verificationRunId }),
      },
      keepsInputOpen: true,
      // The agent that verifies sees its end.
      ...(verificationRunId && { completionMode: 'notify' as const }),
    })
    run.jobId = job.jobId
    const { readiness } = recipe
    if (readiness) {
      const timeoutMs = Math.min(readiness.timeoutMs ?? DEFAULT_READINESS_MS, LONGEST_READINESS_MS)
      await this.waitReadiness(sessionId, job.jobId, { port, path: readiness.urlPath, timeoutMs }, signal)
    }
    const url = `http://127.0.0.1:${port}/`
    return { job, port, url, readiness: readiness ? 'verified' : 'not-configured', verificationRunId }
  }

  async #keepEvidence(
    { job, verificationRunId }: PreviewRuntime,
    evidence: PreviewEvidence,
    screenshot: string,
  ): Promise<PreviewEvidence> {
    const write = (fileName: EvidenceFile, content: object | string) =>
      this.#writeEvidence(verificationRunId, job, fileName, content)
    const { dom, console, network, steps } = evidence
    const artifactIds = {
      'steps.json': await write('steps.json', steps),
      'console.log': await write('console.log', sanitizeVerificationText(console.join('\n'))),
      'screenshot.png': await write('screenshot.png', Buffer.from(screenshot, 'base64')),
    }
    const observed = {
      ...evidence,
      dom: sanitizeVerificationText(dom),
      console: console.map(sanitizeVerificationText),
      network: network.map(sanitizeVerificationText),
      artifactIds,
    }
    return { ...evidence, artifactIds: { ...artifactIds, 'observed.json': await write('observed.json', observed) } }
  }

  /** Leaves a record of what the run has left behind, and fails when that is anything. */
  async #proveCleanup(runId: string, job: BackgroundJobRecord, port: number): Promise<void> {
    const { jobId, sessionId, status, endedAt } = job
    const { browser, jobs } = this.#needs
    const noChildProcesses = ![job, jobs.getForSession(jobId, sessionId)].some(isJobActive)
    const noListeningPort = await isPortFree(port)
    // Other tabs belong to the person.
    const noOpenTab = !browser.hasPreviewTab(sessionId)
    const failures = [
      noChildProcesses ? [] : 'background job remains active',
      noListeningPort ? [] : `port ${port} is still listening`,
      noOpenTab ? [] : 'preview browser tab remains open',
    ].flat()
    await this.#writeEvidence(runId, job, 'cleanup.json', {
      runId,
      runtimeId: jobId,
      jobId,
      status,
      cleanupVerified: failures.length === 0,
      noChildProcesses,
      noListeningPort,
      noOpenTab,
      failures,
      endedAt,
    })
    if (failures.length > 0) throw new Error(`Preview cleanup was not verified: ${failures.join('; ')}`)
  }

  #writeEvidence(
    verificationRunId: string | undefined,
    { jobId, sessionId }: BackgroundJobRecord,
    fileName: EvidenceFile,
    content: object | string,
  ): Promise<string | undefined> {
    const call = { sessionId, toolCallId: `preview-${jobId}`, metadata: { verificationRunId } }
    return writeVerificationArtifact(this.#needs.artifactStore, call, fileName, content)
  }

  #reserve(run: Run, port: number): boolean {
    if ([...this.#runs.values()].some((other) => other.port === port)) return false
    run.port = port
    return true
  }

  async #cleanUp({ sessionId, verificationRunId }: PreviewStart, { jobId, port }: Run, error: unknown): Promise<void> {
    const { browser, jobs, onEndRead } = this.#needs
    const results = await Promise.allSettled([
      jobId === undefined ? undefined : jobs.cancelForSession(jobId, sessionId).then(onEndRead),
      browser.releasePreviewProfile(sessionId),
    ])
    const failures = results.flatMap((result) => (result.status === 'rejected' ? [result.reason as unknown] : []))
    if (failures.length === 0) return
    if (verificationRunId && jobId !== undefined && port !== undefined) {
      const prove = async () => this.#proveCleanup(verificationRunId, jobs.getForSession(jobId, sessionId), port)
      await prove().catch((failure: unknown) => failures.push(failure))
    }
    throw new AggregateError([...failures, error], 'Preview startup failed and cleanup incomplete')
  }

  #requireActive(sessionId: string, jobId: string): BackgroundJobRecord {
    const job = this.#needs.jobs.getForSession(jobId, sessionId)
    if (isJobActive(job)) return job
    const { status, exitCode = 'not reported' } = job
    throw new PreviewReadinessError(
      `Preview process stopped before readiness (jobId: ${jobId}, status: ${status}, exitCode: ${exitCode}). ${INSPECT}`,
    )
  }
}

const JobOwner = z.object({ pid: z.number(), processIdentity: z.string().optional() })

/** Whether the job belongs to another running application on the same data folder. */
function isOwnedByOther(value: unknown): boolean {
  const { data: owner } = JobOwner.safeParse(value)
  return owner !== undefined && owner.pid !== process.pid && isProcessOwnerAlive(owner)
}

const DEFAULT_READINESS_MS = 30_000
/** How long a call waits for the server. The agent has to learn of the job before its call ends. */
const LONGEST_READINESS_MS = 40_000
const INSPECT = 'Inspect it with get_background_job_status and read_background_job_log.'

/** Fills the port into a recipe's command. Without arguments, that is a line for the shell, as people write it. */
function describeProcess({ command, args }: PreviewRecipe, port: number): { command: string; args?: string[] } {
  const filled = fillIn(command, port)
  return args.length === 0 ? { command: filled } : { command: filled, args: args.map((text) => fillIn(text, port)) }
}

function fillIn(text: string, port: number): string {
  return text.replaceAll(PREVIEW_PORT_PLACEHOLDER, String(port))
}
