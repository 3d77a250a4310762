/*
 * Draws one plan as a line below its project, on top of the shared project item line. If somebody
 * else holds the plan, the line gets a lock, and the note about the holder replaces the phase in
 * its description. The session is looked up in the menu component, so the line itself does not
 * depend on the list of sessions.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { CircleCheck, ListChecks, Lock } from 'lucide-react'
import { memo } from 'react'
import { ProjectItemLine, type ProjectItemLineState } from '../../contributions/index.ts'
import { formatEnd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { namePhase, useHolder } from '../projects/index.ts'
import { StatusMark } from '../ui/index.ts'
import { PlanMenuItems } from './PlanMenu.tsx'
import { usePlanSession } from './planStatus.ts'

/** A plan below its project in the sidebar. */
export const PlanLine = memo(function PlanLine(props: ProjectItemLineState<ProjectPlan>) {
  const { projectId, item: plan } = props
  const { t } = useTranslation()
  const holder = useHolder(plan)
  // Stays undefined while nobody else holds the plan, which drops the lock and lets `describe`
  // fall back to the phase. A holder without a name gets a translated substitute.
  const heldNote =
    holder && t('project.heldBy', { name: holder.name ?? t('project.somebody'), time: formatEnd(holder.until) })
  return (
    <ProjectItemLine
      {...props}
      icon={plan.phase === 'terminado' ? CircleCheck : ListChecks}
      label={t('project.plan')}
      note={heldNote && <StatusMark tone="neutral" icon={Lock} label={heldNote} className="group-hover/line:hidden" />}
      describe={() => heldNote ?? namePhase('project.planPhase', plan.phase)}
      menu={<PlanLineMenu {...{ projectId, plan }} />}
    />
  )
})

function PlanLineMenu({ projectId, plan }: { projectId: string; plan: ProjectPlan }) {
  // Its conversation may stand in a section of the person's own.
  const session = usePlanSession(plan.id)
  return <PlanMenuItems {...{ projectId, plan, session }} />
}
