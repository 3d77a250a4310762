/*
 * Shows the workflow components in fixed states, with made-up rows as the answers to their
 * requests. The answer for runs filters by sessionId, so each WorkflowLine gets the state whose
 * session it names: running, paused or away. A new state needs a run with a sessionId of its own.
 */
import type { WorkflowRow, WorkflowRunRow } from '@loomdesk/ipc/areas/workflow'
import type { Gallery } from '../../gallery/gallery.ts'
import { WorkflowEditor } from './WorkflowEditor.tsx'
import { WorkflowLine } from './WorkflowLine.tsx'
import { WorkflowNewsRow } from './WorkflowNewsRow.tsx'
import { WorkflowsPage } from './WorkflowsPage.tsx'

const now = Date.now()
const objectives = ['Look at the readme and say what it lacks', 'Write what it lacks', 'Check that every command works']
/**
 * Ids count from 1, so that step-1 in completedStepIds below is the first objective.
 */
const steps = objectives.map((objective, index) => {
  return { id: `step-${index + 1}`, kind: 'implement' as const, objective, maxIterations: 20 }
})
const readme: WorkflowRow = {
  id: 'readme',
  version: 2,
  name: 'Mend the readme',
  modelId: 'session',
  steps,
  maxUnitsPerRun: null,
  maxRunsPerSchedule: 20,
  lastRunAt: now - 3_600_000,
}
/**
 * The older version lacks the first step, so the newer one differs from it by one added step. The
 * newest comes first, as in the library.
 */
const rows: WorkflowRow[] = [readme, { ...readme, version: 1, steps: steps.slice(1) }]

/**
 * The numbers agree with the steps above: one of three is complete, and the second is at work. The
 * other runs are copies of this one with another session and status.
 */
const run: WorkflowRunRow = {
  runId: 'run',
  sessionId: 'running',
  workflowId: 'readme',
  workflowVersion: 2,
  name: 'Mend the readme',
  status: 'running',
  completedStepIds: ['step-1'],
  stepCount: 3,
  step: { position: 2, name: 'Write what it lacks' },
  createdAt: now,
  updatedAt: now,
}
const runs: WorkflowRunRow[] = [
  run,
  { ...run, sessionId: 'paused', status: 'paused', pausedBy: 'pause' },
  { ...run, sessionId: 'away', status: 'paused', pausedBy: 'failure', error: 'The provider is overloaded.' },
]

export default {
  title: 'Workflows',
  examples: {
    'The library': <WorkflowsPage />,
    'A new one': <WorkflowEditor onBack={() => {}} />,
    'A step at work': <WorkflowLine sessionId="running" />,
    Paused: <WorkflowLine sessionId="paused" />,
    'Paused by a failure': <WorkflowLine sessionId="away" />,
    Failed: <WorkflowNewsRow id="failed" news={{ name: 'Mend the readme', error: 'The key is wrong.' }} />,
  },
  answers: {
    'workflow:list': () => rows,
    'workflow:run:list': (request) =>
      'sessionId' in request ? runs.filter(({ sessionId }) => sessionId === request.sessionId) : [],
  },
} satisfies Gallery
