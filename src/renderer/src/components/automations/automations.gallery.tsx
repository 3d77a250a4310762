/*
 * Shows the automation components in fixed states, with scheduler answers that come from the data
 * here and not from a running scheduler. Two small builders fill in complete records, and the
 * sample arrays override what makes each case special. The examples name automations by schedule
 * id, and the answers look up those same ids, so an id has to be changed in both places. Requests
 * for other ids get null or an empty list where the answer depends on the id.
 */
import type { Automation, AutomationDetails, AutomationEventEntry, AutomationRun } from '@loomdesk/ipc/areas/scheduler'
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { AutomationDetail } from './AutomationDetail.tsx'
import { AutomationsList } from './AutomationsList.tsx'
import { AutomationsPage } from './AutomationsPage.tsx'
import { AutomationsSidebar } from './AutomationsSidebar.tsx'
import { CreationGuide } from './CreationGuide.tsx'
import { EventLogPanel } from './EventLogPanel.tsx'

const timezone = 'Europe/Madrid'
/**
 * Later fields win over the defaults, and a key given as undefined still counts: passing
 * nextExecution: undefined removes the next run and does not fall back to the default one. The
 * default time fits its label, since 08:00 UTC in January is 9:00 in Madrid.
 */
const automation = (scheduleId: string, name: string, fields: Partial<Automation> = {}): Automation => ({
  scheduleId,
  revision: 1,
  name,
  scheduleLabel: 'Every weekday at 9:00',
  cronPattern: '0 9 * * 1-5',
  timezone,
  policy: {
    timezone,
    dst: 'shift-forward',
    misfire: 'skip',
    catchUp: 'none',
    overlap: 'skip',
    concurrency: { maxConcurrent: 1, scope: 'schedule' },
  },
  enabled: true,
  createdAt: 0,
  updatedAt: 0,
  nextExecution: { at: '2027-01-04T08:00:00.000Z', timezone, label: 'Monday, January 4, 2027 at 9:00 AM' },
  lastResult: 'success',
  accessibleLabel: `${name}, enabled, next run on Monday at 9:00`,
  webhookEnabled: false,
  workspaceRoot: '/home/ana/shop',
  tools: ['read_files', 'search_codebase', 'fetch_web_content'],
  ...fields,
})

/**
 * Each entry stands for a state the list has to cope with: a failed last run, very long texts, a
 * paused automation, a time that never comes, and one started by an event. Only the first two keep
 * a next run. The ids builds and review are used again by the examples and answers below.
 */
const automations: Automation[] = [
  automation('builds', 'Failed builds', { lastResult: 'failed' }),
  automation('links', 'Look for dead links on the website and in all letters that go out to customers', {
    scheduleLabel: 'On the first Monday of each month at 7:30 in the morning, until the end of next year',
    nextExecution: { at: '2027-02-01T06:30:00.000Z', timezone, label: 'Monday, February 1, 2027 at 7:30 AM' },
  }),
  automation('receipts', 'Receipts', { enabled: false, nextExecution: undefined, lastResult: 'aborted' }),
  automation('leap', 'Yearly numbers', {
    enabled: false,
    scheduleLabel: 'On 31 February',
    problem: 'The time “0 9 31 2 *” never comes.',
    nextExecution: undefined,
    lastResult: undefined,
  }),
  automation('review', 'Review what is pushed', {
    eventType: 'git.head.changed',
    cronPattern: '',
    nextExecution: undefined,
    lastResult: 'running',
  }),
]

/**
 * Runs belong to the builds automation unless told otherwise. The report id repeats the run id, so
 * a report can be asked for by the same value.
 */
const run = (runId: string, fields: Partial<AutomationRun> = {}): AutomationRun => ({
  runId,
  scheduleId: 'builds',
  status: 'success',
  triggeredAt: '2027-01-01T08:00:00.000Z',
  durationMs: 72_000,
  attempt: 1,
  reportId: runId,
  costUsd: 0.042,
  accessibleLabel: `Run ${runId}`,
  ...fields,
})
/**
 * Newest first, seven in all: one failed, one aborted and five that went well. The figures under
 * scheduler:stats are written by hand to agree with this, totalRuns 7 and successRate 5 / 7, so
 * adding or removing a run here means changing them there.
 */
const runs: AutomationRun[] = [
  run('7', {
    status: 'failed',
    triggeredAt: '2027-01-03T08:00:00.000Z',
    error:
      'The provider does not accept the key. Check in the settings that it has not expired, and start the run again.',
    sessionId: 'run-7',
  }),
  run('6', { status: 'aborted', triggeredAt: '2027-01-02T08:00:00.000Z', costUsd: undefined, durationMs: undefined }),
  ...['5', '4', '3', '2', '1'].map((runId) => run(runId)),
]

