import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { Gallery } from '../../gallery/gallery.ts'
import { Opener } from '../ui/Opener.fixture.tsx'
import { noAuto } from './noAuto.ts'
import { PlanPanel } from './PlanPanel.tsx'
import { planOf, taskOf } from './plans.fixture.ts'
import { StoppedPlanLine } from './StoppedPlanLine.tsx'
import { TaskDefaultsDialog } from './TaskDefaultsDialog.tsx'
import { TaskDependenciesDialog } from './TaskDependenciesDialog.tsx'
import { TaskDetailsDialog } from './TaskDetailsDialog.tsx'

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

const show = (sessionId: string) => (
  <div className="h-100 max-w-105 border border-border">
    <PlanPanel sessionId={sessionId} />
  </div>
)

const ofPlan = { sessionId: 'plan-at-work', item: tasks[1]! }

export default {
  title: 'Plan',
  examples: {
    'At work': show('plan-at-work'),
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
    'profile:list': { profiles: [], errors: [] },
    'session:planGet'({ sessionId }) {
      if (sessionId === 'plan-damaged') throw new Error('The file with the plan of this session is damaged.')
      const plan = planOf(sessionId, 0, sessionId === 'plan-empty' ? [] : tasks)
      if (sessionId !== 'plan-stopped') return plan
      const goal = { condition: 'All receipts show the new totals, and every customer has got one.' }
      return { ...plan, auto: { ...noAuto, mode: 'semi', goal, lastStopReason: 'no_progress' } }
    },
  },
} satisfies Gallery
