import { type AgentToolContext, findRootSession } from '@loomdesk/engine-shared'
import { type BackgroundJobExecutors, type BackgroundJobInput, formatJobCommand } from '../tools/index.ts'
import { type BackgroundJobRecord, backgroundJobSummary, isActive } from './backgroundJob.ts'
import type { BackgroundJobService } from './backgroundJobService.ts'
import { startBackgroundJob } from './startBackgroundJob.ts'

interface JobExecutorOptions {
  jobs: BackgroundJobService
  /** In place of a start just as the agent wants it. */
  startJob?(sessionId: string, job: BackgroundJobInput): BackgroundJobRecord
  /** The agent learns of the job's end from a tool, and need not be told again. */
  onEndRead?(job: BackgroundJobRecord): void
}

/** Lets agents work with the jobs of a service. A sub-agent's job belongs to its chat, where the person sees it. */
export function createJobExecutors({ jobs, onEndRead, ...options }: JobExecutorOptions): BackgroundJobExecutors {
  const {
    startJob = (sessionId, job) =>
      startBackgroundJob(jobs, (host, remoteCwd) => ({ host, remoteCwd }), { ...job, sessionId }),
  } = options
  const report = (job: BackgroundJobRecord) => {
    if (!isActive(job)) onEndRead?.(job)
    return { query: job.jobId, result: backgroundJobSummary(job), success: true }
  }
  return {
    backgroundJob(job, context) {
      const { jobId, status, name } = startJob(ownerOf(context), job)
      return { query: formatJobCommand(job), result: { jobId, status, name }, success: true }
    },
    backgroundJobStatus: ({ jobId }, context) => report(jobs.getForSession(jobId, ownerOf(context))),
    backgroundJobCancel: async ({ jobId }, context) => report(await jobs.cancelForSession(jobId, ownerOf(context))),
    backgroundJobWait: async ({ jobId, timeoutMs }, context) =>
      report(await jobs.waitForSession(jobId, ownerOf(context), timeoutMs, context.signal)),
    backgroundJobReadLog: ({ jobId, offset, limit }, context) => ({
      query: jobId,
      result: jobs.readLogForSession(jobId, ownerOf(context), offset, limit),
      success: true,
    }),
  }
}

function ownerOf({ sessionId }: AgentToolContext): string {
  return findRootSession(sessionId)
}
