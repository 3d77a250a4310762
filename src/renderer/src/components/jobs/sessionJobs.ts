import type { BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import { invoke, onEvent, onReconnect } from '../../ipc/index.ts'
import { Store, useStore } from '../../store/index.ts'

type Jobs = readonly BackgroundJobSummary[]

/** The jobs of the sessions that somebody has asked about, newest first. */
export const sessionJobs = new Store<Readonly<Record<string, Jobs>>>({}, () => {
  const stops = [
    onEvent((event) => {
      if (event.kind === 'background-job-updated') update(event.payload)
    }),
    onReconnect(() => {
      for (const sessionId of asked) void read(sessionId)
    }),
  ]
  return () => {
    for (const stop of stops) stop()
    // Nobody hears of changes from now on.
    asked.clear()
  }
})

const asked = new Set<string>()
const none: Jobs = []

/** None until they have been read, which the first call begins. */
export function jobsOf(sessionId: string): Jobs {
  if (!asked.has(sessionId)) {
    asked.add(sessionId)
    void read(sessionId)
  }
  return sessionJobs.getState()[sessionId] ?? none
}

export const useSessionJobs = (sessionId: string): Jobs => useStore(sessionJobs, () => jobsOf(sessionId))

export function isRunning({ status }: Pick<BackgroundJobSummary, 'status'>): boolean {
  return status === 'queued' || status === 'running'
}

async function read(sessionId: string): Promise<void> {
  try {
    set(sessionId, await invoke('backgroundJob:list', { sessionId }))
  } catch {
    // The next one who asks tries again.
    asked.delete(sessionId)
  }
}

function update(job: BackgroundJobSummary): void {
  const { jobId, sessionId } = job
  const jobs = sessionJobs.getState()[sessionId]
  if (!jobs) return
  const isKnown = jobs.some((other) => other.jobId === jobId)
  set(sessionId, isKnown ? jobs.map((other) => (other.jobId === jobId ? job : other)) : [job, ...jobs])
}

function set(sessionId: string, jobs: Jobs): void {
  sessionJobs.set({ ...sessionJobs.getState(), [sessionId]: jobs })
}
