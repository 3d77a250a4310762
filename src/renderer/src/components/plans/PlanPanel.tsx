import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn, InlineError, Skeleton } from '../ui/index.ts'
import { planCache } from './planCache.ts'
import { PlanHeader } from './PlanHeader.tsx'
import { PlanHistory } from './PlanHistory.tsx'
import { PlanNotices } from './PlanNotices.tsx'
import { PlanTasks } from './PlanTasks.tsx'
import { useSessionPlan } from './useSessionPlan.ts'

/** The plan that the agent of a session works through. People follow it, and correct it. */
export function PlanPanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const view = useSessionPlan(sessionId)
  const { plan, error } = view
  const [isHistoryOpen, setHistoryOpen] = useState(false)
  const historyButton = useRef<HTMLButtonElement>(null)
  const closeHistory = () => {
    flushSync(() => setHistoryOpen(false))
    historyButton.current?.focus()
  }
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
      {!plan && error === null && <Skeleton className="m-3 h-24" />}
      {plan && isHistoryOpen && <PlanHistory {...view} plan={plan} onBack={closeHistory} />}
      {plan && (
        // What is open in the list is there again after a look at the history.
        <div className={cn('flex min-h-0 flex-1 flex-col', isHistoryOpen && 'hidden')}>
          <PlanHeader
            sessionId={sessionId}
            {...view}
            plan={plan}
            historyButton={historyButton}
            onOpenHistory={() => setHistoryOpen(true)}
          />
          <PlanNotices sessionId={sessionId} {...view} plan={plan} />
          <PlanTasks sessionId={sessionId} {...view} plan={plan} />
        </div>
      )}
    </div>
  )
}
