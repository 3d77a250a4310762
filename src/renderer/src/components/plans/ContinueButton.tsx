import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { readyItems } from '../../../../shared/plans/planGraph.ts'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { Button, type ButtonProps } from '../ui/index.ts'
import type { KnownPlan } from './useSessionPlan.ts'

interface ContinueButtonProps
  extends Pick<KnownPlan, 'auto' | 'edits' | 'heldNotices' | 'plan'>, Pick<ButtonProps, 'size'> {
  /** The session that works on the plan. */
  worker: SessionSummary | undefined
}

/** Lets the agent go on. Unless it does so by itself, or has others for its tasks, that is for one task. */
export function ContinueButton({ plan, auto, edits, heldNotices, worker, size }: ContinueButtonProps) {
  const { t } = useTranslation()
  const isForOneTask =
    !worker?.ultraMode && auto.mode !== 'auto' && heldNotices === 0 && readyItems(plan.items).length > 0
  return (
    <Button
      size={size}
      variant="secondary"
      onClick={() => void tellFailure(edits.continueNow(), t('planPanel.autoFailed'))}
    >
      {t(isForOneTask ? 'planPanel.nextTask' : 'planPanel.continueNow')}
    </Button>
  )
}
