import type { PlanAuto } from '@loomdesk/ipc/areas/plan'
import { useTranslation } from '../../i18n/index.ts'
import { Progress, Switch, tellFailure } from '../ui/index.ts'
import type { CachedPlan } from './planCache.ts'
import type { PlanEdits } from './planEdits.ts'
import { planProgress } from './planRows.ts'

interface PlanHeaderProps {
  sessionId: string
  plan: CachedPlan
  auto: PlanAuto
  edits: PlanEdits
}

/** How far the plan has come, and whether the agent goes on with it by itself. */
export function PlanHeader({ plan, auto, edits }: PlanHeaderProps) {
  const { t } = useTranslation()
  const { done, total } = planProgress(plan.items)
  const isAuto = auto.mode === 'auto'
  return (
    <header className="flex items-center gap-3 border-b border-border py-1 pr-2 pl-3">
      <div className="flex min-w-0 flex-1 items-center gap-2">
        <span className="shrink-0 tabular-nums">{t('planPanel.progress', { done, total })}</span>
        <Progress value={done} total={total} label={t('planPanel.progress', { done, total })} className="max-w-32" />
      </div>
      <label className="flex min-h-control items-center gap-2 text-secondary text-muted">
        {t('planPanel.automatic')}
        <Switch
          checked={isAuto}
          onCheckedChange={(isOn) => void tellFailure(edits.setAuto(isOn ? 'auto' : 'off'), t('planPanel.autoFailed'))}
        />
      </label>
    </header>
  )
}
