import { ListChecks } from 'lucide-react'
import { useContext } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Icon } from '../ui/index.ts'
import { planProgress } from './planRows.ts'
import { useSessionPlan } from './useSessionPlan.ts'

/** Says how far the plan of a session has come, or that it has a goal, and opens it. */
export function PlanLink({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  const { plan, auto } = useSessionPlan(sessionId)
  const { done, total } = planProgress(plan?.items ?? [])
  if (total === 0 && !auto.goal) return null
  return (
    <Button variant="ghost" size="sm" onClick={() => workbench?.openPanel('plan')} className="ml-auto tabular-nums">
      <Icon icon={ListChecks} size="sm" className="opacity-75" />
      {total > 0 ? t('planPanel.link', { done, total }) : t('planPanel.goalMenu')}
    </Button>
  )
}
