import type { BackgroundJobStatus, BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import type { Gallery } from '../../gallery/gallery.ts'
import { BackgroundNoticeRow } from '../chat/BackgroundNoticeRow.tsx'
import { JobSettings } from './JobSettings.tsx'
import { JobsPanel } from './JobsPanel.tsx'

const minute = 60_000
const start = Date.now() - 3 * 60 * minute

const describe = (name: string, status: BackgroundJobStatus, fields: Partial<BackgroundJobSummary> = {}) => {
  const job = { jobId: name, sessionId: 'jobs', name, kind: 'local', status, createdAt: start, startedAt: start }
  return status === 'running' ? { ...job, ...fields } : { ...job, endedAt: start + 7 * minute, ...fields }
}

const jobs: BackgroundJobSummary[] = [
  describe('Unit tests', 'failed', { exitCode: 1, durationMs: 7 * minute, stdoutTail: '12 passed, 1 failed\n' }),
  describe('Storefront on port 3000', 'running'),
  describe('Type check', 'passed', { exitCode: 0 }),
  describe('Nightly index of the whole catalogue with all of its pictures and translations', 'running', {
    remoteHost: 'ana@build.example.com',
  }),
  describe('Storybook', 'cancelled'),
  describe('Crawl', 'timeout'),
  describe('Backup', 'unknown', { error: 'background worker is no longer running' }),
]

export default {
  title: 'What runs outside of turns',
  examples: {
    'In every state': (
      <div className="max-w-110 border border-border">
        <JobsPanel sessionId="jobs" />
      </div>
    ),
    None: <JobsPanel sessionId="none" />,
    'Ends in a conversation': (
      <div className="max-w-180">
        {jobs.slice(0, 1).map((job) => (
          <BackgroundNoticeRow key={job.jobId} id={job.jobId} payload={JSON.stringify(job)} />
        ))}
        <BackgroundNoticeRow id="text" payload="The log says: ready" />
      </div>
    ),
    Settings: <JobSettings />,
  },
  answers: {
    'backgroundJob:list': ({ sessionId }) => (sessionId === 'jobs' ? jobs : []),
    'backgroundJob:readLog': { text: 'GET /orders 200 in 12ms\n', offset: 0, nextOffset: 24 },
  },
} satisfies Gallery
