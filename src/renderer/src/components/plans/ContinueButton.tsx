import { readyItems } from '../../../../shared/plans/planGraph.ts'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { Button, type ButtonProps } from '../ui/index.ts'
import type { KnownPlan } from './useSessionPlan.ts'

interface ContinueButtonProps
  extends Pick<KnownPlan, 'auto' | 'edits' | 'heldNotices' | 'plan'>, Pick<ButtonProps, 'size'> {}

/** Lets the agent go on. Unless it does so by itself, that is for one task. */
export function ContinueButton({ plan, auto, edits, heldNotices, size }: ContinueButtonProps) {
  const { t } = useTranslation()
  const isForOneTask = auto.mode !== 'auto' && heldNotices === 0 && readyItems(plan.items).length > 0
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
