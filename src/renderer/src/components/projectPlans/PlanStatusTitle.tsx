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
  /** The title stands above already, and the state takes its place. */
  isNamedAbove?: boolean
}

/** The title of a project's plan behind a mark of how the work on it stands. */
export function PlanStatusTitle({ plan, session, isWhole = false, isNamedAbove = false }: PlanStatusTitleProps) {
  const { t } = useTranslation()
  const status = useProjectPlanStatus(plan, session)
  const state = t(`projectPlans.status.${status}`)
  return (
    <span className="flex min-w-0 gap-2">
      <StatusMark {...looks[status]} label={state} className="h-[1lh] items-center" />
      <span aria-hidden={isNamedAbove} className={isWhole ? 'min-w-0 wrap-anywhere' : 'min-w-0 truncate'}>
        {isNamedAbove ? state : plan.title}
      </span>
    </span>
  )
}
