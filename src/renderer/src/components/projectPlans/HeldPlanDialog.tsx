import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { DialogProps } from '../../contributions/index.ts'
import { formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Modal } from '../ui/index.ts'
import { useProjectPlans } from '../projects/index.ts'
import { useIsHeldByOther } from './planStatus.ts'

interface HeldPlanDialogProps extends DialogProps {
  projectId: string
  plan: ProjectPlan
  onStart(): void
}

/** Says who has a plan that the person wanted to start, and offers it as soon as it is free. */
export function HeldPlanDialog({ projectId, plan, onStart, onClose }: HeldPlanDialogProps) {
  const { t } = useTranslation()
  const { plans } = useProjectPlans(projectId)
  const current = plans.find(({ id }) => id === plan.id) ?? plan
  const isHeld = useIsHeldByOther(current)
  const { title, reservedByName, reservedUntil } = current
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={
        isHeld
          ? t('projectPlans.heldTitle', { title, name: reservedByName || t('projectPlans.somebody') })
          : t('projectPlans.freeTitle', { title })
      }
      description={
        isHeld
          ? t('projectPlans.heldUntil', { time: formatTime(Date.parse(reservedUntil ?? '')) })
          : t('projectPlans.freeDescription')
      }
      footer={
        <>
          <Button variant="secondary" data-autofocus onClick={onClose}>
            {t('common.close')}
          </Button>
          {!isHeld && (
            <Button
              onClick={() => {
                onClose()
                onStart()
              }}
            >
              {t('projectPlans.start')}
            </Button>
          )}
        </>
      }
    />
  )
}
