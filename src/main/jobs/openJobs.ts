/*
 * Wires the job service, the dispatcher of ended jobs and the notices to the sessions, the
 * approvals and the IPC channels. When a job ends, the service emits its record, the dispatcher
 * drains, and the notices take each event into the session's record. Starts by the agent and by
 * the person meet in one startJob. Call start once everything is connected: it waits for the
 * sessions and reconciles the jobs before it delivers what is left over.
 */
import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import {
  type AgentJob,
  BackgroundJobDispatcher,
  type BackgroundJobRecord,
  BackgroundJobService,
  backgroundJobSummary,
  createJobExecutors,
  isJobActive,
  type ResolveRemoteHost,
  startBackgroundJob,
} from '@loomdesk/engine-core/jobs'
import { declareBuiltinTool } from '@loomdesk/engine-core/tools'
import { describeToolCall } from '@loomdesk/engine-shared'
import { backgroundJobChannels, completionMode } from '@loomdesk/ipc/areas/backgroundJob'
import type { ApprovalGate } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import { toEngineLogger } from '../platform/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { BackgroundNotices } from './backgroundNotices.ts'

const CLEANUP_MS = 24 * 60 * 60_000

interface Needs extends ServiceBase {
  sessions: SessionManager
  approvals: ApprovalGate
  /** What must not stand in the output of jobs. */
  listSecrets(): readonly string[]
  resolveRemoteHost: ResolveRemoteHost
  artifactStore: ToolArtifactStore
}

/** Opens the jobs that go on while their session rests, or the application is closed. */
export function openJobs({ sessions, approvals, artifactStore, listSecrets, resolveRemoteHost, ...base }: Needs) {
  const { broadcast, config, log } = base
  const logger = toEngineLogger(log)
  const jobs = new BackgroundJobService({
    ...base,
    logger,
    getFolder: (sessionId) => sessions.resolveFolder(sessionId),
    listSecrets,
    // Runs for each change of a job. The dispatcher is declared further down, so the service must
    // not emit while it is being constructed: reading the constant that early would throw.
    emit(record) {
      const { sessionId, metadata } = record
      const payload = { ...backgroundJobSummary(record), ...(metadata && { metadata }) }
      broadcast({ kind: 'background-job-updated', sessionId, payload })
      if (!isJobActive(record)) dispatcher.drain()
    },
  })
  const notices = new BackgroundNotices({ ...base, sessions })
  const dispatcher = new BackgroundJobDispatcher({
    store: jobs.store,
    logger,
    // The event is in the session's record when receive returns. For a session that no longer
    // exists it throws the error that discards the event.
    deliver: (event) => notices.receive(event),
  })

  const startJob = (sessionId: string, job: AgentJob) => {
    // What the person has chosen counts for the jobs whose end would wait for their next message.
    const chosen = job.completionMode === 'pending' ? config.get(completionMode) : undefined
    // A job that asks for 'pending' takes the person's setting if there is one; other modes stay
    // as asked. The setting is read at each start, so a change counts from the next job on.
    const ending = chosen ?? job.completionMode
    // The session and the mode come after the spread, so they win over fields of the same name in
    // the job.
    return startBackgroundJob(jobs, resolveRemoteHost, { ...job, sessionId, completionMode: ending })
  }
  /** The agent learns of the job's end from a tool, and need not be told again. */
  const onEndRead = ({ jobId, sessionId }: BackgroundJobRecord) =>
    notices.markSent(sessionId, [`background-job:${jobId}`])
  const executors = createJobExecutors({ jobs, artifactStore, logger, startJob, onEndRead })

  let cleaning: NodeJS.Timeout | undefined
  const cleanUp = () => {
    // A failure is only logged, since it would otherwise escape from the timer or make start
    // reject.
    try {
      jobs.cleanup()
    } catch (error) {
      log.warn({ err: error }, 'The output of old background jobs could not be removed')
    }
  }
  const channels = serve(backgroundJobChannels, {
    'backgroundJob:start': async ({ sessionId, ...job }) => {
      // A start from the interface is described like the agent's own tool call and passes the same
      // approvals. A refusal throws before startJob is reached, so nothing has run by then.
      const declaration = declareBuiltinTool('background_job', sessions.resolveFolder(sessionId))!
      const facts = describeToolCall(declaration, job)
      const call = { sessionId, toolName: 'background_job', input: job, facts }
      const { approved, reason = 'denied' } = await approvals.approvals.handleApprovalRequest(call)
      if (!approved) throw new Error(reason)
      return sessions.access.read(sessionId, () => backgroundJobSummary(startJob(sessionId, job)))
    },
    'backgroundJob:list': ({ sessionId }) => jobs.list(sessionId).map(backgroundJobSummary),
    'backgroundJob:cancel': async ({ jobId, sessionId }) =>
      backgroundJobSummary(await jobs.cancelForSession(jobId, sessionId)),
    'backgroundJob:readLog': ({ jobId, sessionId, offset, limit }) =>
      jobs.readLogForSession(jobId, sessionId, offset, limit),
  })
  const sessionModule: SessionModule = {
    ...notices.sessionModule,
    // Executors that are already there are kept, except where one of ours has the same name.
    extendConfig: (_, config) => ({ ...config, toolExecutors: { ...config.toolExecutors, ...executors } }),
    // Read from the job store and not from the session's record, from which the notices remove
    // what the agent has heard.
    listNotices: (sessionId) =>
      jobs.store.listCompletions(sessionId).map(({ eventId, createdAt: at, payload: message }) => {
        return { eventId, at, message }
      }),
    // A stop ends the agent's work, not what it has left running.
    close: (sessionId, reason) => (reason === 'deleted' ? jobs.cancelAll(sessionId) : undefined),
    removal: { name: 'background_jobs', remove: (ids) => ids.forEach((id) => jobs.removeSession(id)) },
  }
  return {
    service: jobs,
    notices,
    onEndRead,
    settings: [completionMode],
    channels,
    sessionModule,
    // Only the counts vary: three jobs of which one still runs give a total of 3 and 1 active.
    diagnose(sessionId: string) {
      const listed = jobs.list(sessionId)
      const metadata = { total: listed.length, active: listed.filter(isJobActive).length }
      return { backgroundJobs: { status: 'pass' as const, reasonCode: 'background-job-store-wired', metadata } }
    },
    async start(): Promise<void> {
      // A second start adds no second timer, and the timer does not keep the process alive.
      cleaning ??= setInterval(cleanUp, CLEANUP_MS).unref()
      // This must come before the drain below: without its record, a session would count as gone
      // and its news would be discarded. If either call rejects, neither the cleaning nor the
      // drain follows.
      await Promise.all([notices.start(), jobs.reconcile()])
      cleanUp()
      dispatcher.drain()
    },
    // The dispatcher stops before the service closes, because it works on that service's store.
    // The retry timers of the notices are cleared by the dispose of the session module, not here.
    dispose(): void {
      clearInterval(cleaning)
      dispatcher.stop()
      jobs.close()
    },
  }
}