/**
 * Builds the fuller record from the list entry, so that name, state and schedule agree between the
 * list and the detail. An id that is not in the list gives null.
 */
const details = (scheduleId: string): AutomationDetails | null => {
  const known = automations.find((other) => other.scheduleId === scheduleId)
  if (!known) return null
  const prompt = 'Look through the failed builds of the last day, and say for each one why it failed.'
  const tasks = [
    { id: '1', kind: 'inspect', objective: 'Read the commits that were pushed', maxIterations: 5 } as const,
    { id: '2', kind: 'review', objective: 'Say what could go wrong with them', maxIterations: 5 } as const,
  ]
  // Only review gets the two tasks. The others get the shared prompt and the words their schedule
  // was written in.
  return scheduleId === 'review' ? { ...known, prompt: '', tasks } : { ...known, prompt, scheduleText: 'weekdays at 9' }
}

/**
 * One event that queued a run and one that matched but queued none because of an error, so that
 * the log shows both outcomes. The newer one comes first.
 */
const events: AutomationEventEntry[] = [
  {
    eventId: '2',
    eventType: 'git.head.changed',
    source: 'git',
    receivedAt: '2027-01-03T08:00:00.000Z',
    status: 'queued',
    matchedSpecCount: 1,
    queuedRunCount: 1,
  },
  {
    eventId: '1',
    eventType: 'workspace.files.changed',
    source: 'files',
    receivedAt: '2027-01-03T07:00:00.000Z',
    status: 'failed',
    matchedSpecCount: 1,
    queuedRunCount: 0,
    error: 'The folder /home/ana/shop is gone.',
  },
]

/**
 * Stands in for the required callbacks, so pressing back or opening an entry in these examples
 * leads nowhere.
 */
const nothing = () => {}
const column = 'flex max-w-188 flex-col gap-4'

/**
 * Answers given as functions read the request, which lets one set serve several examples: builds
 * has runs and figures, while review gets an empty list and null. The satisfies check holds the
 * object to the Gallery type without widening it.
 */
export default {
  title: 'Automations',
  examples: {
    'The page': (
      <AppStoreProvider>
        <div className="grid h-200 grid-cols-[14rem_1fr] rounded-block border border-border *:min-h-0 max-sm:grid-cols-1">
          <div className="max-sm:hidden">
            <AutomationsSidebar filter="all" />
          </div>
          <AutomationsPage filter="all" />
        </div>
      </AppStoreProvider>
    ),
    'Those that are paused': (
      <AppStoreProvider>
        <div className={`@container ${column}`}>
          <AutomationsList filter="paused" onOpen={nothing} />
        </div>
      </AppStoreProvider>
    ),
    'No automation': (
      <div className={column}>
        <CreationGuide />
      </div>
    ),
    'One with a failed run': (
      <AppStoreProvider>
        <div className={column}>
          <AutomationDetail scheduleId="builds" onBack={nothing} onCreated={nothing} />
        </div>
      </AppStoreProvider>
    ),
    'One that waits for an event': (
      <AppStoreProvider>
        <div className={column}>
          <AutomationDetail scheduleId="review" onBack={nothing} onCreated={nothing} />
        </div>
      </AppStoreProvider>
    ),
    'A new one': (
      <AppStoreProvider>
        <div className={column}>
          <AutomationDetail scheduleId={null} onBack={nothing} onCreated={nothing} />
        </div>
      </AppStoreProvider>
    ),
    'What has happened': <EventLogPanel />,
  },
  answers: {
    'scheduler:list': automations,
    'scheduler:inspect': ({ scheduleId }) => details(scheduleId),
    'scheduler:health': { running: true, host: 'desktop', standby: false, missedSinceLastStart: 2 },
    'scheduler:executions': ({ scheduleId }) => (scheduleId === 'builds' ? runs : []),
    'scheduler:stats': ({ scheduleId }) =>
      scheduleId === 'builds' ? { scheduleId, totalRuns: 7, successRate: 5 / 7, costUsd: 0.21 } : null,
    'scheduler:report': ({ runId }) => ({
      runId,
      markdown: '## Two builds failed\n\n- **Shop**: a test waits for the clock.',
    }),
    'scheduler:eventTypes': [
      {
        eventType: 'git.head.changed',
        source: 'git',
        description: 'The project has another commit checked out, such as a new one.',
      },
    ],
    'scheduler:eventLog': events,
    'scheduler:deliverables': [
      {
        artifactId: 'a',
        runId: '7',
        scheduleId: 'builds',
        name: 'builds.html',
        mimeType: 'text/html',
        sizeBytes: 4_200,
        findings: [{ file: 'src/cart.js', line: 12, summary: 'The total is rounded twice.', status: 'open' }],
      },
    ],
    'scheduler:openDeliverable': { name: 'builds.html', text: '<h1>Builds</h1><p>Two have failed.</p>' },
  },
} satisfies Gallery
