import type { ChecklistSummary } from '@loomdesk/ipc/areas/checklist'
import type { ProjectPlan, ProjectSummary } from '@loomdesk/ipc/areas/project'
import {
  changeProject,
  checklistsOf,
  createChecklist,
  createPlan,
  plansOf,
  renameChecklist as saveChecklistTitle,
  setProjectArchived,
} from '../../components/projects/index.ts'
import { tellFailure } from '../../store/index.ts'
import { lazyPiece, useWorkbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { useStableHandlers } from '../useStableHandlers.ts'
import { DeleteProjectDialog } from './DeleteProjectDialog.tsx'
import { projectKey } from './sidebarRows.ts'
import type { useFolding } from './useFolding.ts'

// It brings many icons.
const ProjectPropertiesDialog = lazyPiece(
  async () => (await import('./ProjectPropertiesDialog.tsx')).ProjectPropertiesDialog,
)

/** What the rows of projects, plans and checklists do. What fails tells the person why. */
export function useProjectActions({
  toggle,
  openProject: unfold,
}: Pick<ReturnType<typeof useFolding>, 'toggle' | 'openProject'>) {
  const { t } = i18n
  const workbench = useWorkbench()
  const { ask, openDialog, openProjectItem } = workbench
  const openPlan = (projectId: string, planId: string) => openProjectItem({ kind: 'plan', projectId, planId })
  const openChecklist = (projectId: string, checklistId: string) =>
    openProjectItem({ kind: 'checklist', projectId, checklistId })
  const rename = (project: ProjectSummary, title: string) =>
    tellFailure(changeProject(project, { title }), t('project.notChanged'))
  const renameChecklist = (projectId: string, { id }: ChecklistSummary, title: string) =>
    tellFailure(saveChecklistTitle(projectId, id, title), t('project.notChanged'))
  const renamePlan = (projectId: string, { id }: ProjectPlan, title: string) =>
    tellFailure(plansOf(projectId).operations.update(id, { title }), t('project.notChanged'))
  const askTitle = async (current: string, rename: (title: string) => Promise<void>) => {
    const title = await ask({
      title: t('project.renameTitle', { title: current }),
      initialValue: current,
      confirmLabel: t('common.save'),
    })
    if (title && title !== current) await rename(title)
  }
  const askForChecklist = async (projectId: string) => {
    const title = await ask({
      title: t('project.newChecklist'),
      label: t('project.title'),
      confirmLabel: t('project.createItem'),
    })
    if (!title) return
    const create = async () => openChecklist(projectId, await createChecklist(projectId, title))
    await tellFailure(create(), t('project.notCreated'))
  }

  return useStableHandlers({
    open: ({ id }: ProjectSummary) => openProjectItem({ kind: 'project', projectId: id }),
    toggle: ({ id }: ProjectSummary) => toggle(projectKey(id)),
    newSession({ id, repoPath }: ProjectSummary) {
      unfold(id)
      workbench.openNewSession(repoPath ?? undefined, id)
    },
    rename,
    editProperties: (project: ProjectSummary) =>
      openDialog(ProjectPropertiesDialog, {
        project,
        onRename(title: string): void {
          void rename(project, title)
        },
      }),
    setArchived: (project: ProjectSummary, isArchived: boolean) =>
      tellFailure(setProjectArchived(project, isArchived), t('project.notChanged')),
    remove: (project: ProjectSummary) => openDialog(DeleteProjectDialog, { project }),

    newPlan({ id }: ProjectSummary) {
      unfold(id)
      void createPlan(workbench, id)
    },
    openPlan: (projectId: string, { id }: ProjectPlan) => openPlan(projectId, id),
    renamePlan,
    askPlanTitle: (projectId: string, plan: ProjectPlan) =>
      askTitle(plan.title, (title) => renamePlan(projectId, plan, title)),

    newChecklist({ id }: ProjectSummary) {
      unfold(id)
      void askForChecklist(id)
    },
    openChecklist: (projectId: string, { id }: ChecklistSummary) => openChecklist(projectId, id),
    renameChecklist,
    askChecklistTitle: (projectId: string, checklist: ChecklistSummary) =>
      askTitle(checklist.title, (title) => renameChecklist(projectId, checklist, title)),

    reread(projectId: string) {
      void plansOf(projectId).reload()
      void checklistsOf(projectId).reload()
    },
  })
}

export type ProjectActions = ReturnType<typeof useProjectActions>
