/*
 * Puts the plan view together: an error row, a placeholder while there is neither plan nor error,
 * and then the history or the header, notices and tasks. One `useSessionPlan` view feeds all of
 * these, and the parts below change the plan through the `edits` in it. The panel itself holds
 * just whether the history is open and the button that opens it.
 */
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn, InlineError, Skeleton } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { findWorker, planCache, type PlanPlace } from './planCache.ts'
import { PlanHeader } from './PlanHeader.tsx'
import { PlanHistory } from './PlanHistory.tsx'
import { PlanNotices } from './PlanNotices.tsx'
import { PlanTasks } from './PlanTasks.tsx'
import { useSessionPlan } from './useSessionPlan.ts'

/**
 * The plan that the agent of a session works through. People follow it, and correct it. A plan of a project is there also
 * while no session works on it.
 */
export function PlanPanel(place: PlanPlace) {
  const { sessionId, projectId, executionSessionId } = place
  const { t } = useTranslation()
  const view = useSessionPlan(sessionId, projectId, executionSessionId)
  // Both can be set at once, and then the error stands above the plan. A damaged plan offers to
  // start anew in place of a retry.
  const { plan, error } = view
  const workerId = findWorker(place)
  const [isHistoryOpen, setHistoryOpen] = useState(false)
  const historyButton = useRef<HTMLButtonElement>(null)
  const closeHistory = () => {
    // The list with the history button is hidden while the history is open, and a hidden element
    // cannot take focus. The state change therefore has to reach the DOM before the next line
    // runs.
    flushSync(() => setHistoryOpen(false))
    historyButton.current?.focus()
  }
  return (
    <div className="flex h-full flex-col">
      {error !== null && (
        <InlineError
          className="border-b border-border p-3"
          onRetry={view.isDamaged ? undefined : () => planCache.load(place)}
          action={
            view.isDamaged && (
              <Button size="sm" onClick={() => void tellFailure(view.edits.startAnew(), t('planPanel.notChanged'))}>
                {t('planPanel.startAnew')}
              </Button>
            )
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
            sessionId={workerId}
            {...view}
            plan={plan}
            historyButton={historyButton}
            onOpenHistory={() => setHistoryOpen(true)}
          />
          <PlanNotices place={place} {...view} plan={plan} />
          <PlanTasks place={place} {...view} plan={plan} />
        </div>
      )}
    </div>
  )
}
