/*
 * Fills the gallery with made-up jobs and monitors and shows the panel with them, the panel
 * without any, and the settings card. The examples go through the same IPC channels as the
 * application, answered from the constants here. Session "jobs" gets the full lists and any other
 * session empty ones, which brings up the empty state.
 */
import type { BackgroundJobStatus, BackgroundJobSummary } from '@loomdesk/ipc/areas/backgroundJob'
import type { Monitor } from '@loomdesk/ipc/areas/monitor'
import type { Gallery } from '../../gallery/gallery.ts'
import { JobSettings } from './JobSettings.tsx'
import { JobsPanel } from './JobsPanel.tsx'

const minute = 60_000
/**
 * Three hours before the module is loaded. All entries share this creation time, so the panel's
 * order rests on what runs and then on the order of the lists.
 */
const start = Date.now() - 3 * 60 * minute

/**
 * The name doubles as jobId and so has to be unique in the list. A job that is not running gets an
 * end seven minutes after its start. The extra fields are spread last and can override any of
 * this.
 */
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

/**
 * The base for the other monitors. Its source id equals the jobId of the storefront job, so the
 * two belong together.
 */
const monitor: Monitor = {
  monitorId: 'm1',
  sessionId: 'jobs',
  source: { kind: 'command', id: 'Storefront on port 3000' },
  pattern: '^Listening on',
  intervalMs: 1_000,
  cursor: 0,
  debounceMs: 0,
  maxMatches: 5,
  status: 'active',
  createdAt: start,
  updatedAt: start + minute,
}
/**
 * "as const" keeps kind as the literal "poll", which the union of sources is told apart by.
 */
const poll = { kind: 'poll', url: 'https://status.example.com/builds/4711/summary.json?branch=main' } as const
const monitors: Monitor[] = [
  monitor,
  { ...monitor, monitorId: 'm2', status: 'triggered', source: poll, pattern: 'success', lastMatch: 'state: success' },
  { ...monitor, monitorId: 'm3', status: 'stopped', error: 'The background job has ended without a match.' },
]

/**
 * The log answer is the same for each job. Its text is 24 characters long with the line break,
 * which is why nextOffset is 24 after an offset of 0.
 */
export default {
  title: 'What runs outside of turns',
  examples: {
    'In every state': (
      <div className="max-w-110 border border-border">
        <JobsPanel sessionId="jobs" />
      </div>
    ),
    None: <JobsPanel sessionId="none" />,
    Settings: <JobSettings />,
  },
  answers: {
    'backgroundJob:list': ({ sessionId }) => (sessionId === 'jobs' ? jobs : []),
    'monitor:list': ({ sessionId }) => (sessionId === 'jobs' ? monitors : []),
    'backgroundJob:readLog': { text: 'GET /orders 200 in 12ms\n', offset: 0, nextOffset: 24 },
  },
} satisfies Gallery
