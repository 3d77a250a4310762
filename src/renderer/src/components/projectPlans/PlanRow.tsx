/*
 * Shows a plan as a list row that opens it, with the menu beside the clickable part and not inside
 * it. The session is looked up once here, so the status mark and the menu go by the same one.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { ListRow } from '../ui/index.ts'
import { PlanMenu } from './PlanMenu.tsx'
import { PlanStatusTitle } from './PlanStatusTitle.tsx'
import { usePlanSession } from './planStatus.ts'

interface PlanRowProps {
  projectId: string
  plan: ProjectPlan
  onOpen(): void
}

/** A plan in a list of a project's plans. */
export function PlanRow({ projectId, plan, onOpen }: PlanRowProps) {
  const session = usePlanSession(plan.id)
  return (
    <li className="flex items-center gap-1">
      <ListRow onClick={onOpen}>
        <PlanStatusTitle plan={plan} session={session} />
      </ListRow>
      <PlanMenu projectId={projectId} plan={plan} session={session} />
    </li>
  )
}
