/*
 * Renders the bar on top of the plan: progress, the switch for automatic work with its settings,
 * and the way into the history. Each part has its own condition: progress needs a total above 0,
 * the switch and the settings need a session, and the history button needs at least one revision.
 * The header holds no state of its own. Switching goes through `edits.setAuto`, and opening the
 * history is left to the caller.
 */
import { History, SlidersHorizontal } from 'lucide-react'
import type { Ref } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { IconButton, Popover, PopoverContent, PopoverTrigger, Progress, Switch } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { PlanAutoSettings } from './PlanAutoSettings.tsx'
import { planProgress } from './planRows.ts'
import type { KnownPlan } from './useSessionPlan.ts'

interface PlanHeaderProps extends KnownPlan {
  /** The session that works on the plan, if there is one. */
  sessionId: string | undefined
  /**
   * Owned by the caller, which needs the element to give it focus again once the history closes.
   */
  historyButton: Ref<HTMLButtonElement>
  onOpenHistory(): void
}

/** How far the plan has come, and whether the agent goes on with it by itself. */
export function PlanHeader({ sessionId, plan, historyButton, onOpenHistory, ...view }: PlanHeaderProps) {
  const { t } = useTranslation()
  const { auto, edits, heldNotices } = view
  const { done, total } = planProgress(plan.items)
  const progress = t('planPanel.progress', { done, total })
  const hasHistory = plan.revisionCount > 0
  // A plan without a session can still have a past, so the bar goes away only when both are
  // missing. With no session but 3 revisions, it still offers the history, without the switch and
  // the settings.
  if (sessionId === undefined && !hasHistory) return null
  return (
    <header className="flex items-center gap-1 border-b border-border py-1 pr-2 pl-3">
      <div className="flex min-w-0 flex-1 items-center gap-2">
        {total > 0 && (
          <>
            <span className="shrink-0 tabular-nums">{progress}</span>
            <Progress value={done} total={total} label={progress} className="max-w-32" />
          </>
        )}
      </div>
      {sessionId !== undefined && (
        <>
          <label className="flex min-h-control items-center gap-2 px-2 text-secondary text-muted">
            {t(auto.stopping ? 'planPanel.stopping' : 'planPanel.automatic')}
            <Switch
              checked={auto.mode === 'auto'}
              onCheckedChange={(isOn) =>
                void tellFailure(edits.setAuto(isOn ? 'auto' : 'off'), t('planPanel.autoFailed'))
              }
            />
          </label>
          <Popover>
            <PopoverTrigger asChild>
              <IconButton icon={SlidersHorizontal} label={t('planPanel.autoSettings')} />
            </PopoverTrigger>
            <PopoverContent align="end" aria-label={t('planPanel.autoSettings')} className="w-72">
              <PlanAutoSettings {...{ sessionId, plan, auto, edits, heldNotices }} />
            </PopoverContent>
          </Popover>
        </>
      )}
      {hasHistory && (
        <IconButton ref={historyButton} icon={History} label={t('planPanel.history')} onClick={onOpenHistory} />
      )}
    </header>
  )
}
