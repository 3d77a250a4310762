/*
 * Gallery page that draws sample plans with `PlanStatusTitle`, without a session.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { Gallery } from '../../gallery/gallery.ts'
import { planOf } from '../projects/projects.fixture.ts'
import { PlanStatusTitle } from './PlanStatusTitle.tsx'

/**
 * With no session, phase and reservation alone decide the mark. “Receipts” is in `desarrollando`
 * and free, so it counts as stopped; “Orders by phone” has the same phase but is held, so it
 * counts as reserved. The end in 2099 keeps that reservation from running out.
 */
const plans: ProjectPlan[] = [
  planOf('receipts', { title: 'Receipts in all the languages that our customers speak', phase: 'desarrollando' }),
  planOf('prices', { title: 'Price list', description: 'One list for the shop and the website.' }),
  planOf('phone', {
    title: 'Orders by phone',
    phase: 'desarrollando',
    reservedBy: 'bea',
    reservedByName: 'Bea',
    reservedUntil: '2099-01-01T10:00:00.000Z',
  }),
  planOf('labels', { title: 'Labels', phase: 'terminado' }),
  planOf('stock', { title: 'Stock' }),
]

function Plans() {
  return (
    <ul className="flex flex-col gap-2">
      {plans.map((plan) => (
        <li key={plan.id}>
          <PlanStatusTitle plan={plan} session={undefined} />
        </li>
      ))}
    </ul>
  )
}

export default { title: 'Plans of a project', examples: { 'In all states': <Plans /> } } satisfies Gallery
