import { type AgentToolContext, type EngineLogger, findRootSession } from '@loomdesk/engine-shared'
import {
  createEvidenceRecorder,
  sanitizeVerificationText,
  type ToolArtifactStore,
  verificationRunId,
} from '../artifacts/index.ts'
import { type BackgroundJobExecutors, type BackgroundJobInput, formatJobCommand } from '../tools/index.ts'
import { type BackgroundJobRecord, backgroundJobSummary, isActive } from './backgroundJob.ts'
import type { BackgroundJobService } from './backgroundJobService.ts'
import { startBackgroundJob } from './startBackgroundJob.ts'

const EVIDENCE_BYTES = 50_000

interface JobExecutorOptions {
  jobs: BackgroundJobService
  /** Starts a job in place of the service's own start, for example to resolve the names of machines. */
  startJob?(sessionId: string, job: AgentJob): BackgroundJobRecord
  /** The agent learns of the job's end from a tool, and need not be told again. */
  onEndRead?(job: BackgroundJobRecord): void
  /** For the evidence of agents that verify something. */
  artifactStore?: ToolArtifactStore
  logger?: EngineLogger
}

export type AgentJob = BackgroundJobInput & Pick<BackgroundJobRecord, 'metadata'>

/** Lets agents work with the jobs of a service. A sub-agent's job belongs to its chat, where the person sees it. */
export function createJobExecutors({
  jobs,
  onEndRead,
  artifactStore,
  logger,
  ...options
}: JobExecutorOptions): BackgroundJobExecutors {
  const {
    startJob = (sessionId, job) =>
      startBackgroundJob(jobs, (host, remoteCwd) => ({ host, remoteCwd }), { ...job, sessionId }),
  } = options
  const recordEvidence = createEvidenceRecorder(artifactStore, logger)
  const report = (job: BackgroundJobRecord) => {
    if (!isActive(job)) onEndRead?.(job)
    return { query: job.jobId, result: backgroundJobSummary(job), success: true }
  }
  const find = (jobId: string, context: AgentToolContext) =>
    requireSameRun(jobs.getForSession(jobId, ownerOf(context)), context)
  const keepEvidence = async (job: BackgroundJobRecord, context: AgentToolContext) => {
    const runId = verificationRunId(context.metadata)
    if (runId === undefined) return
    const { jobId, status, endedAt } = job
    if (job.logPath !== undefined) {
      const { text } = jobs.readLogForSession(jobId, ownerOf(context), 0, EVIDENCE_BYTES)
      await recordEvidence('wait_background_job', context, 'console.log', sanitizeVerificationText(text))
    }
    if (isActive(job)) return
    await recordEvidence('wait_background_job', context, 'cleanup.json', { runId, jobId, status, endedAt })
  }
  return {
    backgroundJob(job, context) {
      const runId = verificationRunId(context.metadata)
      const metadata = runId === undefined ? undefined : { verificationRunId: runId }
      const { jobId, status, name } = startJob(ownerOf(context), { ...job, metadata })
      return { query: formatJobCommand(job), result: { jobId, status, name }, success: true }
    },
    backgroundJobStatus: ({ jobId }, context) => report(find(jobId, context)),
    async backgroundJobCancel({ jobId }, context) {
      find(jobId, context)
      return report(await jobs.cancelForSession(jobId, ownerOf(context)))
    },
    async backgroundJobWait({ jobId, timeoutMs }, context) {
      find(jobId, context)
      const job = await jobs.waitForSession(jobId, ownerOf(context), timeoutMs, context.signal)
      await keepEvidence(job, context)
      return report(job)
    },
    backgroundJobReadLog({ jobId, offset, limit }, context) {
      find(jobId, context)
      const result = jobs.readLogForSession(jobId, ownerOf(context), offset, limit)
      return { query: jobId, result, success: true }
    },
  }
}

function ownerOf({ sessionId }: AgentToolContext): string {
  return findRootSession(sessionId)
}

/** Refuses a job of another verification run. Outside of one, every job of the session may be used. */
function requireSameRun(job: BackgroundJobRecord, { metadata }: AgentToolContext): BackgroundJobRecord {
  const runId = verificationRunId(metadata)
  if (runId !== undefined && job.metadata?.['verificationRunId'] !== runId) {
    throw new Error('verification run ownership violation')
  }
  return job
}
