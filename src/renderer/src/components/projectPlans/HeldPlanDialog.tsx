/*
 * Follows a plan that somebody else holds while the dialog is open. The project's plans are read
 * on each render, so when the reservation ends the title and text change and the start button
 * appears, without the dialog being opened again.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { DialogProps } from '../../contributions/index.ts'
import { formatEnd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Modal } from '../ui/index.ts'
import { useHolder, useProjectPlans } from '../projects/index.ts'

interface HeldPlanDialogProps extends DialogProps {
  projectId: string
  plan: ProjectPlan
  onStart(): void
}

/** Says who has a plan that the person wanted to start, and offers it as soon as it is free. */
export function HeldPlanDialog({ projectId, plan, onStart, onClose }: HeldPlanDialogProps) {
  const { t } = useTranslation()
  const { plans } = useProjectPlans(projectId)
  // The plan passed in is only a snapshot from the opening. It serves as long as the list does not
  // contain the plan, so there is always a title to show.
  const current = plans.find(({ id }) => id === plan.id) ?? plan
  const holder = useHolder(current)
  const { title } = current
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={
        holder
          ? t('projectPlans.heldTitle', { title, name: holder.name || t('project.somebody') })
          : t('projectPlans.freeTitle', { title })
      }
      description={
        holder ? t('projectPlans.heldUntil', { time: formatEnd(holder.until) }) : t('projectPlans.freeDescription')
      }
      footer={
        <>
          <Button variant="secondary" data-autofocus onClick={onClose}>
            {t('common.close')}
          </Button>
          {!holder && (
            <Button
              onClick={() => {
                // Closes first, so that this dialog has been told to go before `onStart` runs.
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
