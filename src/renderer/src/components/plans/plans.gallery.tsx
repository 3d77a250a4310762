import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { Gallery } from '../../gallery/gallery.ts'
import { PlanPanel } from './PlanPanel.tsx'
import { planOf, taskOf } from './plans.fixture.ts'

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

export default {
  title: 'Plan',
  examples: { 'At work': show('plan-at-work'), Empty: show('plan-empty'), Unreadable: show('plan-damaged') },
  answers: {
    'profile:list': { profiles: [], errors: [] },
    'session:planGet'({ sessionId }) {
      if (sessionId === 'plan-damaged') throw new Error('The file with the plan of this session is damaged.')
      return planOf(sessionId, 0, sessionId === 'plan-empty' ? [] : tasks)
    },
  },
} satisfies Gallery
