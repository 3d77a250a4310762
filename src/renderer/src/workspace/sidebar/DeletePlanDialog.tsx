/*
 * Asks before a plan is deleted, then removes it through the operations of its project's plans.
 * The handler does not wait for the removal: the promise goes to tellFailure with the text for a
 * failure, as the dialog keeps no error state.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { plansOf } from '../../components/projects/index.ts'
import { ConfirmModal, tellFailure } from '../../components/ui/index.ts'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'

interface DeletePlanDialogProps extends DialogProps {
  projectId: string
  /**
   * Its title appears in the question, its id decides what is removed.
   */
  plan: ProjectPlan
}

export function DeletePlanDialog({ projectId, plan, onClose }: DeletePlanDialogProps) {
  const { t } = useTranslation()
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('project.deleteTitle', { title: plan.title })}
      description={t('project.deletePlanDescription')}
      confirmLabel={t('project.deletePlan')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(plansOf(projectId).operations.remove(plan.id), t('project.notDeleted'))}
    />
  )
}
