/*
 * Keeps lists of background jobs and monitors per session, and answers small questions about the
 * jobs. Each list is read through a call for one session and kept up to date by events that carry
 * the changed item, matched by its own id and its session id.
 */
import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import type { Monitor } from '@loomdesk/ipc/areas/monitor'
import { invoke } from '../../ipc/index.ts'
import { SessionLists, useSessionList } from '../../store/index.ts'

export const sessionJobs = new SessionLists<BackgroundJobSummary>({
  read: (sessionId) => invoke('backgroundJob:list', { sessionId }),
  pick: (event) => (event.kind === 'background-job-updated' ? event.payload : undefined),
  getId: ({ jobId }) => jobId,
  getSessionId: ({ sessionId }) => sessionId,
})

export const sessionMonitors = new SessionLists<Monitor>({
  read: (sessionId) => invoke('monitor:list', { sessionId }),
  pick: (event) => (event.kind === 'monitor-updated' ? event.payload : undefined),
  getId: ({ monitorId }) => monitorId,
  getSessionId: ({ sessionId }) => sessionId,
})

export const useSessionJobs = (sessionId: string) => useSessionList(sessionJobs, sessionId)

/**
 * A queued job counts as running, so whoever follows its log keeps polling before the first output
 * exists.
 */
export function isRunning({ status }: Pick<BackgroundJobSummary, 'status'>): boolean {
  return status === 'queued' || status === 'running'
}

/** Agents name a job by its id, which tells people nothing. */
export function findJobName(id: unknown): string | undefined {
  // Searches the lists of all sessions held in the store, so a job whose list has not been read
  // yields undefined.
  const jobs = Object.values(sessionJobs.store.getState()).flat()
  return jobs.find(({ jobId }) => jobId === id)?.name
}
