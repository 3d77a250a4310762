import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import { usePersonalOrganizationId } from '../../components/account/index.ts'
import { checklistsOf, deleteProject, plansOf, useProjectReading } from '../../components/projects/index.ts'
import { useSessions } from '../../components/sessions/index.ts'
import { ConfirmModal } from '../../components/ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { useWorkbench, type DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { countAtWork } from './sidebarStatus.ts'
import { useArrangement } from './useArrangement.ts'

/** Says what goes with a project, and for whom. */
export function DeleteProjectDialog({ project, onClose }: { project: ProjectSummary } & DialogProps) {
  const { t } = useTranslation()
  const plans = useProjectReading(plansOf(project.id)).value ?? []
  const checklists = useProjectReading(checklistsOf(project.id)).value ?? []
  const sessions = useSessions().filter(({ projectId }) => projectId === project.id)
  const working = countAtWork(sessions)
  const isShared = project.organizationId !== usePersonalOrganizationId()
  const { forgetProject } = useArrangement()
  const { now, openNewSession } = useWorkbench()
  const remove = async () => {
    await deleteProject(project)
    if (now().projectItem?.projectId === project.id) openNewSession(project.repoPath ?? undefined)
    forgetProject(project.id)
  }
  const parts = [
    plans.length > 0 && t('project.planCount', { count: plans.length }),
    checklists.length > 0 && t('project.checklistCount', { count: checklists.length }),
    sessions.length > 0 && t('project.sessionCount', { count: sessions.length }),
  ].filter((part) => part !== false)
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('project.deleteTitle', { title: project.title })}
      description={
        <>
          {t('project.deleteDescription')}
          {isShared && ` ${t('project.deleteForTeam')}`}
          {parts.length > 0 && ` ${t('project.deleteParts', { parts: parts.join(', ') })}`}
          {working > 0 && ` ${t('sidebar.workEnds', { count: working })}`}
        </>
      }
      confirmLabel={t('project.delete')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(remove(), t('project.notDeleted'))}
    />
  )
}
