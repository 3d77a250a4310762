/*
 * Offers the one launch step that fits a plan's state, or nothing at all. Status, phase and the
 * presence of tasks decide the label, and a click passes the plan to `launchPlan`, with the button
 * disabled until that call is done.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useContext, useState } from 'react'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button } from '../ui/index.ts'
import { launchPlan } from './launchPlan.ts'
import { useProjectPlanStatus } from './planStatus.ts'

interface LaunchButtonProps {
  projectId: string
  plan: ProjectPlan
  /** The one that works on the plan. */
  session: SessionSummary | undefined
  /** Without any there is nothing to do yet but to find them. */
  hasTasks: boolean
}

/** The next step of a plan that is not finished. */
export function LaunchButton({ projectId, plan, session, hasTasks }: LaunchButtonProps) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const { permissions } = useContext(CircumstancesContext)
  const [isStarting, setStarting] = useState(false)
  const status = useProjectPlanStatus(plan, session)
  // This return has to stay below all the hooks, since React needs the same hooks in the same
  // order on every render.
  if (status === 'finished' || status === 'working' || !permissions.includes('project:launch')) return null
  const start = async () => {
    setStarting(true)
    await launchPlan(workbench, { projectId, plan, isRefining: !hasTasks })
    setStarting(false)
  }
  // The phase is asked first, so a plan under way reads `goOn` with or without tasks. Otherwise a
  // plan without tasks gets `refine`, which shows no tooltip.
  const label = plan.phase === 'desarrollando' ? 'goOn' : hasTasks ? 'start' : 'refine'
  return (
    <Button
      size="sm"
      title={label === 'refine' ? undefined : t('projectPlans.startDescription')}
      disabled={isStarting}
      onClick={() => void start()}
    >
      {t(`projectPlans.${isStarting ? 'starting' : label}`)}
    </Button>
  )
}
