import { isRecord } from '@loomdesk/engine-shared/browser'
import { Hourglass, SquareActivity } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { jobsOf, sessionJobs } from './sessionJobs.ts'

/** Agents name a job by its id, which tells people nothing. */
function nameJob(input: unknown): string | undefined {
  const jobId = isRecord(input) ? input.jobId : undefined
  const jobs = Object.values(sessionJobs.getState()).flat()
  return jobs.find((job) => job.jobId === jobId)?.name
}

contribute('jobs', {
  follows: [sessionJobs],
  panelTabs: [
    {
      id: 'monitors',
      label: 'jobs.tab',
      icon: SquareActivity,
      when: (_, { id }) => jobsOf(id).length > 0,
      Panel: lazyPiece(async () => (await import('./JobsPanel.tsx')).JobsPanel),
    },
  ],
  settings: [{ section: 'advanced', Card: lazyPiece(async () => (await import('./JobSettings.tsx')).JobSettings) }],
  tools: {
    jobStart: {
      names: /^background_job$/,
      icon: SquareActivity,
      action: 'jobs.actionStart',
      question: 'jobs.question',
      done: 'jobs.started',
    },
    job: {
      names: /_background_job(?:_|$)/,
      icon: Hourglass,
      action: (tool) => ({ key: tool === 'wait_background_job' ? 'jobs.actionWait' : 'jobs.actionLook' }),
      target: nameJob,
      done: 'jobs.looked',
    },
  },
})
