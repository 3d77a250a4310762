import { useTranslation } from '../../i18n/index.ts'
import { Button, InlineError, Skeleton } from '../ui/index.ts'
import { planCache } from './planCache.ts'
import { PlanHeader } from './PlanHeader.tsx'
import { PlanTasks } from './PlanTasks.tsx'
import { useSessionPlan } from './useSessionPlan.ts'

/** The plan that the agent of a session works through. People follow it, and correct it. */
export function PlanPanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const view = useSessionPlan(sessionId)
  const { plan, error } = view
  return (
    <div className="flex h-full flex-col">
      {error !== null && (
        <InlineError
          className="border-b border-border p-3"
          action={
            <Button size="sm" variant="secondary" onClick={() => planCache.load({ sessionId })}>
              {t('common.retry')}
            </Button>
          }
        >
          {t('planPanel.unreadable', { error })}
        </InlineError>
      )}
      {plan ? (
        <>
          <PlanHeader sessionId={sessionId} {...view} plan={plan} />
          <PlanTasks sessionId={sessionId} {...view} plan={plan} />
        </>
      ) : (
        error === null && <Skeleton className="m-3 h-24" />
      )}
    </div>
  )
}
