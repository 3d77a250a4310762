/*
 * Shows the plan panel, the line above the composer and the task dialogs with made-up data. Each
 * example passes a session id, and the answers at the end choose by that id what the request for
 * the plan returns: a failure, an empty plan, a shared one, a stopped one or the ordinary one. An
 * example with a new state therefore needs an id of its own and a branch for it there.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import type { Gallery } from '../../gallery/gallery.ts'
import { Opener } from '../ui/Opener.fixture.tsx'
import { noAuto } from './noAuto.ts'
import { PlanPanel } from './PlanPanel.tsx'
import { planOf, taskOf } from './plans.fixture.ts'
import { StoppedPlanLine } from './StoppedPlanLine.tsx'
import { TaskDefaultsDialog } from './TaskDefaultsDialog.tsx'
import { TaskDependenciesDialog } from './TaskDependenciesDialog.tsx'
import { TaskDetailsDialog } from './TaskDetailsDialog.tsx'

/**
 * Task a has two children, of which a1 is done, so its row counts 1 of 2; both stay hidden until a
 * is opened. Task b depends on a, which is still in progress.
 */
const tasks: PlanItem[] = [
  taskOf('m', { title: 'Receipts', type: 'milestone', order: 0 }),
  taskOf('a', {
    title: 'Migrate the schema',
    order: 1,
    status: 'in_progress',
    agent: 'backend',
    note: 'Keep the old table until the last customer has moved.',
    doneWhen: 'Both tables hold the same orders.',
  }),
  taskOf('a1', { title: 'Write the migration', parentId: 'a', status: 'done' }),
  taskOf('a2', { title: 'Try it with a copy of the data', parentId: 'a' }),
  taskOf('b', {
    title: 'Backfill the totals of all orders since the shop opened, which may take a whole night',
    order: 2,
    dependsOn: ['a'],
  }),
  taskOf('c', { title: 'The discount is wrong for large orders', type: 'bug', order: 3 }),
  taskOf('d', { title: 'Load pictures late', order: 4, status: 'blocked' }),
  taskOf('e', { title: 'Choose the colours', order: 5, status: 'done' }),
]

const spent = (costUsd: number) => ({ inputTokens: 20_000, outputTokens: 1_000, costUsd })

/**
 * Here x has no usage of its own, while its running agent below reports a cost. Task u depends on
 * y, which is still in progress, and has no assignment.
 */
const shared = [
  taskOf('x', { title: 'Load pictures late', status: 'in_progress' }),
  taskOf('y', { title: 'Show the discount in each receipt', status: 'in_progress', usage: spent(0.24) }),
  taskOf('z', { title: 'Translate the receipts', status: 'in_progress', usage: spent(0.31) }),
  taskOf('v', { title: 'Round the totals', status: 'blocked', usage: spent(0.08) }),
  taskOf('w', { title: 'Choose the colours', status: 'done', usage: spent(0.12) }),
  taskOf('u', { title: 'Print the receipts', dependsOn: ['y'] }),
]

/**
 * The fields come last, so they replace the defaults. The assignment id is built from the task: x
 * gives assignment-x, which the agents below must repeat to belong to it.
 */
const assign = (itemId: string, fields: Partial<PlanAssignment>): PlanAssignment => ({
  assignmentId: `assignment-${itemId}`,
  itemId,
  phase: 'implementation',
  status: 'working',
  rounds: 0,
  ...fields,
})

const assignments = [
  assign('x', {}),
  assign('y', { phase: 'review', rounds: 1 }),
  assign('z', { phase: 'integration', status: 'waiting', reason: 'You are in the middle of a merge.' }),
  assign('v', { status: 'blocked', reason: 'Nobody has said whether to round up.' }),
  assign('w', { phase: 'integration', status: 'completed' }),
]

/**
 * Only x and y have a running agent. Spreading false adds nothing, so y goes without an agent
 * name. The start is counted back 74 seconds from the moment this module is loaded.
 */
const agents = ['x', 'y'].map((id): TaskSummary => ({
  taskId: id,
  parentSessionId: 'plan-shared',
  agentSessionId: id,
  ultraAssignmentId: `assignment-${id}`,
  title: id,
  status: 'running',
  phase: 'working',
  background: false,
  startedAt: Date.now() - 74_000,
  durationMs: 0,
  modelId: 'large',
  tokensIn: 21_000,
  tokensOut: 1_400,
  toolUses: 4,
  costUsd: 0.07,
  currentTool: 'read_files',
  currentTarget: 'src/pictures.ts',
  pendingApproval: false,
  taskDescription: '',
  ...(id === 'x' && { agentName: 'frontend' }),
}))

const show = (sessionId: string) => (
  <div className="h-100 max-w-105 border border-border">
    <PlanPanel sessionId={sessionId} />
  </div>
)

/**
 * The dialogs need a task with a note, an agent and a condition for being done. It is taken by
 * position, so a task put in before it would change what they show.
 */
const ofPlan = { sessionId: 'plan-at-work', item: tasks[1]! }

export default {
  title: 'Plan',
  examples: {
    'At work': show('plan-at-work'),
    'Several agents': show('plan-shared'),
    Stopped: show('plan-stopped'),
    'Above the composer': <StoppedPlanLine sessionId="plan-stopped" />,
    Empty: show('plan-empty'),
    Unreadable: show('plan-damaged'),
    Dialogs: (
      <div className="flex flex-wrap gap-2">
        <Opener name="A task">{(onClose) => <TaskDetailsDialog {...ofPlan} onClose={onClose} />}</Opener>
        <Opener name="What it waits for">
          {(onClose) => <TaskDependenciesDialog {...ofPlan} onClose={onClose} />}
        </Opener>
        <Opener name="New tasks">{(onClose) => <TaskDefaultsDialog sessionId="plan" onClose={onClose} />}</Opener>
      </div>
    ),
  },
  answers: {
    'task:list': ({ sessionId }) => (sessionId === 'plan-shared' ? agents : []),
    'profile:list': { profiles: [], errors: [] },
    'session:planGet'({ sessionId }) {
      // Thrown before a plan is built, so the panel gets a failure instead of an empty list.
      if (sessionId === 'plan-damaged') throw new Error('The file with the plan of this session is damaged.')
      const plan = planOf(sessionId, 0, sessionId === 'plan-empty' ? [] : tasks)
      // Replaces the ordinary tasks as a whole; the assignments name ids that only the shared list
      // has.
      if (sessionId === 'plan-shared') return { ...plan, items: shared, auto: { ...noAuto, mode: 'auto' }, assignments }
      // Ends here for the ordinary and the empty plan, and also for the id that the dialog for new
      // tasks uses. What follows belongs to the stopped one alone.
      if (sessionId !== 'plan-stopped') return plan
      const goal = { condition: 'All receipts show the new totals, and every customer has got one.' }
      return { ...plan, auto: { ...noAuto, mode: 'semi', goal, lastStopReason: 'no_progress' } }
    },
  },
} satisfies Gallery
