import { ListChecks } from 'lucide-react'
import { useContext } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { cn, Icon } from '../ui/index.ts'
import { planProgress } from './planRows.ts'
import { useSessionPlan } from './useSessionPlan.ts'

/** Says how far the plan of a session has come, where there is one, and opens it. */
export function PlanLink({ sessionId, className }: { sessionId: string; className?: string }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  const { plan } = useSessionPlan(sessionId)
  const { done, total } = planProgress(plan?.items ?? [])
  if (total === 0) return null
  return (
    <button
      type="button"
      onClick={() => workbench?.openPanel('plan')}
      className={cn(
        'focus-ring touch-target flex shrink-0 items-center gap-1 rounded-control text-subtle transition-colors hover:text-fg',
        className,
      )}
    >
      <Icon icon={ListChecks} size="sm" />
      {t('planPanel.link', { done, total })}
    </button>
  )
}
