/*
 * Wires the monitor service to sessions, approvals, jobs and plans, and returns its channels, its
 * session module and the calls that start and end it. Texts come in through the sources; what a
 * monitor reports goes out as a job notice, and its state as a broadcast. The listener for job
 * events is attached at once, while `resume` runs only in `start`, after the sessions are ready.
 */
import { monitorChannels } from '@loomdesk/ipc/areas/monitor'
import type { ApprovalGate } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import { isJobActive, type openJobs } from '../jobs/index.ts'
import type { openPlans } from '../plans/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { canReceiveMonitorWake } from './canReceiveMonitorWake.ts'
import { MonitorService } from './monitorService.ts'
import { MonitorSources } from './monitorSources.ts'
import { createMonitorTools } from './monitorTools.ts'

interface Needs extends ServiceBase {
  sessions: SessionManager
  approvals: ApprovalGate
  jobs: Pick<ReturnType<typeof openJobs>, 'notices' | 'service'>
  plans: Pick<ReturnType<typeof openPlans>, 'isDone'>
}

/** Opens what waits for a text in an agent's place. */
export function openMonitors({ sessions, approvals, jobs, plans, ...base }: Needs) {
  const { broadcast, onEvent } = base
  const getFolder = (sessionId: string) => sessions.resolveFolder(sessionId)
  const sources = new MonitorSources({
    getFolder,
    getScope: (sessionId) => approvals.buildSessionScope(sessionId),
    readJobLog(jobId, sessionId, offset) {
      // The job and its log are both looked up with the session id. An inactive job marks the
      // reading as over, and a job without a log file yields an empty path.
      const job = jobs.service.getForSession(jobId, sessionId)
      const log = jobs.service.readLogForSession(jobId, sessionId, offset)
      return { ...log, isOver: !isJobActive(job), path: job.logPath ?? '' }
    },
  })
  const monitors = new MonitorService({
    ...base,
    sources,
    // The plan check is handed over as a function, so it costs nothing unless the decision about
    // waking asks for it.
    canWake: (sessionId) => canReceiveMonitorWake(sessions.store.rawRecord(sessionId), () => plans.isDone(sessionId)),
    // The notice keeps the event's own id and time instead of getting new ones here.
    wake: (sessionId, { eventId, at, message }) =>
      jobs.notices.receive({ eventId, sessionId, payload: message, deliveryMode: 'auto', createdAt: at }),
    redact: (text) => jobs.service.redact(text),
    emit: (monitor) => broadcast({ kind: 'monitor-updated', sessionId: monitor.sessionId, payload: monitor }),
  })
  const sessionModule: SessionModule = {
    tools: (sessionId) => createMonitorTools(monitors, getFolder, sessionId),
    listNotices: (sessionId) => monitors.listNotices(sessionId),
    removal: { name: 'monitors', remove: (ids) => ids.forEach((id) => monitors.removeSession(id)) },
  }
  // Not with the start: a request may begin a monitor before, which would never learn of the end of a silent job.
  const leave = onEvent((event) => {
    if (event.kind === 'background-job-updated' && !isJobActive(event.payload)) {
      monitors.lookAtJob(event.payload.jobId)
    }
  })
  return {
    channels: serve(monitorChannels, {
      'monitor:list': ({ sessionId }) => monitors.list(sessionId),
      'monitor:restart': ({ monitorId, sessionId }) => monitors.restart(monitorId, sessionId),
      'monitor:stop': ({ monitorId, sessionId }) => monitors.stop(monitorId, sessionId),
    }),
    sessionModule,
    async start(): Promise<void> {
      await sessions.startup.waitUntilReady()
      monitors.resume()
    },
    dispose(): void {
      // The listener goes first, so no job event can reach a service that is already disposed.
      leave()
      monitors.dispose()
    },
  }
}
