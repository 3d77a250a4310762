import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { CircleCheck, CircleDashed, CircleDot, CirclePause, Lock, type LucideIcon } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { StatusMark, type Tone } from '../ui/index.ts'
import { type ProjectPlanStatus, useProjectPlanStatus } from './planStatus.ts'

const looks: Record<ProjectPlanStatus, { tone: Tone; icon: LucideIcon }> = {
  reserved: { tone: 'error', icon: Lock },
  stopped: { tone: 'warning', icon: CirclePause },
  working: { tone: 'accent', icon: CircleDot },
  finished: { tone: 'success', icon: CircleCheck },
  unstarted: { tone: 'neutral', icon: CircleDashed },
}

interface PlanStatusTitleProps {
  plan: ProjectPlan
  /** The one that works on the plan. */
  session: SessionSummary | undefined
  /** It takes as many lines as it needs. */
  isWhole?: boolean
}

/** The title of a project's plan behind a mark of how the work on it stands. */
export function PlanStatusTitle({ plan, session, isWhole = false }: PlanStatusTitleProps) {
  const { t } = useTranslation()
  const status = useProjectPlanStatus(plan, session)
  return (
    <span className="flex min-w-0 gap-2">
      <StatusMark {...looks[status]} label={t(`projectPlans.status.${status}`)} className="h-[1lh] items-center" />
      <span className={isWhole ? 'min-w-0 wrap-anywhere' : 'min-w-0 truncate'}>{plan.title}</span>
    </span>
  )
}
